import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { createTestFolder, putOldFile } from "../../../testing/folders.ts";
import { createFolderImportJobs } from "../../imports/folder/folder-import-jobs.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerImportJobRoutes } from "./import-jobs.ts";
import { registerMixedImportRoutes } from "./mixed-import.ts";
import { registerScanAndImportRoute } from "./scan-and-import.ts";

const FOLDER = "mixed-local:folder:1";

async function startMixedImports(onAsset = () => {}) {
  const library = openAssetLibrary();
  const importRunStore = createImportRunStore(library.db);
  const folderImportJobs = createFolderImportJobs();
  const emitEvent: typeof library.emitEvent = (type, ...rest) => {
    library.emitEvent(type, ...rest);
    if (type === "model.created") onAsset();
  };
  const context = { ...library, importRunStore, folderImportJobs, emitEvent };
  const ask = await serveToCaller((app) => {
    registerMixedImportRoutes(app, context);
    registerImportJobRoutes(app, context);
    registerScanAndImportRoute(app, context);
  });
  const folder = createTestFolder();
  for (const name of ["a.stl", "b.stl", "c.unknown"]) putOldFile(join(folder, name), name);
  return { ...context, ask, folder, start, importFolder, listStatuses };

  async function start(more: object = {}) {
    const files = [{ name: "../pack.ProductPack", size: 1 }, { name: " " }];
    return (await ask("POST /api/mixed-import/start", { files, folderPaths: [folder], ...more })).body;
  }

  async function importFolder(compositeRunId: string, folderPath = folder, compositeSourceRef = FOLDER) {
    const body = { folderPath, confirmed: true, compositeRunId, compositeSourceRef };
    const { jobId } = (await ask("POST /api/scan-and-import", body)).body;
    await vi.waitFor(() => expect(folderImportJobs.get(jobId)?.status).not.toBe("running"), { timeout: 300_000 });
  }

  function listStatuses(runId: string) {
    return importRunStore.get(runId)!.items.map(({ status }) => status);
  }
}

test("files and folders are imported as one run, which ends when every source has reported", async () => {
  const { ask, start, importFolder, importRunStore, events, listStatuses } = await startMixedImports();
  const { runId, ...plan } = await start();
  expect(plan).toMatchObject({
    total: 5,
    sources: [
      { kind: "productpack", index: 0, sourceRef: "mixed-local:productpack:1" },
      { kind: "file", index: 1, sourceRef: "mixed-local:file:2" },
      { kind: "folder", index: 0, sourceRef: FOLDER, items: 3 },
    ],
  });
  expect(importRunStore.get(runId)!.items.map(({ itemId, name }) => [itemId, name])).toEqual([
    ["mixed-local:productpack:1:1", ".._pack.ProductPack"],
    ["mixed-local:file:2:1", "File 2"],
    [`${FOLDER}:1`, "a"],
    [`${FOLDER}:2`, "b"],
    [`${FOLDER}:3`, "c.unknown"],
  ]);

  await importFolder(runId);
  expect(listStatuses(runId)).toEqual(["pending", "pending", "imported", "imported", "ignored"]);
  expect(importRunStore.list()).toHaveLength(1);
  const finish = () => ask(`POST /api/mixed-import/${runId}/finish`);
  const fail = (sourceRef: string) =>
    ask(`POST /api/mixed-import/${runId}/source-failed`, { sourceRef, error: "Can't read D:\\models\\a.stl now" });
  expect((await fail("mixed-local:productpack:1")).body.run.items[0]).toMatchObject({
    status: "failed",
    error: "Can't read [redacted] now",
  });
  expect(await fail(FOLDER)).toMatchObject({ status: 409 });
  importRunStore.pause(runId);
  expect(await finish()).toMatchObject({
    status: 409,
    body: { code: "MIXED_IMPORT_PENDING", pending: [{ itemId: "mixed-local:file:2:1", name: "File 2" }] },
  });
  expect(importRunStore.isPaused(runId)).toBe(true);
  await fail("mixed-local:file:2");
  expect(await finish()).toMatchObject({ status: 200, body: { status: "completed", receipt: { failed: 2 } } });
  expect(events.at(-1)).toMatchObject(["import.complete", { runId, total: 5, remaining: 0 }]);
  expect((await finish()).body.status).toBe("completed");
  expect(events.filter(([type]) => type === "import.complete")).toHaveLength(2); // the folder's own is the other
});

test("two folders of a mixed run may each have a project of one name", async () => {
  const { folder, start, importFolder, listStatuses } = await startMixedImports();
  const other = createTestFolder();
  putOldFile(join(folder, "Witch/body.stl"), "one witch");
  putOldFile(join(other, "Witch/body.stl"), "another witch");
  const { runId } = await start({ folderPaths: [folder, other] });
  await importFolder(runId);
  await importFolder(runId, other, "mixed-local:folder:2");
  expect(listStatuses(runId).slice(2)).toEqual(["imported", "imported", "imported", "ignored", "imported"]);
});

test("when a mixed run is cancelled, each outcome stands at its own unit", async () => {
  const { ask, start, importFolder, importRunStore, listStatuses } = await startMixedImports(() => {
    importRunStore.requestCancel(runId);
  });
  const { runId } = await start();
  await importFolder(runId);
  expect(listStatuses(runId)).toEqual(["pending", "pending", "imported", "pending", "ignored"]);
  const { body } = await ask(`POST /api/mixed-import/${runId}/finish`);
  expect(body).toMatchObject({ status: "cancelled", receipt: { cancelReason: "user_requested", remaining: 3 } });
});

test("a folder that is being imported, or has changed, is refused as a part of a mixed run", async () => {
  const { db, ask, folder, start, folderImportJobs } = await startMixedImports();
  const { runId } = await start();
  const body = { folderPath: folder, confirmed: true, compositeRunId: runId, compositeSourceRef: FOLDER };
  const importFolder = () => ask("POST /api/scan-and-import", body);
  putOldFile(join(folder, "late.stl"));
  expect(await importFolder()).toMatchObject({ status: 409, body: { code: "MIXED_SOURCE_CHANGED" } });
  expect(db.prepare("SELECT count(*) FROM collections").pluck().get()).toBe(0);
  const { claim } = await folderImportJobs.claim(folder);
  claim!.begin("other", {} as never, () => {});
  expect(await importFolder()).toMatchObject({
    status: 409,
    body: { error: "This folder is already being imported." },
  });
});

const refused = [
  { what: "no folder", request: { folderPaths: [" "] }, error: "at least one file and one folder" },
  { what: "too many files", request: { files: Array(101).fill({}) }, error: "at most 100 files and 50 folders" },
  { what: "an unknown collection", request: { collectionId: "gone" }, error: "Target collection not found." },
  { what: "a system folder", request: { folderPaths: ["/etc"] }, error: "Access to system directories" },
];
for (const { what, request, error } of refused) {
  test(`a mixed import of ${what} is refused, and nothing begins`, async () => {
    const { start, importRunStore } = await startMixedImports();
    expect((await start(request)).error).toContain(error);
    expect(importRunStore.list()).toEqual([]);
  });
}
