import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { zip } from "../../../testing/samples.ts";
import { followMovedArchives } from "../../assets/maintenance/archive-paths.ts";
import { createAssetTypesService } from "../../assets/types/asset-types-service.ts";
import { registerAssetTypeRoutes } from "./asset-types.ts";
import { registerIndexRebuildRoutes, registerReconcileRoute, registerRepairRoutes } from "./maintenance.ts";

async function startMaintenance() {
  const library = openAssetLibrary();
  const assetTypesService = createAssetTypesService(library);
  const ask = await serveToCaller((app) => {
    registerIndexRebuildRoutes(app, library);
    registerRepairRoutes(app, library);
    registerReconcileRoute(app, library);
    registerAssetTypeRoutes(app, { ...library, assetTypesService });
  });
  const column = (name: string, condition = "TRUE") =>
    library.db.prepare(`SELECT ${name} FROM models WHERE ${condition} ORDER BY rowid`).pluck().all();
  return { ...library, ask, column };
}

const file = (localName: string) => ({ name: localName, localName, downloaded: true });

/** In each library, the assets whose names begin with "keep " stay; that word itself isn't part of the name. */
const duplicates = {
  "dedup-fuzzy": {
    assets: [
      { name: "keep Dragon" },
      { name: "Dragon (1)" },
      { name: "dragon v2" },
      { name: "Cat (3)" },
      { name: "keep cat_ v1.5 ", files: [file("a"), file("b")] },
      { name: "keep Vase", storageMode: "index", cover: "a.png", files: [file("a"), file("b")] },
      { name: "vase (1)", storageMode: "index" },
      { name: "keep Vase v2" },
      { name: "keep (1)" },
      { name: "keep (2)" },
    ],
    answer: { deleted: 4, message: "Deleted 4 near-duplicate entries", messageKey: "admin.deletedNearDuplicates" },
  },
  dedup: {
    assets: [
      { name: "Dragon" },
      { name: "keep dragon ", cover: "a.png", files: [file("a")] },
      { name: "dragon", files: [file("a"), file("b")] },
      { name: "keep Dragon (1)" },
      { name: "keep Vase", storageMode: "index", cover: "a.png", files: [file("a"), file("b")] },
      { name: "VASE", storageMode: "index" },
      { name: "keep vase" },
    ],
    answer: { deleted: 3, message: "Deleted 3 duplicate entries", messageKey: "admin.deletedDuplicates" },
  },
};
for (const [route, { assets, answer }] of Object.entries(duplicates)) {
  test(`${route} leaves the best asset of each name`, async () => {
    const { db, ask, column } = await startMaintenance();
    for (const { name, ...asset } of assets) addAsset(db, { id: name, name: name.replace("keep ", ""), ...asset });
    addAsset(db, { id: "trashed", name: "Dragon", deleted: true, deletedAt: "2026-01-01" });
    const { body } = await ask(`POST /api/admin/${route}`);
    expect(body).toEqual({ ...answer, messageArgs: [answer.deleted] });
    expect(column("id", "deleted = 0")).toEqual(
      assets.map(({ name }) => name).filter((name) => name.startsWith("keep")),
    );
    expect(column("deletedAt IS NULL", "deleted = 1")).not.toContain(1);
  });
}

test("covers are taken from archives", async () => {
  const { db, DIRS, ask, column } = await startMaintenance();
  const archive = putFile(join(createTestFolder(), "kit.zip"), zip({ "._a.png": "junk", "a.png": "picture" }));
  const files = ["._a.png", "a.png"].map((name) => ({ name, archivePath: `${archive}::${name}` }));
  addAsset(db, { id: "a", folder: "kit", files });
  addAsset(db, { id: "loose", files });
  addAsset(db, { id: "covered", folder: "kit", files, cover: "own.png" });
  expect((await ask("POST /api/admin/gen-covers-batch")).body).toEqual({ generated: 1, skipped: 1, total: 2 });
  expect(column("cover")).toEqual(["cover.png", null, "own.png"]);
  expect(existsSync(join(DIRS.downloads, "kit", "cover.png"))).toBe(true);
});

test("archives that lie elsewhere are replaced by the library's copies", async () => {
  const { db, DIRS, ask, column } = await startMaintenance();
  const copy = putFile(join(DIRS.downloads, "kit", "my_kit.zip"));
  const elsewhere = join(createTestFolder(), "my kit.zip");
  const member = (path: string) => ({ name: "a", archivePath: `${path}::x/a.stl` });
  addAsset(db, { id: "a", folder: "kit", files: [file("b"), member(elsewhere), member(copy)] });
  addAsset(db, { id: "without copy", folder: "other", files: [member(elsewhere)] });
  addAsset(db, { id: "in place", folder: join(DIRS.downloads, "kit"), files: [member(elsewhere)] });
  expect((await ask("POST /api/admin/fix-archive-paths")).body).toMatchObject({ fixed: 1, skipped: 2, total: 3 });
  expect(JSON.parse(String(column("files")[0]))).toEqual([file("b"), member(copy), member(copy)]);
});

test("after the data folder was moved, what lies in archives is found in the asset's own copy", async () => {
  const { db, DIRS, DATA_DIR } = await startMaintenance();
  const former = createTestFolder();
  const place = (root: string, path: string) => putFile(join(root, "downloads", path), zip({ "a.stl": "a" }));
  const member = (archive: string) => ({ name: "a", archivePath: `${archive}::a.stl`, downloaded: true });
  const add = (id: string, others: object, ...archives: string[]) =>
    addAsset(db, { id, folder: "kit", files: [file("files (1).zip"), ...archives.map(member)], ...others });
  const copy = place(DATA_DIR, "kit/files (1).zip");
  const original = place(former, "kit/files (1).zip"); // the old folder is kept until the new one has proved itself
  const windows = "C:\\Users\\Ann\\Plivora\\downloads\\kit\\files (1).zip";
  add("copied", {}, original, original);
  add("gone", {}, join(DATA_DIR, "former", "files (1).zip"), copy);
  add("from another system", { deleted: true }, windows);
  add("in place", { folder: former, files: [member(original)] });
  const renamed = { ...file("renamed.zip"), originalArchive: true };
  place(DATA_DIR, "kit/renamed.zip");
  add("renamed", { files: [file("files (1).zip"), renamed, member(original)] });
  await followMovedArchives({ db, DIRS, DATA_DIR });
  const archives = db.prepare("SELECT files FROM models").pluck().all().map(String);
  const membersOf = (files: string) => JSON.parse(files).filter((entry: object) => "archivePath" in entry);
  expect(archives.map(membersOf)).toEqual([
    [member(copy), member(copy)],
    [member(copy), member(copy)],
    [member(copy)],
    [member(original)],
    [member(join(DIRS.downloads, "kit", "renamed.zip"))],
  ]);
});

const types = [
  { names: ["a.mp4"], from: "3d_model", to: "video" },
  { names: ["a.ttf"], from: "3d_model", to: "other" },
  { names: ["a.pdf", "a.STL"], from: "3d_model", to: "3d_model" },
  { names: ["a.zip", "a.png"], from: "", to: "image" },
  { names: [], from: "3d_model", to: "3d_model" },
  { names: ["a.mp4"], from: "image", to: "image" },
];
test("an asset that only counts as a 3D model gets the type of its files", async () => {
  const { db, ask, column } = await startMaintenance();
  for (const [index, { names, from }] of types.entries()) {
    addAsset(db, { id: String(index), files: names.map(file) });
    db.prepare("UPDATE models SET assetType = ? WHERE id = ?").run(from, String(index));
  }
  const { body } = await ask("POST /api/admin/fix-asset-types");
  expect(body).toMatchObject({ fixed: 3, skipped: 2, total: 5, message: "Corrected 3 assetType record(s)" });
  expect(column("assetType")).toEqual(types.map(({ to }) => to));
});

test("lost analyses are queued again, and downloads that never ended go to the trash", async () => {
  const { db, DIRS, ask, column, events } = await startMaintenance();
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  const path = putFile(join(DIRS.downloads, "kit", "a.stl"));
  addAsset(db, { id: "lost", folder: "kit", files: [file("a.stl")] });
  addAsset(db, { id: "queued", files: [file("b.stl")] });
  db.exec("INSERT INTO job_queue (type, modelId, status) VALUES ('analyze_asset', 'queued', 'running')");
  addAsset(db, { id: "empty" });
  addAsset(db, { id: "stale", source: "makerworld", addedAt: minutesAgo(31), analysis_status: "done" });
  addAsset(db, { id: "young", source: "makerworld", addedAt: minutesAgo(29), analysis_status: "done" });

  const found = { total: 3, pendingNoJob: 2, noLocalFile: 1, staleMakerworldImports: 1 };
  const { body } = await ask("POST /api/assets/reconcile", {});
  expect(body).toEqual({ dryRun: true, ...found, wouldEnqueue: 1, wouldRemoveStaleMw: 1 });
  expect(column("id", "deleted = 1")).toEqual([]);

  const done = await ask("POST /api/assets/reconcile", { dryRun: false });
  expect(done.body).toEqual({ dryRun: false, ...found, enqueued: 1, removedStaleMw: 1 });
  const payload = db.prepare("SELECT payload FROM job_queue WHERE modelId = 'lost'").pluck().get();
  expect(JSON.parse(String(payload))).toMatchObject({ modelId: "lost", filePath: path, assetType: "3d_model" });
  expect(column("id", "deleted = 1")).toEqual(["stale"]);
  expect(events).toEqual([["model.deleted", { id: "stale", name: "stale" }]]);
  expect(db.prepare("SELECT action, after FROM audit_log").all()).toEqual([
    { action: "DELETE", after: '{"reason":"stale-makerworld-ghost"}' },
  ]);
});

test("the index is rebuilt and completed", async () => {
  const { db, ask, events, writeMetadata } = await startMaintenance();
  addAsset(db, { id: "a", tags: ["red"] });
  addAsset(db, { id: "b", tags: ["blue"] }, { isMirrored: false });
  expect((await ask("POST /api/admin/reconcile")).body).toEqual({ ok: true, changes: 1 });
  expect(events).toEqual([["system.reconcile", { changes: 1 }]]);

  writeMetadata({ id: "a" });
  db.exec("DELETE FROM models WHERE id = 'a'");
  expect((await ask("POST /api/rebuild-index")).body).toEqual({ rebuilt: 1, preserved: 0, errors: 0, total: 1 });
  expect(db.prepare("SELECT msg FROM app_log").pluck().all()).toEqual([
    "Reconcile completed",
    "Rebuild index: 1 models recovered; 0 existing models retained",
  ]);
});

test("assets that lack a downloaded file are reported", async () => {
  const { db, DIRS, ask } = await startMaintenance();
  putFile(join(DIRS.downloads, "kit", "a.stl"));
  addAsset(db, {
    id: "whole",
    hasDownloads: true,
    folder: "kit",
    files: [file("a.stl"), { name: "b", localName: "b" }],
  });
  expect((await ask("GET /api/deadlinks")).body).toEqual({ dead: [], count: 0 });
  addAsset(db, { id: "dead", code: "Q1", hasDownloads: true, folder: "kit", files: [file("a.stl"), file("b.stl")] });
  const dead = [{ id: "dead", name: "dead", code: "Q1", folder: "kit" }];
  expect((await ask("GET /api/deadlinks")).body).toEqual({ dead, count: 1 });
});
