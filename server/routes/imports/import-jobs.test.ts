import { expect, test } from "vitest";
import { openTestLibrary } from "../../../testing/library.ts";
import { serveRoutes } from "../../../testing/served-app.ts";
import { createFolderImportPlan } from "../../imports/folder/folder-import-adapter.ts";
import { createFolderImportJobs, folderImportProgress } from "../../imports/folder/folder-import-jobs.ts";
import { addFolderImportTask, endInterruptedFolderImports } from "../../imports/folder/folder-import-tasks.ts";
import { createImportRunStore } from "../../imports/import-run-store.ts";
import { isJobCancelRequested, requestJobCancel } from "../../tasks/job-queue.ts";
import { registerImportJobRoutes } from "./import-jobs.ts";

function beginTask(db: ReturnType<typeof openTestLibrary>, jobId: string) {
  const plan = createFolderImportPlan({ planId: jobId, items: [{ name: "A" }, { name: "B" }] });
  const request = { folderPath: "/in", mode: "full", storageMode: "copy", jobId, plan, unitCount: 2 };
  return { plan, taskId: addFolderImportTask(db, request) };
}

async function startJobs() {
  const db = openTestLibrary();
  const folderImportJobs = createFolderImportJobs();
  const importRunStore = createImportRunStore(db);
  const events: unknown[] = [];
  const address = await serveRoutes((app) =>
    registerImportJobRoutes(app, {
      db,
      folderImportJobs,
      importRunStore,
      localOnly: (_req, _res, next) => next(),
      emitEvent: (type, _actor, _id, payload) => events.push([type, payload]),
    }),
  );
  return { db, folderImportJobs, importRunStore, events, ask };

  async function ask(path: string, method = "GET") {
    const response = await fetch(`${address}/api/jobs/${path}`, { method });
    return { status: response.status, body: await response.json() };
  }
}

test("a job is followed and cancelled once, and its run, its task and everyone else hear of it", async () => {
  const { db, folderImportJobs, importRunStore, events, ask } = await startJobs();
  const { plan, taskId } = beginTask(db, "job");
  importRunStore.create(plan);
  importRunStore.start("job");
  const { claim } = await folderImportJobs.claim("/in");
  let isStopped = false;
  const progress = folderImportProgress(0, 2);
  claim!.begin(
    "job",
    {
      status: "running",
      ...progress,
      taskId,
      contractVersion: "plivora.batch-tasks.v1",
      planId: "job",
      planVersion: "plivora.import-plan.v1",
      importPlan: plan,
      progress,
      collection: { id: null, name: "In" },
      startedAt: 1,
    },
    () => {
      isStopped = true;
    },
  );
  expect(await ask("job")).toMatchObject({
    status: 200,
    body: { status: "running", total: 2, progress, importPlan: { planId: "job" } },
  });
  expect((await ask("job?withoutPlan=1")).body).not.toHaveProperty("importPlan");

  expect(await ask("job/cancel", "POST")).toEqual({ status: 202, body: { ok: true, status: "cancelling", taskId } });
  expect((await ask("job/cancel", "POST")).body).toEqual({ ok: true, status: "cancelling", alreadyRequested: true });
  expect(isStopped).toBe(true);
  expect(importRunStore.isCancelRequested("job")).toBe(true);
  expect(isJobCancelRequested(db, taskId)).toBe(true);
  const payload = { jobId: "job", taskId, taskContract: "plivora.batch-tasks.v1" };
  expect(events).toEqual([["job.cancel_requested", payload]]);

  folderImportJobs.get("job")!.status = "cancelled";
  expect((await ask("job/cancel", "POST")).body).toEqual({
    ok: false,
    reason: "already finished",
    status: "cancelled",
  });
  for (const unknown of [await ask("other"), await ask("other/cancel", "POST")]) {
    expect(unknown).toEqual({ status: 404, body: { error: "Job not found" } });
  }
});

test("jobs that the previous process left are over, and cancelled ones stay cancelled", () => {
  const db = openTestLibrary();
  const [running, cancelled, summed] = ["a", "b", "c"].map((jobId) => beginTask(db, jobId).taskId);
  for (const taskId of [cancelled!, summed!]) requestJobCancel(db, taskId);
  db.prepare("UPDATE job_queue SET result = '{\"imported\":1}' WHERE id = ?").run(summed);
  db.exec("INSERT INTO job_queue (type, status) VALUES ('analyze_asset', 'running')");
  endInterruptedFolderImports(db);
  const rows = db.prepare("SELECT id, status, error, result, progress FROM job_queue").all();
  const progress = '{"done":0,"total":null,"percent":100}';
  expect(rows).toMatchObject([
    { id: running, status: "failed", error: "Asset import was interrupted by an application restart.", progress },
    {
      id: cancelled,
      status: "cancelled",
      error: null,
      result: expect.stringContaining('"cancelReason":"application_restart_after_cancel_request"'),
    },
    { id: summed, status: "cancelled", result: '{"imported":1}', progress },
    { status: "running" },
  ]);
});
