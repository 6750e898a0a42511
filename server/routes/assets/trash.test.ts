import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { finishPurges } from "../../assets/trash/asset-purge.ts";
import { listFiles } from "../../files/folder-entries.ts";
import { registerTrashRoutes } from "./trash.ts";

async function startTrash(headers?: Record<string, string>) {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => registerTrashRoutes(app, library), headers);
  const put = (name: string) => putFile(join(library.DIRS.downloads, name));
  const inDownloads = (name: string) => existsSync(join(library.DIRS.downloads, name));
  const sidecarOf = (id: string) => join(library.DIRS.metadata, `${id}.json`);
  return { ...library, ask, put, inDownloads, sidecarOf };
}

const file = (localName: string) => ({ name: localName, localName, downloaded: true });
const trashed = { deleted: true, deletedAt: "2026-01-01T00:00:00.000Z" };

test("an asset comes back from the trash as it was", async () => {
  const { db, ask, events, sidecarOf } = await startTrash({ "X-Actor-Type": "plugin", "X-Actor-Id": "tidier" });
  addAsset(db, { id: "early", ...trashed, tags: ["Red"], version: 4, collectionId: "c" });
  addAsset(db, { id: "late", ...trashed, deletedAt: "2026-02-01T00:00:00.000Z" });
  addAsset(db, { id: "live" });
  expect((await ask("GET /api/trash")).body.map(({ id }: { id: string }) => id)).toEqual(["late", "early"]);

  const { body } = await ask("POST /api/trash/early/restore");
  expect(body).toMatchObject({ deleted: false, deletedAt: null, version: 5, tags: ["Red"], collectionId: "c" });
  expect(events).toEqual([["model.restored", { id: "early", version: 5 }]]);
  expect(JSON.parse(readFileSync(sidecarOf("early"), "utf8"))).toMatchObject({ deleted: false, version: 5 });
  expect(db.prepare("SELECT operation, before_json FROM plugin_asset_audit").get()).toEqual({
    operation: "RESTORE_MODEL",
    before_json: JSON.stringify({ deleted: true, deletedAt: trashed.deletedAt, version: 4 }),
  });
  for (const request of ["POST /api/trash/live/restore", "DELETE /api/trash/live", "DELETE /api/trash/gone"]) {
    expect(await ask(request)).toMatchObject({ status: 404, body: { error: "Not found" } });
  }
});

test("an asset whose return can't be stored stays in the trash, and the user hears of it", async () => {
  const { db, ask, events } = await startTrash();
  addAsset(db, { id: "a", ...trashed });
  // Fails only when the change is to be stored, as on a full disk.
  db.exec(`
    CREATE TABLE late (id TEXT REFERENCES models (id) DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER fail AFTER UPDATE ON models BEGIN INSERT INTO late VALUES ('nobody'); END;
  `);
  expect((await ask("POST /api/trash/a/restore")).status).toBe(500);
  expect(db.prepare("SELECT deleted FROM models").pluck().get()).toBe(1);
  expect(events).toEqual([]);
});

test("a purged asset leaves nothing behind", async () => {
  const { db, DIRS, ask, put, events, sidecarOf, writeMetadata } = await startTrash();
  addAsset(db, { id: "other" });
  addAsset(db, { id: "a", ...trashed, cover: "a.png", images: ["a1.png"], files: [file("a.stl")], tags: ["x"] });
  db.prepare("INSERT INTO model_files (modelId, name, localName, downloaded) VALUES ('a', 'a', 'a_v1.stl', 1)").run();
  db.prepare("INSERT INTO model_collections (modelId, collectionId) VALUES ('a', 'c')").run();
  db.prepare("INSERT INTO asset_edges (source_asset_id, target_asset_id, relation) VALUES ('other', 'a', 'r')").run();
  writeMetadata({ id: "a" });
  const own = [
    put("a.stl"),
    put("a_v1.stl"),
    putFile(join(DIRS.covers, "a.png")),
    putFile(join(DIRS.images, "a1.png")),
  ];

  expect((await ask("DELETE /api/trash/a")).body).toEqual({ success: true });
  expect([...own, sidecarOf("a")].filter(existsSync)).toEqual([]);
  for (const table of ["model_files", "model_tags", "model_collections", "asset_edges"]) {
    expect(db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get(), table).toBe(0);
  }
  expect(db.prepare("SELECT id FROM models").pluck().all()).toEqual(["other"]);
  expect(db.prepare("SELECT action, resourceId FROM audit_log").all()).toEqual([{ action: "PURGE", resourceId: "a" }]);
  expect(events).toEqual([["model.purged", { id: "a" }]]);
});

test("an asset that comes from Windows goes whole, and takes no file of another along", async () => {
  const { db, ask, put, inDownloads } = await startTrash();
  for (const folder of ["kit", "shared"]) {
    addAsset(db, { id: folder, ...trashed, folder, files: [file("parts\\a.stl")] });
    put(`${folder}/parts/a.stl`);
    put(`${folder}/parts/old.stl`);
  }
  addAsset(db, { id: "live" });
  const addRow = db.prepare("INSERT INTO model_files (modelId, name, localName, downloaded) VALUES (?, 'old', ?, 1)");
  addRow.run("kit", "kit\\parts\\old.stl");
  addRow.run("live", "shared\\parts\\old.stl");
  for (const id of ["kit", "shared"]) await ask(`DELETE /api/trash/${id}`);
  expect(["kit", "shared/parts/a.stl", "shared/parts/old.stl"].map(inDownloads)).toEqual([false, false, true]);
});

test("an asset can be purged while the covers folder is missing", async () => {
  const { db, DIRS, ask, put, inDownloads } = await startTrash();
  addAsset(db, { id: "a", ...trashed, cover: "a.png", files: [file("a.stl")] });
  put("a.stl");
  rmSync(DIRS.covers, { recursive: true });
  expect((await ask("DELETE /api/trash/a")).body).toEqual({ success: true });
  expect(inDownloads("a.stl")).toBe(false);
});

test("the pictures that were made for an asset go with it, unless another one uses them", async () => {
  const { db, DIRS, ask } = await startTrash();
  const pictures = ["a.jpg", "a_preview.webp", "a_hover.webp", "a_ft_1.jpg", "a_shared.png", "ab.png", "b_a.png"];
  for (const name of pictures) putFile(join(DIRS.covers, name));
  addAsset(db, { id: "a", ...trashed, folder: "kit", files: [file("a.stl")] });
  addAsset(db, { id: "b", cover: "a_shared.png" });
  await ask("DELETE /api/trash/a");
  expect(readdirSync(DIRS.covers).sort()).toEqual(["a_shared.png", "ab.png", "b_a.png"]);
});

/** The purged asset has the folder "kit" with a.stl; "kit/stray.txt" belongs to nobody. */
const neighbours = {
  "has the same folder": { folder: "kit", files: [file("b.stl")] },
  "has it and lies in the trash": { folder: "kit", files: [file("b.stl")], ...trashed },
  "has a folder in it": { folder: join("kit", "more") },
  "has the folder above it": { folder: ".", files: [file("b.stl")] },
  "lists a file in it": { files: [file(join("kit", "b.stl"))] },
  "lists such a file in a folder that lacks it": { folder: "gone", files: [file(join("kit", "b.stl"))] },
};
for (const [relation, neighbour] of Object.entries(neighbours)) {
  test(`a folder stays when another asset ${relation}`, async () => {
    const { db, ask, put, inDownloads } = await startTrash();
    addAsset(db, { id: "a", ...trashed, folder: "kit", files: [file("a.stl")] });
    addAsset(db, { id: "b", ...neighbour });
    for (const name of ["a.stl", "b.stl", "stray.txt"]) put(join("kit", name));
    expect((await ask("DELETE /api/trash/a")).status).toBe(200);
    expect(["a.stl", "b.stl", "stray.txt"].map((name) => inDownloads(join("kit", name)))).toEqual([false, true, true]);
  });
}

test("of a folder that was only found again, just the asset's files go; else all of it", async () => {
  const { db, DIRS, ask, put } = await startTrash();
  for (const sync_state of ["reanchored", "ok"]) {
    for (const name of ["a.stl", "cover.png"]) put(join(sync_state, name));
    put(`old ${sync_state}.stl`); // older libraries keep some files outside of the folder
    const files = [file("a.stl"), file(`old ${sync_state}.stl`)];
    addAsset(db, { id: sync_state, ...trashed, folder: sync_state, sync_state, files });
    await ask(`DELETE /api/trash/${sync_state}`);
  }
  expect(readdirSync(DIRS.downloads, { recursive: true }).sort()).toEqual(["reanchored", "reanchored/cover.png"]);
});

const HOUR_MS = 3_600_000;
const licences = [
  { what: "came with the models", savedMs: 0, addedMs: 0, stays: false },
  { what: "was saved later", savedMs: HOUR_MS, addedMs: 0, stays: true },
  { what: "lies on a disk whose clock is slow", savedMs: 0, addedMs: HOUR_MS, stays: true },
  { what: "lies in a copy of the library", savedMs: 0, addedMs: -HOUR_MS, stays: true },
];
for (const { what, savedMs, addedMs, stays } of licences) {
  test(`what a pack doesn't list ${stays ? "stays" : "goes with its asset"} when it ${what}`, async () => {
    const { db, ask, put, inDownloads } = await startTrash();
    const paths = ["kit/a.stl", "kit/LICENSE.txt"];
    const [, licence] = paths.map(put);
    const now = Date.now();
    if (savedMs > 0) utimesSync(licence!, new Date(now), new Date(now + savedMs));
    const addedAt = new Date(now + addedMs).toISOString();
    addAsset(db, { id: "a", ...trashed, source: "printables", addedAt, folder: "kit", files: [file("a.stl")] });
    await ask("DELETE /api/trash/a");
    expect(paths.map(inDownloads)).toEqual([false, stays]);
  });
}

const besides = {
  "tower.3mf": true,
  "parts/tower.3mf": true,
  "cover.3mf": true,
  "a.blend1": true,
  "cover.png": false,
  "Thumbs.db": false,
  ".a.3mf.1a2b.part": false,
  "@eaDir/a.3mf/thumb.jpg": false,
  "pack.zip": false, // of earlier releases: only its members are listed
};
for (const [name, stays] of Object.entries(besides)) {
  test(`${name} beside the files of an asset ${stays ? "stays, whatever time it bears" : "goes with them"}`, async () => {
    const { db, DIRS, ask, put, inDownloads } = await startTrash();
    const member = { name: "b.stl", archivePath: `${join(DIRS.downloads, "kit", "pack.zip")}::b.stl` };
    const files = [file("a.3mf"), member];
    addAsset(db, { id: "a", ...trashed, addedAt: "2020-01-01T00:00:00.000Z", folder: "kit", files });
    for (const one of ["a.3mf", name]) utimesSync(put(join("kit", one)), 1, 1);
    await ask("DELETE /api/trash/a");
    expect(["kit", "kit/a.3mf", join("kit", name)].map(inDownloads)).toEqual([stays, false, stays]);
  });
}

test("an image goes by whatever name its asset keeps it, but not while another asset shows it", async () => {
  const { db, DIRS, ask } = await startTrash();
  const remote = "https://example.com/1.png";
  const images = [{ url: remote, localPath: "own.png" }, { name: "shared.png" }, { url: remote }, remote] as never;
  addAsset(db, { id: "a", ...trashed, images });
  addAsset(db, { id: "b", images: [{ localPath: "shared.png" }] as never });
  const files = ["own.png", "shared.png"].map((name) => putFile(join(DIRS.images, name)));
  expect((await ask("DELETE /api/trash/a")).status).toBe(200);
  expect(files.map((path) => existsSync(path))).toEqual([false, true]);
});

test("a file that two assets list goes with the second one", async () => {
  const { db, ask, put, inDownloads } = await startTrash();
  for (const id of ["a", "b"]) addAsset(db, { id, ...trashed, files: [file("shared.stl")] });
  put("shared.stl");
  await ask("DELETE /api/trash/a");
  expect(inDownloads("shared.stl")).toBe(true);
  await ask("DELETE /api/trash/b");
  expect(inDownloads("shared.stl")).toBe(false);
});

const [composed, decomposed] = (["NFC", "NFD"] as const).map((form) => "Größe/Tür.stl".normalize(form)) as [
  string,
  string,
];
/** The purged asset lists the composed name, beside another asset or none. */
const spellings = [
  { what: "its file, as a Mac has spelled it", there: [decomposed], left: [] },
  { what: "nothing that another asset lists as it is", there: [decomposed], other: decomposed, left: [decomposed] },
  { what: "nothing that another asset lists like it", there: [decomposed], other: composed, left: [decomposed] },
  { what: "its own of two files", there: [composed, decomposed], other: decomposed, left: [decomposed] },
  { what: "its own file, and a stranger's stays", there: [composed, decomposed], left: [decomposed] },
];
for (const { what, there, other, left } of spellings) {
  test(`where names have two spellings, an asset takes along ${what}`, async () => {
    const { db, DIRS, ask, put } = await startTrash();
    const describe = (path: string) => ({ folder: dirname(path), files: [file(basename(path))] });
    addAsset(db, { id: "a", ...trashed, ...describe(composed) });
    if (other) addAsset(db, { id: "b", ...describe(other) });
    for (const name of there) put(name);
    expect((await ask("DELETE /api/trash/a")).status).toBe(200);
    expect(listFiles(DIRS.downloads).map((path) => relative(DIRS.downloads, path))).toEqual(left);
  });
}

test("an asset indexed in place goes without the user's files", async () => {
  const { db, DIRS, ask, put, inDownloads } = await startTrash();
  const source = putFile(join(createTestFolder(), "a.stl"));
  const indexed = { name: "a.stl", localName: "a.stl", downloaded: false };
  addAsset(db, {
    id: "a",
    ...trashed,
    folder: join(source, ".."),
    cover: "a.png",
    files: [indexed, file("added.stl")],
  });
  const cover = putFile(join(DIRS.covers, "a.png"));
  put("a.stl");
  put("added.stl");
  expect((await ask("DELETE /api/trash/a")).status).toBe(200);
  expect([existsSync(source), inDownloads("a.stl"), inDownloads("added.stl"), existsSync(cover)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test("what is kept of an asset's saved versions goes, also out of a folder that another asset uses", async () => {
  const { db, ask, put, inDownloads } = await startTrash();
  const versions = [{ id: "0a1b2c3d-1", name: "v1", files: [file("a.stl")] }];
  addAsset(db, { id: "a", ...trashed, folder: "kit", files: [file("a.stl")], versions });
  addAsset(db, { id: "b", folder: "kit", files: [file("b.stl")] });
  const own = ["kit/a.stl", "kit/versions/0a1b2c3d_v1/a.stl"];
  const others = ["kit/b.stl", "kit/versions/0a1b2c3d_v1/saved by a slicer.3mf"];
  for (const name of [...own, ...others]) put(name);
  expect((await ask("DELETE /api/trash/a")).status).toBe(200);
  expect([...own, ...others].map(inDownloads)).toEqual([false, false, true, true]);
});

test("only what another program has saved in an asset's folder stays there", async () => {
  const { db, DIRS, ask, put } = await startTrash();
  addAsset(db, { id: "a", ...trashed, folder: "kit", files: [file("parts/a.stl")] });
  for (const name of ["kit/parts/a.stl", "kit/a.gcode"]) put(name);
  expect((await ask("DELETE /api/trash/a")).status).toBe(200);
  expect(readdirSync(join(DIRS.downloads, "kit"))).toEqual(["a.gcode"]);
});

test("emptying the trash passes over what it can't remove, and sweeps stray rows", async () => {
  const { db, DIRS, ask, put, inDownloads, events } = await startTrash();
  for (const id of ["a", "b", "linked"]) {
    addAsset(db, { id, ...trashed, folder: id, files: [file("a.stl")] });
    put(join(id, "a.stl"));
  }
  symlinkSync("/etc", join(DIRS.downloads, "linked/etc"));
  db.prepare("INSERT INTO model_collections (modelId, collectionId) VALUES ('long gone', 'c')").run();

  expect((await ask("DELETE /api/trash")).body).toEqual({ success: true, count: 2, filesFailedToDelete: 1 });
  expect((await ask("GET /api/trash")).body).toMatchObject([{ id: "linked" }]);
  expect(["a", "b", "linked/a.stl"].map(inDownloads)).toEqual([false, false, true]);
  expect(db.prepare("SELECT level, msg FROM app_log").all()).toEqual([
    { level: "warn", msg: "Trash: folder delete failed for linked: OWNED_PATH_REFUSED" },
  ]);
  expect(db.prepare("SELECT COUNT(*) FROM model_collections").pluck().get()).toBe(0);
  expect(await ask("DELETE /api/trash/linked")).toMatchObject({ status: 500, body: { error: "OWNED_PATH_REFUSED" } });
  expect(events).toEqual([["model.trash_emptied", { count: 2 }]]);
});

test("the trash is emptied whatever the lists of an asset hold, such as those that a stranger's sidecars bring", async () => {
  const { db, ask, put, inDownloads } = await startTrash();
  const versions = [{ id: "0a1b2c3d-1", name: "v1", files: [{ localName: 5 }] }];
  addAsset(db, { id: "live", folder: ".live", files: [{ name: "a", archivePath: 5 }] }, { isMirrored: false });
  addAsset(db, { id: "version", ...trashed, folder: "version", versions });
  addAsset(db, { id: "archive", ...trashed, folder: "archive", files: [{ archivePath: 5 }] }, { isMirrored: false });
  addAsset(db, { id: "kit", ...trashed, folder: "kit", files: [file("a.stl")] });
  put("kit/a.stl");
  expect(await ask("DELETE /api/trash")).toMatchObject({ status: 200, body: { count: 3 } });
  expect(inDownloads("kit")).toBe(false);
});

test("a purge that was cut off is finished at the next start, and can't be undone", async () => {
  const library = openAssetLibrary();
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  for (const id of ["half", "linked"]) addAsset(library.db, { id, folder: id, files: [file("a.stl"), file("b.stl")] });
  library.db.exec("UPDATE models SET deleted = 2");
  putFile(join(library.DIRS.downloads, "half/b.stl"));
  symlinkSync("/etc", join(library.DIRS.downloads, "linked"));
  const ask = await serveToCaller((app) => registerTrashRoutes(app, library));
  expect((await ask("POST /api/trash/half/restore")).status).toBe(404);
  await finishPurges(library);
  expect((await ask("GET /api/trash")).body).toMatchObject([{ id: "linked" }]);
  expect(existsSync(join(library.DIRS.downloads, "half"))).toBe(false);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test("a purge that was cut off after the files went only has rows left to delete", async () => {
  const { db, ask, put, inDownloads, ...library } = await startTrash();
  addAsset(db, { id: "a", ...trashed, folder: "found", sync_state: "reanchored", files: [file("a.stl")] });
  for (const name of ["found/a.stl", "found/stray.txt"]) put(name);
  db.exec("UPDATE models SET code = '3D-0001'");
  db.exec("CREATE TEMP TRIGGER cut_off BEFORE DELETE ON main.models BEGIN SELECT RAISE(ABORT, 'cut off'); END");
  expect((await ask("DELETE /api/trash/a")).status).toBe(500);
  db.exec("DROP TRIGGER cut_off");
  expect((await ask("POST /api/trash/a/restore")).status).toBe(404);
  // The next start would take the library for an older one, and copy all of it first.
  expect(db.prepare("SELECT count(*) FROM models WHERE code IS NULL").pluck().get()).toBe(0);

  await finishPurges({ db, ...library });
  expect(db.prepare("SELECT COUNT(*) FROM models").pluck().get()).toBe(0);
  expect(["found/a.stl", "found/stray.txt"].map(inDownloads)).toEqual([false, true]);
});
