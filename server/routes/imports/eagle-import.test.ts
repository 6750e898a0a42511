import { mkdirSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { createImportRetryRegistry } from "../../imports/import-retry-registry.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerEagleImportRoutes } from "./eagle-import.ts";
import { registerImportRunRoutes } from "./import-runs.ts";

const IMPORT = "POST /api/eagle-import";
const PREFLIGHT = "POST /api/eagle-import/preflight";

async function startEagleImports() {
  const library = openAssetLibrary();
  const importRunStore = createImportRunStore(library.db);
  const csrfGuard = library.localOnly;
  const context = { ...library, csrfGuard, importRunStore, importRetryRegistry: createImportRetryRegistry() };
  const ask = await serveToCaller((app) => {
    registerImportRunRoutes(app, context);
    registerEagleImportRoutes(app, context);
  });
  const listStored = () => readdirSync(library.DIRS.downloads).filter((name) => name !== ".unfinished");
  return { ...context, ask, listStored };
}

/** Lays an item down as Eagle does, with the small picture that it keeps beside the file. */
function putItem(libraryPath: string, id: string, metadata: object, content = id): string {
  const known = { id, name: `Item ${id}`, ext: "png", ...metadata };
  const folder = join(libraryPath, "images", `${id}.info`);
  putFile(join(folder, "metadata.json"), JSON.stringify(known));
  putFile(join(folder, `${known.name}_thumbnail.png`), "small");
  return putFile(join(folder, `${known.name}.${known.ext}`), content);
}

function createEagleLibrary(name = "My Refs.library"): string {
  const path = join(createTestFolder(), name);
  mkdirSync(join(path, "images"), { recursive: true });
  return path;
}

const decisionsOf = (body: { preflight: { items: { decision: string }[] } }) =>
  body.preflight.items.map(({ decision }) => decision);

test("a library moves in with names, tags, notes and covers, without its damaged items", async () => {
  const { db, DIRS, ask, listStored, importRunStore, events } = await startEagleImports();
  const libraryPath = createEagleLibrary();
  const notes = "First line\nsecond line, token: abc123, Authorization: Bearer xyz; end";
  const url = "https://user:pass@Art.example:443/designs/cat.html?session=1#top";
  putItem(libraryPath, "A", {
    name: "Cookie cutter",
    tags: ["Red", "red ", "Cookie", "a token=1"],
    annotation: notes,
    url,
  });
  putItem(libraryPath, "B", { name: "龙".repeat(80), ext: "stl", url: "https://art.example/access_token/x9" }); // with its id before it, no disk takes that
  const images = join(libraryPath, "images");
  putFile(join(images, "C.info", "metadata.json"), "{ half");
  putFile(join(images, "D.info", "metadata.json"), JSON.stringify({ id: "D", name: "Gone", ext: "png" }));
  putFile(join(images, "D.info", "Gone_thumbnail.png"));
  putFile(join(images, "E.info", "metadata.json"), JSON.stringify({ id: "E", name: "Secret", ext: "txt" }));
  symlinkSync(putFile(join(createTestFolder(), "secret.txt")), join(images, "E.info", "Secret.txt"));

  const preflight = await ask(PREFLIGHT, { libraryPath });
  expect(preflight.body).toMatchObject({
    library: "My Refs",
    targetCollection: { name: "My Refs", willCreate: true },
    preflight: { entrypoint: "eagle-library", totals: { items: 5, create: 2, failed: 3, files: 2 } },
  });
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(0);

  const { status, headers, body } = await ask(IMPORT, { libraryPath });
  expect(status).toBe(200);
  expect(headers.get("X-Plivora-Import-Receipt")).toBe("plivora.import-receipt.v1");
  expect(body).toMatchObject({ success: true, imported: 2, failed: 3, total: 5, collection: { created: true } });
  expect(body.files.map(({ reason }: { reason: string }) => reason)).toEqual([
    ...[null, null],
    ...["eagle_metadata_invalid", "eagle_media_missing", "eagle_media_missing"],
  ]);
  expect(JSON.stringify(body)).not.toContain(basename(images));

  const [cutter, dragon] = db.prepare<[], Record<string, string>>("SELECT * FROM models ORDER BY rowid").all();
  expect(cutter).toMatchObject({
    name: "Cookie cutter",
    source: "eagle",
    sourceUrl: "https://art.example/designs/cat.html",
    tags: '["red","cookie"]',
    notes: "First line\nsecond line, [redacted], [redacted]; end",
    collectionId: body.collection.id,
    storageMode: "managed",
  });
  expect(readFileSync(join(DIRS.covers, cutter!.cover!), "utf8")).toBe("A");
  expect(dragon).toMatchObject({ name: "龙".repeat(80), sourceUrl: null, cover: null, assetType: "3d_model" });
  const stored = db.prepare<[], string>("SELECT localName FROM model_files ORDER BY rowid").pluck().all();
  expect(listStored().sort()).toEqual(stored.toSorted());
  expect(stored[1]).toMatch(/龙\.stl$/);
  expect(events.map(([type]) => type)).toEqual(["collection.created", "model.created", "model.created"]);
  expect(importRunStore.get(body.planId)).toMatchObject({ status: "completed", processed: 5 });
});

test("a library that comes again is recognised, also what was saved from one page", async () => {
  const { db, ask } = await startEagleImports();
  const libraryPath = createEagleLibrary();
  const url = "https://art.example/cats";
  for (const id of ["A", "B", "C"]) putItem(libraryPath, id, { url });
  putItem(libraryPath, "D", {}, "A"); // the bytes of the first
  expect(decisionsOf((await ask(PREFLIGHT, { libraryPath })).body)).toEqual(["create", "create", "create", "reused"]);
  expect((await ask(IMPORT, { libraryPath })).body).toMatchObject({ imported: 3, reused: 1 });

  putItem(libraryPath, "B", { url }, "changed");
  putItem(libraryPath, "E", { name: "item a" }); // another picture with a title that this library has
  db.exec("INSERT INTO models (id, name) VALUES ('older', 'Item F')");
  db.exec("INSERT INTO models (id, name, storageMode) VALUES ('in place', 'item a', 'index')"); // it keeps no copy out
  putItem(libraryPath, "F", {});
  const expected = ["reused", "review", "reused", "reused", "create", "review"];
  expect(decisionsOf((await ask(PREFLIGHT, { libraryPath })).body)).toEqual(expected);
  const { body } = await ask(IMPORT, { libraryPath });
  expect(body).toMatchObject({ imported: 1, reused: 3, review: 2, collection: { name: "My Refs", created: false } });
  const reasons = body.files.map(({ reason }: { reason: string }) => reason);
  expect(reasons).toEqual([null, "same_source_changed", null, null, null, "same_name_different_content"]);
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(6);
  expect(db.prepare("SELECT count(*) FROM collections").pluck().get()).toBe(1);
});

test("a name that was made up keeps no item of another library out", async () => {
  const { db, ask } = await startEagleImports();
  for (const name of ["Cookie_Gingerbreadman", "Token_Adventurers2024"]) {
    const libraryPath = createEagleLibrary();
    putItem(libraryPath, name, { name }); // looks like a key
    expect(decisionsOf((await ask(PREFLIGHT, { libraryPath })).body)).toEqual(["create"]);
    expect((await ask(IMPORT, { libraryPath })).body).toMatchObject({ imported: 1, review: 0 });
  }
  expect(db.prepare("SELECT name FROM models").pluck().all()).toEqual(["Eagle item 1", "Eagle item 1"]);
});

test("what is no readable Eagle library is refused, and so is an unknown collection", async () => {
  const { db, ask } = await startEagleImports();
  const [empty, whole] = [createEagleLibrary(), createEagleLibrary()];
  putItem(whole, "A", {});
  const bare = createEagleLibrary("Bare");
  const withoutImages = join(createTestFolder(), "Photos.library");
  mkdirSync(withoutImages);
  const refusals = [
    { libraryPath: "/gone", status: 400, code: "IMPORT_DIRECTORY_NOT_FOUND" },
    { libraryPath: bare, status: 400, code: "EAGLE_LIBRARY_NOT_DETECTED" },
    { libraryPath: withoutImages, status: 400, code: "EAGLE_LIBRARY_IMAGES_MISSING" },
    { libraryPath: empty, status: 422, code: "EAGLE_LIBRARY_EMPTY" },
    { libraryPath: whole, collectionId: "unknown", status: 400, code: "COLLECTION_NOT_FOUND" },
  ];
  for (const { status, code, ...request } of refusals) {
    for (const route of [PREFLIGHT, IMPORT]) {
      expect(await ask(route, request), code).toMatchObject({ status, body: { code } });
    }
  }
  expect(await ask(IMPORT, { libraryPath: whole, retryOfRunId: "unknown" })).toMatchObject({
    status: 500,
    body: { code: "EAGLE_IMPORT_FAILED" },
  });
  expect(db.prepare("SELECT count(*) FROM import_runs").pluck().get()).toBe(0);
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(0);
});

test("a cancelled import keeps what has arrived, and nobody imports a library twice at once", async () => {
  const { db, ask, importRunStore, listStored, events } = await startEagleImports();
  const libraryPath = createEagleLibrary();
  for (let item = 100; item < 300; item++) putItem(libraryPath, `I${item}`, { ext: "txt" });
  const countAssets = () => db.prepare("SELECT count(*) FROM models").pluck().get();
  events.push = (event) => {
    if (event[0] === "model.created") importRunStore.requestCancel(importRunStore.list()[0]!.runId);
    return 0;
  };
  expect(await ask(IMPORT, { libraryPath })).toMatchObject({ status: 500, body: { code: "EAGLE_IMPORT_FAILED" } });
  expect(importRunStore.list()).toMatchObject([{ status: "cancelled", processed: 1 }]);
  expect([countAssets(), listStored().length]).toEqual([1, 1]);

  events.push = () => 0;
  const answers = await Promise.all([ask(IMPORT, { libraryPath }), ask(IMPORT, { libraryPath })]);
  const [done, refused] = answers.sort((one, other) => one.status - other.status);
  expect(done!.body).toMatchObject({ imported: 199, reused: 1 });
  expect(refused).toMatchObject({ status: 409, body: { code: "EAGLE_IMPORT_IN_PROGRESS" } });
  expect(countAssets()).toBe(200);
});

test("an item that can't be stored leaves nothing, and the next one still makes the collection", async () => {
  const { db, DIRS, ask, listStored } = await startEagleImports();
  const libraryPath = createEagleLibrary();
  for (const id of ["A", "B"]) putItem(libraryPath, id, {});
  db.exec(`
    CREATE TRIGGER refuse BEFORE INSERT ON model_files WHEN NEW.name = 'Item A.png'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END
  `);
  const { body } = await ask(IMPORT, { libraryPath });
  expect(body).toMatchObject({ imported: 1, failed: 1, collection: { created: true } });
  expect(body.files[0]).toMatchObject({ status: "failed", reason: "eagle_copy_failed" });
  expect([listStored(), readdirSync(DIRS.covers)]).toMatchObject([{ length: 1 }, { length: 1 }]);
  expect(db.prepare("SELECT name FROM collections").pluck().all()).toEqual(["My Refs"]);
});
