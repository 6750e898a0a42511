import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { createTestFolder, putFile } from "../../../testing/folders.ts";
import { fingerprintLocalBuffer } from "../../files/local-file-identity.ts";
import { createImportRetryRegistry } from "../../imports/import-retry-registry.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerAssetImportRoutes } from "./asset-import.ts";
import { registerImportRunRoutes } from "./import-runs.ts";

const IMPORT = "POST /api/assets/import";
const PREFLIGHT = "POST /api/assets/import-preflight";

async function startUploads(headers = {}) {
  const library = openAssetLibrary();
  const importRunStore = createImportRunStore(library.db);
  const plugins = { find: () => null, isReleaseAllowed: () => false };
  const context = { ...library, importRunStore, importRetryRegistry: createImportRetryRegistry(), plugins };
  const ask = await serveToCaller((app) => {
    registerImportRunRoutes(app, context);
    registerAssetImportRoutes(app, context);
  }, headers);
  const listStored = () => readdirSync(library.DIRS.downloads).filter((name) => name !== ".unfinished");
  return { ...context, ask, listStored };
}

function upload(filename: string, content: string | Buffer = filename, more: object = {}) {
  return { filename, data: Buffer.from(content as string).toString("base64"), ...more };
}

/** Large enough that the samples of a fingerprint leave some bytes out; these differ in one of them. */
function lookalike(difference: number): Buffer {
  return Buffer.alloc(300_000).fill(difference, 100_000, 100_001);
}

/** Makes the database refuse an asset, as it does when the disk is full. */
function refuseAssetsNamed(db: Awaited<ReturnType<typeof startUploads>>["db"], name: string): void {
  db.exec(`
    CREATE TRIGGER refuse BEFORE INSERT ON model_files WHEN NEW.name = '${name}'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END
  `);
}

test("many files of all kinds arrive, and the receipt tells what became of each", async () => {
  const { db, DIRS, ask, listStored, importRunStore, previews } = await startUploads();
  refuseAssetsNamed(db, "broken.stl");
  const { status, headers, body } = await ask(IMPORT, {
    tags: ["new"],
    files: [
      upload("dragon.stl", "dragon", { description: "with wings" }),
      upload("copy.stl", "dragon"),
      upload(".DS_Store"),
      upload("broken.stl"),
      upload(`${"模".repeat(230)}.stl`, "long"),
      upload("C:\\models\\a?b 🐉.tar.gz", "odd"),
      upload("../../etc/passwd", "climbs"),
      upload("first.bin", lookalike(1)),
      upload("second.bin", lookalike(2)),
      upload("empty.txt", " "),
    ],
  });
  expect(status).toBe(200);
  expect(headers.get("X-Plivora-Import-Receipt")).toBe("plivora.import-receipt.v1");
  expect(body).toMatchObject({ imported: 6, duplicate: 1, review: 1, failed: 1, ignored: 1 });
  const { items } = body.receipt;
  expect(items.map((item: { status: string }) => item.status)).toEqual([
    ...["imported", "reused", "failed", "imported", "imported", "imported", "imported", "review", "imported"],
    "ignored",
  ]);
  expect(items[1].existingId).toBe(items[0].assetId);
  expect(items[2].error).toBe("disk full");
  expect(items[7]).toMatchObject({ existingId: items[6].assetId, reason: "primary_fingerprint_conflict" });

  const assets = db.prepare("SELECT name FROM models ORDER BY rowid").pluck().all();
  expect(assets).toEqual(["dragon", "模".repeat(230), "a?b 🐉.tar", "passwd", "first", "empty"]);
  const stored = db.prepare<[], string>("SELECT localName FROM model_files ORDER BY rowid").pluck().all();
  expect(listStored().sort()).toEqual(stored.toSorted());
  expect(stored[1]).toMatch(/模\.stl$/);
  expect(stored[2]).toMatch(/_a_b 🐉\.tar\.gz$/);
  expect(readFileSync(join(DIRS.downloads, stored[0]!), "utf8")).toBe("dragon");
  expect(previews).toHaveLength(6);

  const run = importRunStore.get(body.receipt.runId)!;
  expect(run).toMatchObject({ status: "completed", processed: 10 });
  expect(run.items.map((item) => item.status)).toEqual(items.map((item: { status: string }) => item.status));
});

test("a bundle makes one asset of the files that the library doesn't hold", async () => {
  const { db, ask, getModelById, previews } = await startUploads();
  db.exec("INSERT INTO collections (id, name) VALUES ('shelf', 'Shelf')");
  await ask(IMPORT, { files: [upload("known.stl")] });
  const { body } = await ask(IMPORT, {
    mode: "attach",
    collectionId: "shelf",
    tags: ["set"],
    files: [
      upload("known again.stl", "known.stl"),
      upload("a.png", lookalike(1), { description: "front" }),
      upload("b.stl"),
      upload("b copy.stl", "b.stl"),
      upload("c.png", lookalike(2)),
    ],
  });
  expect(body).toMatchObject({ imported: 1, duplicate: 2, review: 1, receipt: { imported: 1, total: 1 } });
  expect(body.results).toMatchObject([
    { status: "imported", name: "known again", assetType: "3d_model", files: 2 },
    { status: "duplicate", dupeOfName: "known" },
    { status: "duplicate", dupeOfId: null, dupeOfName: "b.stl" },
    { status: "review", existingId: null, existingName: "a.png" },
  ]);
  const asset = getModelById(body.model.id)!;
  expect(asset).toMatchObject({ collectionId: "shelf", tags: ["set"], files: [{ name: "a.png" }, { name: "b.stl" }] });
  expect(db.prepare("SELECT fileHash FROM models WHERE id = ?").pluck().get(asset.id)).toBeNull();
  expect(previews.map(({ filePath }) => filePath.split("_").at(-1))).toEqual(["known.stl", "b.stl"]);
  expect(db.prepare("SELECT description FROM model_files WHERE name = 'a.png'").pluck().get()).toBe("front");
  expect(db.prepare("SELECT modelId FROM model_collections").pluck().all()).toEqual([asset.id]);
});

test("what was uploaded as one asset stays one, however often and in whatever order it comes", async () => {
  const { db, DIRS, ask, listStored } = await startUploads();
  const known = upload("known.stl");
  await ask(IMPORT, { files: [known] });
  const only = [upload("only.stl")];
  const set = [upload("a.stl"), known, upload("b.stl"), upload("b copy.stl", "b.stl")];
  for (const files of [only, set]) {
    const { model } = (await ask(IMPORT, { mode: "attach", files })).body;
    const again = { mode: "attach", files: files.toReversed() };
    const { preflight, fileOutcomes } = (await ask(PREFLIGHT, again)).body;
    expect(preflight.items).toMatchObject([{ decision: "reused" }]);
    expect(fileOutcomes).toContainEqual(expect.objectContaining({ existingId: model.id }));
    const { body } = await ask(IMPORT, again);
    expect(body).toMatchObject({ imported: 0, duplicate: files.length, review: 0 });
  }
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(3);

  const twice = await Promise.all([1, 2].map(() => ask(IMPORT, { mode: "attach", files: [upload("x"), upload("y")] })));
  expect(twice.map(({ body }) => body.imported).sort()).toEqual([0, 1]);
  writeFileSync(join(DIRS.downloads, listStored().find((name) => name.endsWith("_a.stl"))!), "changed");
  expect((await ask(IMPORT, { mode: "attach", files: set })).body).toMatchObject({ imported: 1, duplicate: 2 });
});

test("a bundle with a file that can't be stored leaves nothing behind", async () => {
  const { db, ask, listStored } = await startUploads();
  refuseAssetsNamed(db, "c.stl");
  const files = [upload("a.stl"), upload("b.stl"), upload("c.stl"), upload("Thumbs.db")];
  const { status, body } = await ask(IMPORT, { mode: "attach", files });
  expect(status).toBe(502);
  expect(body).toMatchObject({ imported: 0, failed: 3, ignored: 1, error: "disk full" });
  expect(body.receipt).toMatchObject({ status: "failed", items: [{ error: "disk full" }, { status: "ignored" }] });
  expect(listStored()).toEqual([]);
  expect(db.prepare("SELECT count(*) FROM models").pluck().get()).toBe(0);
});

test("the preflight foretells the import and writes nothing", async () => {
  const { db, DIRS, ask, listStored } = await startUploads();
  for (const name of ["kept.stl", "gone.stl"]) await ask(IMPORT, { files: [upload(name)] });
  const changed = listStored().find((name) => name.endsWith("gone.stl"))!;
  writeFileSync(join(DIRS.downloads, changed), "changed");
  const count = () => [listStored().length, db.prepare("SELECT count(*) FROM import_runs").pluck().get()];
  const before = count();

  const files = [upload("kept.stl"), upload("gone.stl"), upload("new.stl"), upload("new 2.stl", "new.stl")];
  const { body } = await ask(PREFLIGHT, { files: [...files, upload("._x")] });
  expect(body.fileOutcomes).toMatchObject([
    { decision: "reused", reason: "exact_content_match", existingId: expect.any(String) },
    { decision: "review", reason: "primary_fingerprint_conflict", existingId: expect.any(String) },
    { decision: "create", reason: null, bytes: 7 },
    { decision: "reused", reason: "same_batch_exact_content", existingId: null },
  ]);
  expect(body.preflight.totals).toMatchObject({ items: 5, create: 1, reused: 2, review: 1, ignored: 1 });
  const bundle = (await ask(PREFLIGHT, { mode: "attach", files })).body.preflight;
  expect(bundle.items).toMatchObject([{ decision: "review", reason: "mixed_file_outcomes", fileCount: 4 }]);
  expect(count()).toEqual(before);

  const decided = { "local-upload:file:1": "keep_both" };
  const imported = (await ask(IMPORT, { files, duplicateDecisions: decided })).body;
  expect(imported.results.map((result: { status: string }) => result.status)).toEqual([
    ...["imported", "review", "imported", "duplicate"],
  ]);
});

test("what is only indexed in place keeps no upload out", async () => {
  const { db, ask } = await startUploads();
  const folder = dirname(putFile(join(createTestFolder(), "a.stl"), "a"));
  const fileHash = fingerprintLocalBuffer("a");
  addAsset(db, { id: "indexed", folder, storageMode: "index", fileHash, files: [{ name: "a.stl", localName: null }] });
  const files = [upload("a.stl", "a")];
  expect((await ask(PREFLIGHT, { files })).body.fileOutcomes).toMatchObject([{ decision: "create" }]);
  expect((await ask(IMPORT, { files })).body).toMatchObject({ imported: 1 });
  expect((await ask(IMPORT, { files })).body).toMatchObject({ duplicate: 1 });
});

test("two uploads of one file at the same time make one asset", async () => {
  const { ask } = await startUploads();
  const answers = await Promise.all([1, 2, 3].map(() => ask(IMPORT, { files: [upload("a.stl", lookalike(1))] })));
  expect(answers.map(({ body }) => body.imported).sort()).toEqual([0, 0, 1]);
});

const refused: [what: string, body: object, status: number, error: string, hasReceipt: boolean][] = [
  ["no file", {}, 400, "files must contain at least one file.", false],
  [
    "an unknown collection",
    { files: [upload("a.stl")], collectionId: "gone" },
    400,
    "Target collection not found.",
    false,
  ],
  [
    "half of a mixed import",
    { files: [upload("a.stl")], compositeRunId: "x" },
    400,
    "Invalid composite import context.",
    false,
  ],
  [
    "a missing retry parent",
    { files: [upload("a.stl")], retryOfRunId: "x" },
    409,
    "Retry parent import run is unavailable.",
    false,
  ],
  [
    "broken data",
    { files: [upload("a.stl"), { filename: "b", data: "?" }] },
    400,
    "files[1].data must be valid base64.",
    true,
  ],
  ["a program", { files: [upload("a.stl"), upload("setup.EXE")] }, 400, "Executable file types are not allowed.", true],
];
for (const [what, body, status, error, hasReceipt] of refused) {
  test(`an upload with ${what} is refused as a whole`, async () => {
    const { ask, listStored, importRunStore } = await startUploads();
    const answer = await ask(IMPORT, body);
    expect(answer).toMatchObject({ status, body: { error } });
    expect(answer.body.receipt?.status).toBe(hasReceipt ? "failed" : undefined);
    expect(importRunStore.list().map((run) => run.status)).toEqual(hasReceipt ? ["failed"] : []);
    expect(listStored()).toEqual([]);
  });
}

test("an upload that can't be recorded says that the disk is full", async () => {
  const { db, ask } = await startUploads();
  db.pragma(`max_page_count = ${db.pragma("page_count", { simple: true })}`);
  const answer = await ask(IMPORT, { name: "x".repeat(200), files: Array(90).fill(upload("x".repeat(200))) });
  expect(answer).toMatchObject({ status: 500, body: { error: "database or disk is full" } });
});

test("a plug-in that isn't known can't import", async () => {
  const { ask } = await startUploads({ "X-Actor-Type": "plugin", "X-Actor-Id": "tidier" });
  const answer = await ask(IMPORT, { files: [upload("a.stl")] });
  expect(answer).toMatchObject({ status: 403, body: { error: "Unknown plugin: tidier" } });
});

test("what a cancelled upload didn't reach can be imported again", async () => {
  const { db, ask, importRunStore } = await startUploads();
  // The user cancels while the first file is being stored.
  db.exec("CREATE TRIGGER cancel AFTER INSERT ON models BEGIN UPDATE import_runs SET cancel_requested = 1; END");
  const files = [upload("a.stl"), upload("b.stl")];
  const { body } = await ask(IMPORT, { files });
  expect(body.receipt.items).toMatchObject([{ status: "imported" }, { status: "failed", error: "Import cancelled" }]);
  const { runId } = body.receipt;
  expect(importRunStore.get(runId)).toMatchObject({ status: "cancelled" });

  db.exec("DROP TRIGGER cancel");
  const retried = await ask(`POST /api/import-runs/${runId}/retry`, { executionInput: { files } });
  expect(retried.body).toMatchObject({ imported: 1, duplicate: 1 });
  expect(importRunStore.get(retried.body.receipt.runId)).toMatchObject({ status: "completed", retryOfRunId: runId });
});

test("one source of a mixed import reports there, and is cancelled with it", async () => {
  const { ask, importRunStore } = await startUploads();
  importRunStore.create({
    planId: "mixed",
    entrypoint: "mixed-local",
    items: ["file:1", "file:2"].map((key) => ({ key, sourceRef: key })),
  });
  importRunStore.start("mixed");
  const source = (compositeSourceRef: string) => ({ compositeRunId: "mixed", compositeSourceRef });
  await ask(IMPORT, { files: [upload("a.stl")], ...source("file:1") });
  importRunStore.requestCancel("mixed");
  const late = await ask(IMPORT, { files: [upload("b.stl")], ...source("file:2") });
  expect(late).toMatchObject({ status: 409, body: { error: "Import cancelled", receipt: { status: "cancelled" } } });
  expect(importRunStore.list()).toMatchObject([{ runId: "mixed", status: "running" }]);
  expect(importRunStore.get("mixed")!.items.map((item) => item.status)).toEqual(["imported", "failed"]);
});
