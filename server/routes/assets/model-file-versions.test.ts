import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { rebuildFromSidecars } from "../../db/rebuild-index.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { registerAssetLineageRoutes } from "./asset-lineage.ts";
import { registerModelFileVersionRoutes } from "./model-file-versions.ts";

interface FileRow {
  id: string;
  name: string;
  localName: string;
  versionNum: number;
  isCurrentVer: number;
}

async function startVersions() {
  const library = openAssetLibrary();
  const { db, DIRS } = library;
  const register = (app: Parameters<typeof registerAssetLineageRoutes>[0]) => {
    registerAssetLineageRoutes(app, library);
    registerModelFileVersionRoutes(app, library);
  };
  const ask = await serveToCaller(register);
  const rowOf = (name: string) => db.prepare<[string], FileRow>("SELECT * FROM model_files WHERE name = ?").get(name)!;
  const addVersion = async (fileId: string, text: string, more = {}) =>
    (await ask(`POST /api/models/a/files/${fileId}/versions`, { data: Buffer.from(text).toString("base64"), ...more }))
      .body;
  const currentFiles = () =>
    db.prepare("SELECT localName FROM model_files WHERE isCurrentVer = 1 ORDER BY rowid").pluck().all();
  const content = (name: string) => readFileSync(join(DIRS.downloads, name), "utf8");
  const put = (name: string, text: string) => putFile(join(DIRS.downloads, name), text);
  return { ...library, register, ask, rowOf, addVersion, currentFiles, content, put };
}

for (const [place, folder] of [
  ["", null],
  ["dragon/", "dragon"],
] as const) {
  test(`each new version is the one that an asset ${folder ? "with" : "without"} a folder lists`, async () => {
    const { db, ask, rowOf, addVersion, currentFiles, content, put, getModelById, events } = await startVersions();
    const files = ["a.stl", "b.stl"].map((name) => ({ name, localName: name, downloaded: true, size: 3 }));
    addAsset(db, { id: "a", folder, files, fileHash: fingerprintLocalBuffer("one") });
    db.prepare("UPDATE model_files SET localName = ? || localName").run(place);
    put(`${place}a.stl`, "one");
    const { id } = rowOf("a.stl");

    const second = await addVersion(id, "second", { versionNote: "thicker", filename: "a b.stl" });
    const third = await addVersion(id, "third");
    expect(second).toMatchObject({ ok: true, versionNum: 2, size: 6, localName: `${place}a_v2_a_b.stl` });
    expect(third).toMatchObject({ versionNum: 3, localName: `${place}a_v3_a.stl` });
    expect([`${place}a.stl`, second.localName, third.localName].map(content)).toEqual(["one", "second", "third"]);
    expect(getModelById("a")).toMatchObject({
      version: 3,
      totalSizeBytes: 11, // older versions take their room too
      fileHash: fingerprintLocalBuffer("third"),
      files: [{ name: "a.stl", localName: "a_v3_a.stl", size: 5, downloaded: true }, files[1]],
    });
    expect(currentFiles()).toEqual([`${place}b.stl`, third.localName]);
    expect((await ask("GET /api/models/a/files")).body.files).toHaveLength(3);
    expect((await ask("GET /api/models/a/files?includeVersions=1")).body.files).toHaveLength(4);
    expect((await ask(`GET /api/models/a/files/${id}/versions`)).body.versions).toMatchObject([
      { versionNum: 1 },
      { versionNum: 2, versionNote: "thicker", createdBy: "local" },
      { versionNum: 3, versionNote: null },
    ]);
    expect(events[0]).toEqual(["model.file_versioned", { modelId: "a", fileId: second.id, versionNum: 2 }]);
  });
}

test("an older version becomes current again, unless its file is lost", async () => {
  const { db, DIRS, ask, rowOf, addVersion, currentFiles, put, getModelById } = await startVersions();
  addAsset(db, { id: "a", files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  put("a.stl", "one");
  const { id } = rowOf("a.stl");
  const second = await addVersion(id, "second");
  const third = await addVersion(id, "third");
  const restore = (version: string) => ask(`POST /api/models/a/files/${id}/versions/${version}/restore`);
  expect((await restore(second.id)).body).toEqual({ ok: true, restoredVersionNum: 2 });
  expect(currentFiles()).toEqual([second.localName]);
  expect(getModelById("a")!.files).toMatchObject([{ localName: third.localName }]);
  rmSync(join(DIRS.downloads, third.localName));
  expect(await restore(third.id)).toMatchObject({
    status: 409,
    body: { error: "Version file missing from disk", localName: third.localName },
  });
  expect(currentFiles()).toEqual([second.localName]);
  expect((await restore("gone")).status).toBe(404);
});

test("a change of one remote file leaves the others alone", async () => {
  const { db, ask, rowOf, addVersion, getModelById } = await startVersions();
  const files = ["a", "b", "c"].map((name) => ({ name, url: `https://example.com/${name}`, downloaded: false }));
  addAsset(db, { id: "a", files });
  await addVersion(rowOf("a").id, "local now");
  await ask(`DELETE /api/models/a/files/${rowOf("b").id}`);
  expect(getModelById("a")!.files).toEqual([{ ...files[0], localName: "a_v2_a", size: 9, downloaded: true }, files[2]]);
});

test("a deleted file leaves the asset, and on request the disk when nobody else lists it", async () => {
  const { db, DIRS, ask, rowOf, put, getModelById, events } = await startVersions();
  const files = ["a.stl", "b.txt", "shared.stl"].map((name) => ({ name, localName: name, downloaded: true, size: 3 }));
  for (const { name } of files) put(name, "one");
  addAsset(db, { id: "a", files, fileHash: "hash of a.stl", assetType: "3d_model" });
  const ids = files.map(({ name }) => rowOf(name).id);
  addAsset(db, { id: "b", files: [files[2]] });
  await ask(`DELETE /api/models/a/files/${ids[1]}`);
  expect(getModelById("a")).toMatchObject({ version: 2, fileHash: "hash of a.stl", totalSizeBytes: 6 });
  for (const id of [ids[0], ids[2]]) await ask(`DELETE /api/models/a/files/${id}?deleteDisk=1`);
  expect(getModelById("a")).toMatchObject({ files: [], hasDownloads: false, totalSizeBytes: 0, fileHash: null });
  expect(readdirSync(DIRS.downloads).sort()).toEqual([".unfinished", "b.txt", "shared.stl"]);
  expect(events[0]).toEqual(["model.file_deleted", { modelId: "a", name: "b.txt" }]);
  expect((await ask(`DELETE /api/models/b/files/${ids[0]}`)).status).toBe(404);
});

test("the versions of a deleted file stay, and come back from the sidecar", async () => {
  const { db, DIRS, ask, rowOf, addVersion, put } = await startVersions();
  addAsset(db, { id: "a", files: [{ name: "a.stl", localName: "a.stl", downloaded: true }] });
  put("a.stl", "one");
  const { id } = rowOf("a.stl");
  const second = await addVersion(id, "second");
  const third = await addVersion(id, "third");
  await ask(`DELETE /api/models/a/files/${id}?deleteDisk=1`);
  expect((await ask("GET /api/models/a/files")).body.files).toMatchObject([{ id: third.id }]);
  expect((await ask(`GET /api/models/a/files/${third.id}/versions`)).body.versions).toHaveLength(2);
  db.exec("DELETE FROM models");
  expect(await rebuildFromSidecars(db, DIRS.metadata)).toMatchObject({ rebuilt: 1, errors: 0 });
  expect(existsSync(join(DIRS.downloads, second.localName))).toBe(true);
});

test("when the newest version goes, the one before it is what the asset lists and shows", async () => {
  const { db, DIRS, ask, rowOf, addVersion, currentFiles, put, getModelById, previews } = await startVersions();
  const file = (name: string) => ({ name, localName: name, downloaded: true });
  const files = [file("note.txt"), file("vase.stl"), file("washer.stl")];
  addAsset(db, { id: "a", folder: "kit", files, dimensions: { x: 1 }, fileHash: "of the note" });
  db.exec("UPDATE model_files SET localName = 'kit/' || localName");
  put("kit/vase.stl", "one");
  const { id } = rowOf("vase.stl");
  const second = await addVersion(id, "second");
  const third = await addVersion(id, "third");
  const analyzed = () => db.prepare("SELECT json_extract(payload, '$.filePath') FROM job_queue").pluck().all();
  const inKit = (name: string) => join(DIRS.downloads, "kit", name);

  await ask(`DELETE /api/models/a/files/${third.id}?deleteDisk=1`);
  expect(currentFiles()).toEqual(["kit/note.txt", "kit/washer.stl", second.localName]);
  const listed = { name: "vase.stl", localName: "a_v2_vase.stl", size: 6, downloaded: true };
  expect(getModelById("a")).toMatchObject({ files: [files[0], listed, files[2]], dimensions: null });
  const shown = ["a_v2_vase.stl", "a_v3_vase.stl", "a_v2_vase.stl"].map(inKit);
  expect([analyzed(), previews.map(({ filePath }) => filePath)]).toEqual([shown, shown]);

  await ask(`DELETE /api/models/a/files/${id}`);
  await ask(`DELETE /api/models/a/files/${second.id}`);
  expect(getModelById("a")).toMatchObject({ files: [files[0], files[2]], fileHash: "of the note" });
  expect(analyzed()).toEqual([...shown, inKit("washer.stl")]);
});

test("a revert changes the current version of one file, and shows in the lineage", async () => {
  const { db, ask, rowOf, addVersion, currentFiles, put, events } = await startVersions();
  const files = ["a.stl", "b.stl"].map((name) => ({ name, localName: name, downloaded: true }));
  addAsset(db, { id: "a", files, addedAt: "2026-01-01 10:00:00" });
  put("a.stl", "one");
  const { id } = rowOf("a.stl");
  await addVersion(id, "second");
  expect((await ask(`POST /api/assets/a/revert/${id}`)).body).toEqual({ ok: true });
  expect(currentFiles()).toEqual(["a.stl", "b.stl"]);
  expect(events.at(-1)).toEqual(["model.updated", { id: "a", fields: ["files"], source: "revert" }]);
  db.exec("UPDATE model_files SET createdBy = 'user' WHERE versionOf IS NULL");
  const created_at = Date.UTC(2026, 0, 1, 10);
  expect((await ask("GET /api/assets/a/versions")).body).toMatchObject([
    { id, operation: "revert", created_by_run_id: null, created_at },
    { operation: "create", created_at },
    { operation: "update", created_by_run_id: "local" },
  ]);
  expect((await ask("GET /api/assets/gone/versions")).body).toEqual([]);
  expect((await ask("POST /api/assets/a/revert/gone")).body).toEqual({ error: "Version not found" });
});

test("a file's content is sent as it is, or as a text", async () => {
  const { db, register, ask, rowOf, put } = await startVersions();
  const files = [
    { name: "龙.stl", localName: "a.stl", downloaded: true },
    { name: "remote", url: "https://example.com" },
    { name: "lost", localName: "lost" },
  ];
  addAsset(db, { id: "a", files });
  put("a.stl", "solid");
  const address = await serveRoutes(register);
  const response = await fetch(`${address}/api/models/a/files/${rowOf("龙.stl").id}/content`);
  expect(await response.text()).toBe("solid");
  expect(Object.fromEntries(response.headers)).toMatchObject({
    "content-type": "model/stl",
    "content-disposition": "inline; filename=\"_.stl\"; filename*=UTF-8''%E9%BE%99.stl",
  });
  const askContent = (id: string) => ask(`GET /api/models/a/files/${id}/content?asBase64=1`);
  expect((await askContent(rowOf("龙.stl").id)).body).toEqual({
    base64: "c29saWQ=",
    mimeType: "model/stl",
    size: 5,
  });
  for (const [id, error] of [
    ["gone", "Not found"],
    [rowOf("remote").id, "No local file"],
    [rowOf("lost").id, "File missing on disk"],
  ]) {
    expect(await askContent(id!)).toMatchObject({ status: 404, body: { error } });
  }
});
