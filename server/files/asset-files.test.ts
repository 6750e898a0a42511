import { symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, createTestFolder, putFile } from "../../testing/folders.ts";
import {
  createRowFinder,
  findFileOfRow,
  findFileToRead,
  findOwnFile,
  isManagedFolder,
  localNameInEntry,
  placeNewFile,
} from "./asset-files.ts";

const entry = { name: "a.stl", localName: "a.stl", downloaded: true };

test("an entry lies in the asset's managed folder, a row names the file from the downloads folder", () => {
  const { dirs } = createLibraryFolder();
  const asset = { folder: "dragon" };
  const file = putFile(join(dirs.downloads, "dragon/a.stl"));
  putFile(join(dirs.downloads, "a.stl"), "another asset's");
  expect(findOwnFile(dirs, asset, entry)).toBe(file);
  expect(findFileOfRow(dirs, asset, { localName: "dragon/a.stl" })).toBe(file);
});

test("what older libraries keep at the other of the two places is found there", () => {
  const { dirs } = createLibraryFolder();
  const asset = { folder: "dragon" };
  const uploaded = putFile(join(dirs.downloads, "upload.stl"));
  const inFolder = putFile(join(dirs.downloads, "dragon/b.stl"));
  expect(findOwnFile(dirs, asset, { localName: "upload.stl" })).toBe(uploaded);
  expect(findFileOfRow(dirs, asset, { localName: "b.stl" })).toBe(inFolder);
  expect(findOwnFile(dirs, asset, { localName: "gone.stl" })).toBeNull();
});

test("names from Windows lead into folders, unless there is a file of exactly that name", () => {
  const { dirs } = createLibraryFolder();
  const asset = { folder: "dragon" };
  const find = () => [
    findOwnFile(dirs, asset, { localName: "parts\\a.stl" }),
    findFileOfRow(dirs, asset, { localName: "dragon\\parts\\a.stl" }),
  ];
  putFile(join(dirs.downloads, "parts\\a.stl"), "another asset's");
  const inFolder = putFile(join(dirs.downloads, "dragon/parts/a.stl"));
  expect(find()).toEqual([inFolder, inFolder]);
  const exact = [join(dirs.downloads, "dragon/parts\\a.stl"), join(dirs.downloads, "dragon\\parts\\a.stl")];
  for (const path of exact) putFile(path);
  expect(find()).toEqual(exact);

  const folder = createTestFolder();
  const source = putFile(join(folder, "parts/a.stl"));
  expect(findFileToRead(dirs, { folder }, { relativePath: "parts\\a.stl" })).toBe(source);
});

test("a file is found under either spelling of its name, and the exact one goes first", () => {
  const { dirs } = createLibraryFolder();
  const asset = { folder: "dragon" };
  const [stored, copied] = ["Größe/Tür.stl".normalize("NFC"), "Größe/Tür.stl".normalize("NFD")];
  const find = () => [stored, copied].map((localName) => findOwnFile(dirs, asset, { localName }));
  const fromMac = putFile(join(dirs.downloads, "dragon", copied));
  expect(find()).toEqual([fromMac, fromMac]);
  const exact = putFile(join(dirs.downloads, "dragon", stored));
  expect(find()).toEqual([exact, fromMac]);
});

test("what joins files from a Mac lies in their folder, and is found there", () => {
  const { dirs } = createLibraryFolder();
  const asset = { folder: "Größe".normalize("NFC") };
  const former = putFile(join(dirs.downloads, asset.folder.normalize("NFD"), "Tür.stl".normalize("NFD")));
  const { path, localName, rowLocalName } = placeNewFile(dirs, asset, "Öse.stl");
  expect(dirname(path)).toBe(dirname(former));
  putFile(path);
  expect([findOwnFile(dirs, asset, { localName }), findFileOfRow(dirs, asset, { localName: rowLocalName })]).toEqual([
    path,
    path,
  ]);
  expect(findOwnFile(dirs, asset, { localName: "Tür.stl" })).toBe(former);
});

test("an entry calls the file of a row what it is called in the asset's folder", () => {
  const name = (rowLocalName: string, folder: string | null = "dragon") => localNameInEntry({ folder }, rowLocalName);
  expect([name("dragon/a.stl"), name("dragon\\parts\\a.stl"), name("dragon/a\\b.stl")]).toEqual([
    "a.stl",
    "parts/a.stl",
    "a\\b.stl",
  ]);
  expect([name("a.stl"), name("dragon/a.stl", null)]).toEqual(["a.stl", "dragon/a.stl"]);
});

test("an asset indexed in place shows its sources to readers only", () => {
  const { dirs } = createLibraryFolder();
  const folder = createTestFolder();
  const source = putFile(join(folder, "parts/a.stl"));
  const copy = putFile(join(dirs.downloads, "added.stl"));
  putFile(join(dirs.downloads, "a.stl"), "another asset's");
  const indexed = { name: "a.stl", localName: null, relativePath: "parts/a.stl", downloaded: false };
  expect(findFileToRead(dirs, { folder }, indexed)).toBe(source);
  expect(findOwnFile(dirs, { folder }, indexed)).toBeNull();
  expect(findOwnFile(dirs, { folder }, { ...indexed, localName: "a.stl" })).toBeNull();
  expect(findOwnFile(dirs, { folder }, { localName: "added.stl", downloaded: true })).toBe(copy);
});

test("a stored name that leads out of its folder finds nothing", () => {
  const { dataDir, dirs } = createLibraryFolder();
  putFile(join(dataDir, "config.json"));
  putFile(join(dirs.downloads, "dragon/a.stl"));
  symlinkSync(dataDir, join(dirs.downloads, "dragon/out"));
  for (const localName of ["../config.json", "../../config.json", "out/config.json", join(dataDir, "config.json")]) {
    expect(findFileToRead(dirs, { folder: "dragon" }, { localName }), localName).toBeNull();
    expect(findFileToRead(dirs, { folder: join(dirs.downloads, "dragon") }, { name: localName }), localName).toBeNull();
  }
});

test("a new file goes into a managed folder, else into the downloads folder", () => {
  const { dirs } = createLibraryFolder();
  const place = (folder: string | null) => placeNewFile(dirs, { folder }, "new.stl");
  expect(place("dragon")).toEqual({
    path: join(dirs.downloads, "dragon/new.stl"),
    localName: "new.stl",
    rowLocalName: join("dragon", "new.stl"),
  });
  const direct = { path: join(dirs.downloads, "new.stl"), localName: "new.stl", rowLocalName: "new.stl" };
  expect(place(null)).toEqual(direct);
  expect(place("/home/user/prints")).toEqual(direct);
  expect(() => place("../outside")).toThrow("Path traversal detected");
});

test("only a relative folder is the library's own", () => {
  expect(["dragon", "", null, "/home/user", "D:\\prints", "\\\\nas\\prints"].map(isManagedFolder)).toEqual([
    true,
    false,
    false,
    false,
    false,
    false,
  ]);
});

const pairs = [
  { folder: "dragon", localName: "a.stl", row: "dragon/a.stl", same: true },
  { folder: "dragon", localName: "a.stl", row: "a.stl", same: true },
  { folder: "dragon", localName: "dragon/a.stl", row: "dragon/a.stl", same: true },
  { folder: "dragon", localName: "./parts//a.stl", row: "dragon/parts/a.stl", same: true },
  { folder: "dragon", localName: "parts\\a.stl", row: "dragon\\parts\\a.stl", same: true },
  { folder: "dragon", localName: "parts/a.stl", row: "dragon\\parts\\a.stl", same: true },
  { folder: "dragon", localName: "a.stl", row: "other/a.stl", same: false },
  { folder: null, localName: "a.stl", row: "a.stl", same: true },
  { folder: "/home/user", localName: "a.stl", row: "a.stl", same: true },
  { folder: null, localName: null, row: "a.stl", same: false },
];
for (const { folder, localName, row, same } of pairs) {
  test(`entry ${localName} of folder ${folder} is ${same ? "" : "not "}the file of row ${row}`, () => {
    const found = createRowFinder({ folder }, [{ localName: row }])({ localName });
    expect(found).toEqual(same ? { localName: row } : undefined);
  });
}

test("of two rows with the same last name, an entry gets the one in its folder", () => {
  for (const inFolder of ["dragon/a.stl", "dragon\\a.stl"]) {
    const rows = [{ localName: "a.stl" }, { localName: inFolder }];
    expect(createRowFinder({ folder: "dragon" }, rows)({ localName: "a.stl" })).toBe(rows[1]);
  }
});

const lookalikes = { "with a backslash": ["a/b.stl", "a\\b.stl"], "in two spellings": ["ü.stl", "u\u0308.stl"] };
for (const [kind, names] of Object.entries(lookalikes)) {
  test(`of two names ${kind}, each entry gets its own row, else the other`, () => {
    const rows = names.map((name) => ({ localName: `dragon/${name}` }));
    const find = (some: typeof rows) =>
      names.map((localName) => createRowFinder({ folder: "dragon" }, some)({ localName }));
    for (const order of [rows, rows.toReversed()]) expect(find(order)).toEqual(rows);
    for (const only of rows) expect(find([only])).toEqual([only, only]);
  });
}
