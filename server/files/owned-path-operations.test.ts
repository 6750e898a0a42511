import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createLibraryFolder, createTestFolder, putFile } from "../../testing/folders.ts";
import { metadataPath, ownedPath, removeModelFiles, removeOwnedPath } from "./owned-path-operations.ts";

const REFUSED = { code: "OWNED_PATH_REFUSED", statusCode: 400 };

test("a plain relative name is owned, whether it exists or not", () => {
  const root = createTestFolder();
  expect(ownedPath(root, "new/part.stl")).toBe(join(root, "new/part.stl"));
});

for (const name of ["", ".", "..", "a/../../b", "a\\..\\b", "/etc", "\\share", "C:\\x", "a:b", "a\0b", null]) {
  test(`the name ${JSON.stringify(name)} is refused`, () => {
    expect(() => ownedPath("/library", name)).toThrow(expect.objectContaining(REFUSED));
  });
}

test("no link is allowed on the way: not the name, nor a folder above it, nor the root", () => {
  const folder = createTestFolder();
  putFile(join(folder, "real/parts/a.stl"));
  symlinkSync(join(folder, "real"), join(folder, "linked"));
  symlinkSync(join(folder, "real/parts"), join(folder, "real/shortcut"));
  for (const [root, name] of [
    ["real", "shortcut"],
    ["real", "shortcut/a.stl"],
    ["linked", "parts"],
    ["linked/parts", "a.stl"],
  ]) {
    expect(() => ownedPath(join(folder, root!), name), `${root} ${name}`).toThrow(expect.objectContaining(REFUSED));
  }
});

const obstacles: Record<string, (folder: string) => void> = {
  "a link": (folder) => symlinkSync("/etc", join(folder, "link")),
  "a pipe": (folder) => void execFileSync("mkfifo", [join(folder, "pipe")]),
  "folders deeper than 64 levels": (folder) =>
    void mkdirSync(join(folder, ...Array(65).fill("d")), { recursive: true }),
};
for (const [obstacle, create] of Object.entries(obstacles)) {
  test(`a folder that holds ${obstacle} isn't removed, not even in part`, () => {
    const root = createTestFolder();
    const file = putFile(join(root, "asset/a.stl"));
    create(join(root, "asset"));
    expect(() => removeOwnedPath(root, "asset", true)).toThrow(expect.objectContaining(REFUSED));
    expect(existsSync(file)).toBe(true);
  });
}

test("an asset's managed folder goes whole, and its cover in the covers folder stays", () => {
  const { dirs } = createLibraryFolder();
  const file = putFile(join(dirs.downloads, "dragon/parts/a.stl"));
  const other = putFile(join(dirs.downloads, "a.stl"));
  const cover = putFile(join(dirs.covers, "cover.png"));
  removeModelFiles({ folder: "dragon", cover: "cover.png", files: [{ localName: "a.stl" }] }, dirs);
  expect([file, other, cover].map(existsSync)).toEqual([false, true, true]);
});

test("without a folder each file of the asset goes, or none when one name is refused", () => {
  const { dirs } = createLibraryFolder();
  const paths = [join(dirs.covers, "c.png"), join(dirs.images, "i.png"), join(dirs.downloads, "a.stl")];
  for (const path of paths) putFile(path);
  const asset = { folder: null, cover: "c.png", files: [{ localName: "a.stl" }, { name: "only remote" }] };
  expect(() => removeModelFiles({ ...asset, images: ["i.png", "../config.json"] }, dirs)).toThrow();
  expect(paths.every(existsSync)).toBe(true);
  removeModelFiles({ ...asset, images: ["i.png"] }, dirs);
  expect(paths.some(existsSync)).toBe(false);
});

test("an asset that was indexed in place loses what the library added, never the user's files", () => {
  const { dirs } = createLibraryFolder();
  const source = putFile(join(createTestFolder(), "a.stl"));
  const added = putFile(join(dirs.downloads, "added.stl"));
  const namesake = putFile(join(dirs.downloads, "a.stl"));
  const files = [
    { localName: "a.stl", downloaded: false },
    { localName: "added.stl", downloaded: true },
  ];
  removeModelFiles({ folder: join(source, ".."), files }, dirs);
  expect([source, added, namesake].map(existsSync)).toEqual([true, false, true]);
});

test("a sidecar is named by an id that every file system takes", () => {
  const { dirs } = createLibraryFolder();
  expect(metadataPath(dirs, "console")).toBe(join(dirs.metadata, "console.json"));
  for (const id of ["con", "NUL.txt", "com1", "a/b", "a\u0001", 'a"', "", 7]) {
    expect(() => metadataPath(dirs, id), String(id)).toThrow("INVALID_METADATA_ID");
  }
});
