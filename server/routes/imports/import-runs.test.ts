import { expect, test } from "vitest";
import { Failure } from "../../../common/failure.ts";
import { createTestFolder } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { readActor } from "../../access/request-boundary.ts";
import { createLogs } from "../../core/logs.ts";
import { createImportRetryRegistry } from "../../imports/import-retry-registry.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { registerImportRunRoutes } from "./import-runs.ts";

const PLAN = { entrypoint: "folder-scan", items: [{ key: "a" }, { key: "b" }, { key: "c" }, { key: "d" }] };

async function startImports() {
  const db = openTestLibrary();
  const folder = createTestFolder();
  const importRunStore = createImportRunStore(db);
  const importRetryRegistry = createImportRetryRegistry();
  const events: unknown[] = [];
  const sidecars: string[] = [];
  const logs = createLogs(db);
  const address = await serveRoutes((app) => {
    app.use(readActor);
    registerImportRunRoutes(app, {
      db,
      DIRS: { downloads: folder, covers: folder, images: folder, metadata: folder },
      importRunStore,
      importRetryRegistry,
      localOnly: (_req, _res, next) => next(),
      emitEvent: (type, _actor, _id, payload) => events.push([type, payload]),
      writeMetadata: ({ id }) => sidecars.push(id),
      ...logs,
    });
  });
  return { db, importRunStore, importRetryRegistry, events, sidecars, ...logs, begin, ask, post };

  function begin(planId: string, plan: object = {}) {
    importRunStore.create({ ...PLAN, planId, ...plan });
    importRunStore.start(planId);
  }

  async function ask(path: string, options: RequestInit = {}) {
    const response = await fetch(`${address}/api/import-runs${path}`, options);
    return { status: response.status, headers: response.headers, body: await response.json() };
  }

  function post(path: string, body: object = {}) {
    return ask(path, { method: "POST", body: JSON.stringify(body), headers: { "Content-Type": "application/json" } });
  }
}

test("a plug-in sees its own imports, and others like missing ones", async () => {
  const { begin, ask } = await startImports();
  begin("mine", { actor: { type: "plugin", id: "tidier" } });
  begin("users");
  const headers = { "X-Actor-Type": "plugin", "X-Actor-Id": "tidier" };
  expect((await ask("", { headers })).body).toMatchObject({ runs: [{ runId: "mine" }] });
  expect((await ask("/mine", { headers })).body).toMatchObject({ runId: "mine", items: [{}, {}, {}, {}] });
  expect(await ask("/users", { headers })).toMatchObject({ status: 404, body: { error: "Import run not found." } });
  expect((await ask("?limit=1")).body).toMatchObject({ runs: [{ runId: "users" }] });
});

test("a damaged run is a fault of the library's, not of the request", async () => {
  const { db, begin, ask } = await startImports();
  begin("run");
  db.exec("UPDATE import_runs SET plan_json = json_set(plan_json, '$.grouping', 'odd')");
  expect(await ask("/run")).toMatchObject({ status: 500 });
});

test("a folder import is paused, resumed and cancelled; an upload can't pause", async () => {
  const { begin, post, events } = await startImports();
  begin("folder");
  begin("upload", { entrypoint: "file-upload" });
  const paused = { status: "paused" };
  expect(await post("/upload/pause")).toMatchObject({ status: 409, body: { code: "IMPORT_PAUSE_UNSUPPORTED" } });
  expect(await post("/folder/resume")).toMatchObject({ status: 409, body: { code: "IMPORT_RUN_NOT_PAUSED" } });
  expect(await post("/folder/pause")).toMatchObject({ status: 200, body: paused });
  expect(await post("/folder/pause")).toMatchObject({
    status: 409,
    body: { code: "IMPORT_RUN_NOT_RUNNING", run: paused },
  });
  expect(await post("/folder/resume")).toMatchObject({ status: 200, body: { status: "running" } });
  for (let times = 0; times < 2; times++) {
    expect(await post("/folder/cancel")).toMatchObject({ status: 202, body: { cancelRequested: true } });
  }
  expect(events.map((event) => (event as string[])[0])).toEqual([
    "import.paused",
    "import.resumed",
    "import.cancel_requested",
    "import.cancel_requested",
  ]);
});

test("undoing an import trashes what it made, but nothing that was worked on since", async () => {
  const { db, importRunStore, auditLog, begin, post, events, sidecars } = await startImports();
  begin("run");
  for (const id of ["untouched", "edited", "linked", "old"]) {
    db.prepare("INSERT INTO models (id, name) VALUES (?, ?)").run(id, `Asset ${id}`);
    auditLog(null, "CREATE", "models", id);
  }
  const outcomes = [
    { itemId: "a", status: "imported", assetId: "untouched" },
    { itemId: "b", status: "imported", assetId: "edited" },
    { itemId: "c", status: "imported", assetId: "linked" },
    { itemId: "d", status: "reused", assetId: "old" },
  ];
  importRunStore.recordItems("run", outcomes);
  expect((await post("/run/undo", { confirm: "true" })).body).toMatchObject({
    code: "IMPORT_UNDO_CONFIRMATION_REQUIRED",
  });
  expect((await post("/run/undo", { confirm: true })).body).toMatchObject({ code: "IMPORT_RUN_ACTIVE" });

  importRunStore.fail("run", "stopped");
  auditLog(null, "UPDATE", "models", "edited");
  db.exec("INSERT INTO asset_edges (source_asset_id, target_asset_id, relation) VALUES ('old', 'linked', 'uses')");
  const conflicts = [
    { id: "edited", name: "Asset edited", reason: "modified_after_import" },
    { id: "linked", name: "Asset linked", reason: "referenced_after_import" },
  ];
  expect(await post("/run/undo", { confirm: true })).toMatchObject({
    status: 200,
    body: { undone: ["untouched"], alreadyUndone: [], conflicts, requiresManualReview: true, reusedAssetsPreserved: 1 },
  });
  expect((await post("/run/undo", { confirm: true })).body).toMatchObject({ undone: [], alreadyUndone: ["untouched"] });
  expect(db.prepare("SELECT id FROM models WHERE deleted = 1").pluck().all()).toEqual(["untouched"]);
  expect(events).toEqual([["model.deleted", { id: "untouched", importRunId: "run", softDelete: true }]]);
  expect(sidecars).toEqual(["untouched"]);
});

test("a retry asks for the sources and hands them to the road that can run it again", async () => {
  const { importRunStore, importRetryRegistry, begin, post } = await startImports();
  begin("folder");
  begin("upload", { entrypoint: "file-upload" });
  expect((await post("/upload/retry")).body).toMatchObject({ code: "IMPORT_RUN_NOT_RETRYABLE" });
  for (const id of ["folder", "upload"]) {
    importRunStore.recordItems(id, [{ itemId: "a", status: "imported" }]);
    importRunStore.fail(id, "stopped");
  }
  importRetryRegistry.register("file-upload", (req, res) => {
    if (req.body.files === "bad") throw new Failure(400, "No such files.");
    if (req.body.files === "broken") throw new Error("/home/ann is broken");
    res.json({ files: req.body.files, parent: req.importRetry?.retryOfRunId });
  });
  expect(await post("/folder/retry", { executionInput: {} })).toMatchObject({
    status: 409,
    body: { code: "IMPORT_RETRY_SOURCE_UNAVAILABLE", acceptsExecutionInput: false },
  });
  expect(await post("/upload/retry", { executionInput: [] })).toMatchObject({
    status: 422,
    body: { code: "IMPORT_RETRY_INPUT_REQUIRED", retryableItems: [{ itemId: "b" }, { itemId: "c" }, { itemId: "d" }] },
  });
  const retried = await post("/upload/retry", { executionInput: { files: "fresh" } });
  expect(retried.body).toEqual({ files: "fresh", parent: "upload" });
  expect(retried.headers.get("X-Plivora-Retry-Of")).toBe("upload");
  expect(await post("/upload/retry", { executionInput: { files: "bad" } })).toMatchObject({
    status: 400,
    body: { error: "No such files.", code: "IMPORT_RETRY_FAILED" },
  });
  expect(await post("/upload/retry", { executionInput: { files: "broken" } })).toMatchObject({
    status: 500,
    body: { error: "Import retry could not be started." },
  });
});

test("diagnostics come as an answer or as a file", async () => {
  const { begin, ask } = await startImports();
  begin("run");
  const { headers, body } = await ask("/run/diagnostics?download=1");
  expect(headers.get("Content-Disposition")).toBe('attachment; filename="plivora-import-run.json"');
  expect(body).toMatchObject({ runId: "run", counts: { pending: 4 } });
});
