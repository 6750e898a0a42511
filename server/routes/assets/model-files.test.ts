import { existsSync, linkSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { serve } from "../../../testing/served-app.ts";
import { listFileRows } from "../../assets/files/file-rows.ts";
import { addFileVersion } from "../../assets/versions/file-versions.ts";
import { rebuildFromSidecars } from "../../db/rebuild-index.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { registerModelFileRoutes } from "./model-files.ts";

async function startFiles() {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => registerModelFileRoutes(app, library));
  const { db, DIRS } = library;
  return {
    ...library,
    ask,
    rows: () => db.prepare("SELECT name, localName, url, size, downloaded, description FROM model_files").all(),
    stored: () => (readdirSync(DIRS.downloads, { recursive: true }) as string[]).filter(isNoNote).sort(),
    content: (path: string) => readFileSync(join(DIRS.downloads, path), "utf8"),
  };
}

const isNoNote = (name: string) => name !== ".unfinished";
const upload = (filename: string, content: string | Buffer) => ({
  filename,
  data: Buffer.from(content).toString("base64"),
});

const homes = [
  { name: "with a managed folder gets them there", folder: "dragon", place: "dragon/" },
  { name: "without a folder gets them in the downloads folder", folder: null, place: "" },
  { name: "indexed in place gets them in the downloads folder", folder: createTestFolder(), place: "" },
];
for (const { name, folder, place } of homes) {
  test(`an asset ${name}`, async () => {
    const { db, ask, rows, stored, getModelById, content, previews, events } = await startFiles();
    addAsset(db, { id: "a", folder });
    const answer = await ask("POST /api/models/a/upload", { ...upload("龙 head.STL", "solid"), description: "left" });
    const localName = "a_龙_head.STL";
    expect(answer.body).toEqual({ success: true, localName, size: 5, fileType: "stl" });
    expect(content(place + localName)).toBe("solid");
    expect(getModelById("a")).toMatchObject({
      version: 2,
      assetType: "3d_model",
      files: [{ name: "龙 head.STL", downloaded: true, localName, size: 5, url: null }],
    });
    expect(rows()).toMatchObject([{ name: "龙 head.STL", localName: place + localName, description: "left" }]);
    expect(stored()).toHaveLength(place ? 2 : 1);
    expect(previews).toMatchObject([{ modelId: "a" }]);
    expect(db.prepare("SELECT type FROM job_queue").pluck().all()).toEqual(["analyze_asset"]);
    expect(events).toEqual([["model.file_uploaded", { id: "a", filename: "龙 head.STL", size: 5 }]]);
  });
}

test("a file that is sent as it is comes in like one within JSON", async () => {
  const { db, ask, content, stored } = await startFiles();
  addAsset(db, { id: "a" });
  const { id } = (await ask("POST /api/upload-file", upload("b.json", '{"size":2}'))).body;
  const send = (path: string, size = 1) =>
    ask(`POST /api/models/a/${path}`, { size }, { "Content-Type": "application/octet-stream" });
  const { body } = await send("upload?filename=big%20part.json");
  expect(body).toEqual({ success: true, localName: "a_big_part.json", size: 10, fileType: "json" });
  expect(content("a_big_part.json")).toBe('{"size":1}');
  expect((await send("upload?filename=copy.json", 2)).body).toMatchObject({ duplicate: true, dupeOfId: id });
  expect([(await send("upload")).status, (await send("upload-any?filename=c.json")).status]).toEqual([400, 415]);
  expect(stored()).toHaveLength(2);
});

test("an upload replaces no file of its name, nor one whose name only looks the same when stored", async () => {
  const { db, ask, content } = await startFiles();
  addAsset(db, { id: "a" });
  const localNameOf = async (name: string, text: string) =>
    (await ask("POST /api/models/a/upload", upload(name, text))).body.localName;
  expect(await localNameOf("мама.txt", "one")).toBe("a_____.txt");
  expect(await localNameOf("папа.txt", "two")).toBe("a______1.txt");
  expect(await localNameOf("мама.txt", "three")).toBe("a______2.txt");
  expect(["a_____.txt", "a______1.txt", "a______2.txt"].map(content)).toEqual(["one", "two", "three"]);
  const longName = await localNameOf(`${"龙".repeat(200)}.txt`, "long");
  expect(longName).toMatch(/龙\.txt$/);
});

test("the former content of an edited file is no duplicate any more", async () => {
  const { db, ask, getModelById } = await startFiles();
  const sources = [{ name: "a.stl", localName: null, relativePath: "a.stl", downloaded: false }];
  addAsset(db, { id: "indexed", folder: createTestFolder(), fileHash: "hash of a.stl", files: sources });
  const { id } = (await ask("POST /api/upload-file", upload("a.txt", "first"))).body;
  const relPath = getModelById(id)!.files[0]!.localName;
  await ask(`PUT /api/models/${id}/file-content`, { relPath, content: "second" });
  expect(getModelById(id)!.files).toMatchObject([{ size: 6 }]);
  const { localName } = (await ask("POST /api/models/indexed/upload", upload("b.txt", "first"))).body;
  expect(localName).toBe("indexed_b.txt");
  await ask("PUT /api/models/indexed/file-content", {
    relPath: `${getModelById("indexed")!.folder}/${localName}`,
    content: "edited",
  });
  expect(getModelById("indexed")!.fileHash).toBe("hash of a.stl");
});

test("files that were uploaded or edited come back with a lost library", async () => {
  const { db, DIRS, ask, getModelById } = await startFiles();
  addAsset(db, { id: "a" });
  const { localName } = (await ask("POST /api/models/a/upload", upload("a.txt", "old"))).body;
  await ask("PUT /api/models/a/file-content", { relPath: localName, content: "edited" });
  const { id } = (await ask("POST /api/upload-file", upload("b.txt", "new"))).body;
  const assets = ["a", id].map(getModelById);
  db.exec("DELETE FROM models");
  await rebuildFromSidecars(db, DIRS.metadata);
  expect(["a", id].map(getModelById)).toEqual(assets);
});

test("only equal content counts as a duplicate, and what is in the trash doesn't", async () => {
  const { db, DIRS, ask, stored } = await startFiles();
  const original = Buffer.alloc(400_000, "a");
  const similar = Buffer.from(original);
  similar[100_000] = 1; // between the samples of the fingerprint
  const lost = Buffer.alloc(400_000, "b");
  const files = [{ name: "big.bin", localName: "big.bin", downloaded: true }];
  putFile(join(DIRS.downloads, "big.bin"), original);
  addAsset(db, { id: "big", fileHash: fingerprintLocalBuffer(original), files });
  addAsset(db, { id: "lost", fileHash: fingerprintLocalBuffer(lost), files });
  putFile(join(DIRS.downloads, "small.bin"), "small");
  const smallFiles = [{ name: "small.bin", localName: "small.bin", downloaded: true }];
  addAsset(db, { id: "small", fileHash: fingerprintLocalBuffer("small"), files: smallFiles });
  const movedAway = { folder: "/moved/away", storageMode: "index", files: [{ name: "moved.bin", localName: null }] };
  addAsset(db, { id: "moved", fileHash: fingerprintLocalBuffer("moved"), ...movedAway });
  const elsewhere = dirname(putFile(join(createTestFolder(), "indexed.bin"), "indexed"));
  const indexed = { folder: elsewhere, storageMode: "index", files: [{ name: "indexed.bin", localName: null }] };
  addAsset(db, { id: "indexed", fileHash: fingerprintLocalBuffer("indexed"), ...indexed });
  addAsset(db, { id: "trashed", fileHash: fingerprintLocalBuffer("trashed"), deleted: true });
  addAsset(db, { id: "a" });

  for (const path of ["/api/models/a/upload", "/api/upload-file"]) {
    const dupeOfId = async (content: string | Buffer) =>
      (await ask(`POST ${path}`, upload("new.bin", content))).body.dupeOfId;
    const before = stored();
    expect(await dupeOfId(original)).toBe("big");
    expect(await dupeOfId("small")).toBe("small");
    expect(stored()).toEqual(before);
    for (const content of [similar, lost, "moved", "indexed", "trashed"]) {
      expect(await dupeOfId(content)).toBeUndefined();
    }
  }
});

test("a downloaded file completes the entry that had only its address", async () => {
  const { db, ask, rows, content, getModelById, events, stored } = await startFiles();
  const address = await serve((req, res) => res.writeHead(req.url === "/gone" ? 404 : 200).end(`from ${req.url}`));
  const url = `${address}/x/part%201.stl`;
  addAsset(db, { id: "a", folder: "dragon", files: [{ name: "Part 1", url, downloaded: false }] });

  const { body } = await ask("POST /api/models/a/files", { url });
  expect(body).toEqual({ success: true, localName: "a_part_201.stl", size: 20 });
  expect(getModelById("a")!.files).toEqual([
    { name: "Part 1", url, downloaded: true, localName: "a_part_201.stl", size: 20 },
  ]);
  expect(rows()).toMatchObject([{ name: "Part 1", localName: "dragon/a_part_201.stl", downloaded: 1 }]);
  expect(events).toEqual([["model.file_downloaded", { id: "a", localName: "a_part_201.stl", size: 20 }]]);

  const sameName = (path: string) => ask("POST /api/models/a/files", { url: address + path, filename: "part%201.stl" });
  const both = await Promise.all([sameName("/y"), sameName("/z")]);
  for (const [index, path] of ["/y", "/z"].entries()) {
    expect(content(`dragon/${both[index]!.body.localName}`)).toBe(`from ${path}`);
  }
  expect(content("dragon/a_part_201.stl")).toBe("from /x/part%201.stl");
  expect(getModelById("a")!.files).toHaveLength(3);
  expect(await ask("POST /api/models/a/files", { url: `${address}/gone` })).toMatchObject({
    status: 500,
    body: { error: "HTTP 404" },
  });
  expect(stored()).toHaveLength(4);
});

test("a file that is downloaded again leaves the version that the user has saved of it", async () => {
  const { ask, getModelById, content, ...library } = await startFiles();
  let text = "first";
  const url = `${await serve((_req, res) => res.end(text))}/a.txt`;
  addAsset(library.db, { id: "a", files: [] });
  const download = () => ask("POST /api/models/a/files", { url });
  await download();
  const [row] = listFileRows(library.db, "a");
  await addFileVersion({ ...library, getModelById }, row!, { content: Buffer.from("mine") });
  for (text of ["second", "third"]) await download();
  const listed = getModelById("a")!.files.map(({ localName }) => content(localName!));
  expect(listed).toEqual(["mine", "third"]);
});

test("an edited text replaces its file alone, and the asset's fingerprint when it belongs to that file", async () => {
  const { db, DIRS, ask, content, getModelById, events } = await startFiles();
  const files = ["a.txt", "b.txt"].map((name) => ({ name, localName: name, downloaded: true, size: 3 }));
  addAsset(db, { id: "a", folder: "notes", files, fileHash: fingerprintLocalBuffer("old") });
  const path = putFile(join(DIRS.downloads, "notes/a.txt"), "old");
  putFile(join(DIRS.downloads, "notes/b.txt"), "old");
  const twin = join(DIRS.downloads, "twin.txt");
  linkSync(path, twin);
  const save = (relPath: string, text = "new text") =>
    ask("PUT /api/models/a/file-content", { relPath, content: text });

  expect((await save("notes/b.txt")).body).toEqual({ success: true, size: 8 });
  expect(getModelById("a")).toMatchObject({
    fileHash: fingerprintLocalBuffer("old"),
    files: [{ size: 3 }, { size: 8 }],
    totalSizeBytes: 11,
  });
  await save("notes/a.txt", "neu");
  expect(getModelById("a")).toMatchObject({ fileHash: fingerprintLocalBuffer("neu"), version: 3 });
  expect([content("notes/a.txt"), content("twin.txt")]).toEqual(["neu", "old"]);
  expect(events.at(-1)).toEqual(["model.file_edited", { id: "a", relPath: "notes/a.txt", size: 3 }]);
  expect(await save("twin.txt")).toMatchObject({
    status: 403,
    body: { error: "File does not belong to this model" },
  });
});

test("a text is saved in the file that was shown, also when that lies there under its encoded name", async () => {
  const { db, DIRS, ask, content } = await startFiles();
  const names = ["my%20note.txt", "my%20list.txt", "my list.txt"];
  addAsset(db, { id: "a", files: names.map((name) => ({ name, localName: name, downloaded: true })) });
  for (const name of names) putFile(join(DIRS.downloads, name), "old");
  for (const relPath of ["my note.txt", "my list.txt"]) {
    expect((await ask("PUT /api/models/a/file-content", { relPath, content: "new" })).status).toBe(200);
  }
  expect(names.map(content)).toEqual(["new", "old", "new"]);
});

const MARKED = "\uFEFFone\r\ntwo";
const edits = [
  { what: "what was read", there: MARKED, former: MARKED, status: 200 },
  { what: "what another program has written meanwhile", there: "neu", former: "old", status: 409 },
  { what: "a longer text that begins with what was read", there: "old and more", former: "old", status: 409 },
  { what: "itself, when the first answer got lost", there: "edited", former: "old", status: 200 },
  { what: "nothing, when the file is gone", there: null, former: "old", status: 200 },
  { what: "anything, when nobody says what was read", there: "neu", former: undefined, status: 200 },
];
for (const { what, there, former, status } of edits) {
  test(`an edited text is ${status === 200 ? "saved" : "not saved"} over ${what}`, async () => {
    const { db, DIRS, ask, getModelById } = await startFiles();
    addAsset(db, { id: "a", files: [{ name: "a.txt", localName: "a.txt", downloaded: true, size: 3 }] });
    const path = join(DIRS.downloads, "a.txt");
    if (there !== null) putFile(path, there);
    const request = { relPath: "a.txt", content: "edited", former };
    const answer = await ask("PUT /api/models/a/file-content", request);
    const isSaved = status === 200;
    expect(answer).toMatchObject(isSaved ? { status } : { status, body: { code: "FILE_CHANGED_MEANWHILE" } });
    expect(readFileSync(path, "utf8")).toBe(isSaved ? "edited" : there);
    expect(getModelById("a")).toMatchObject({ version: isSaved ? 2 : 1, files: [{ size: isSaved ? 6 : 3 }] });
  });
}

test("a text is never written outside of the library", async () => {
  const { db, DATA_DIR, ask } = await startFiles();
  const folder = createTestFolder();
  const source = putFile(join(folder, "a.txt"), "the user's own");
  addAsset(db, { id: "indexed", folder, files: [{ name: "a.txt", localName: "a.txt", downloaded: false }] });
  addAsset(db, { id: "climbing", files: [{ name: "x", localName: "../config.json", downloaded: true }] });
  const save = (id: string, relPath: string) => ask(`PUT /api/models/${id}/file-content`, { relPath, content: "x" });
  expect((await save("indexed", `${folder}/a.txt`)).status).toBe(403);
  expect(readFileSync(source, "utf8")).toBe("the user's own");
  expect(await save("climbing", "../config.json")).toMatchObject({
    status: 500,
    body: { error: "Path traversal detected" },
  });
  expect(existsSync(join(DATA_DIR, "config.json"))).toBe(false);
});

test("one uploaded file makes an asset", async () => {
  const { ask, getModelById, stored, events, rows } = await startFiles();
  const { body } = await ask("POST /api/upload-file", upload("dragon.v2.STL", "solid"));
  expect(body).toMatchObject({ success: true, name: "dragon.v2", assetType: "3d_model", fileType: "stl" });
  expect(getModelById(body.id)).toMatchObject({
    version: 2,
    source: "local",
    totalSizeBytes: 5,
    fileHash: fingerprintLocalBuffer("solid"),
    files: [{ name: "dragon.v2.STL", localName: `${body.id}_dragon.v2.STL` }],
  });
  expect(rows()).toHaveLength(1);
  expect(stored()).toEqual([`${body.id}_dragon.v2.STL`]);
  expect(events).toEqual([["model.created", { id: body.id, name: "dragon.v2", assetType: "3d_model" }]]);

  const { body: hidden } = await ask("POST /api/upload-file", upload(".gitignore", "dist"));
  expect([hidden.name, getModelById(hidden.id)!.name]).toEqual(["", ""]);
});

const refusals = [
  { request: "POST /api/models/a/upload", body: { filename: "a" }, status: 400, error: "filename and data required" },
  { request: "POST /api/models/gone/upload", body: upload("a", "a"), status: 404, error: "Model not found" },
  {
    request: "POST /api/models/gone/upload",
    body: upload("x/__MACOSX/a", "a"),
    status: 200,
    reason: "system-metadata",
  },
  { request: "POST /api/upload-file", body: upload("setup.EXE", "a"), status: 400, error: "File type not allowed" },
  { request: "POST /api/models/a/files", body: { url: "no address" }, status: 500, error: "Invalid URL" },
];
test("what can't be stored is refused before anything is written", async () => {
  const { db, ask, stored } = await startFiles();
  addAsset(db, { id: "a" });
  for (const { request, body, status, ...answer } of refusals) {
    expect(await ask(request, body), request).toMatchObject({ status, body: answer });
  }
  expect(stored()).toEqual([]);
});
