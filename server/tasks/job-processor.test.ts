import { symlinkSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { addJobRow, readJobRow } from "../../testing/jobs.ts";
import { openTestLibrary } from "../../testing/library.ts";
import type { JobRow } from "./batch-task.ts";
import { type JobProcessorOptions, postponeOwnJobs, startJobProcessor } from "./job-processor.ts";
import { OWN_JOB_TYPES } from "./job-runs.ts";
import { selectEligiblePendingJob } from "./next-job.ts";

let db: Database;
/** How the analyses of the assets stand. */
let analyses: Record<string, string>;
let services: JobProcessorOptions;

beforeEach(() => {
  db = openTestLibrary();
  analyses = {};
  services = {
    db,
    managedFolders: [],
    locateFile: ({ filePath }) => filePath,
    analyzeFile: async ({ filePath }) => (filePath.endsWith(".stl") ? { format: "STL" } : { error: "unreadable" }),
    setAnalysisStatus: ({ modelId }, status) => {
      analyses[modelId] = status;
    },
  };
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
});

afterEach(async () => {
  vi.useRealTimers();
  for (let turn = 0; turn < 2; turn++) await nextTurn(); // the process has one loop only, which the next test needs at rest
});

test("the most urgent job comes first, then the oldest; those of plug-ins that aren't allowed wait", () => {
  const blocked = addJob({ priority: 9, actor_type: "plugin", actor_id: "off" });
  const older = addJob({ createdAt: "2030-01-01" });
  addJob({ createdAt: "2020-01-01" });
  const allowed = addJob({ priority: 5, actor_type: "plugin", actor_id: "on" });
  addJob({ priority: 99, type: "image.watermark" });

  const isAllowed = (pluginId: string) => pluginId === "on";
  const order = [1, 2].map(() => {
    const { id } = selectEligiblePendingJob(db, OWN_JOB_TYPES, isAllowed)!;
    db.prepare("UPDATE job_queue SET status = 'done' WHERE id = ?").run(id);
    return id;
  });
  expect(order).toEqual([allowed, older]);
  expect(readJob(blocked).status).toBe("pending");
});

test("all waiting files are analyzed one after another, without a pause", async () => {
  const folder = createTestFolder();
  const filePath = putFile(`${folder}/a.stl`);
  const good = addJob({ payload: { modelId: "good", filePath, assetType: "3d_model" } });
  const bad = addJob({ payload: { modelId: "bad", filePath: putFile(`${folder}/a.3mf`) } });
  const gone = addJob({ payload: { modelId: "gone", filePath: "/gone.stl" } });
  const damaged = addJob({ payload: "{" });

  const events = await runQueue();
  expect(readJob(good)).toMatchObject({ status: "done", error: null, progress: '{"done":1,"total":1,"percent":100}' });
  expect(readJob(good).result).toBe('{"format":"STL"}');
  expect(readJob(bad)).toMatchObject({ status: "error", error: "unreadable", result: '{"error":"unreadable"}' });
  expect(readJob(gone)).toMatchObject({ status: "error", error: "file not found: /gone.stl" });
  expect(readJob(damaged)).toMatchObject({ status: "error", error: "file not found: (no path in payload)" });
  expect(analyses).toEqual({ good: "done", bad: "error", gone: "error" });

  const taskContract = "plivora.batch-tasks.v1";
  expect(events.slice(0, 4)).toEqual([
    ["job.progress", { jobId: good, status: "running", progress: { done: 0, total: null, percent: 0 }, taskContract }],
    ["job.progress", { jobId: good, status: "done", progress: { done: 1, total: 1, percent: 100 }, taskContract }],
    ["job.completed", { jobId: good, error: null, taskContract }],
    ["asset.analyzed", { modelId: "good", assetType: "3d_model", format: "STL" }],
  ]);
  expect(events).toContainEqual(["job.completed", { jobId: gone, error: "file not found", taskContract }]);
});

test("an analysis that waited while the library was moved is made where the file lies now", async () => {
  const filePath = putFile(`${createTestFolder()}/a.stl`);
  const job = addJob({ payload: { modelId: "moved", filePath: "/former/a.stl" } });
  const setAnalysisStatus = vi.fn();
  await runQueue({ locateFile: () => filePath, setAnalysisStatus });
  expect(readJob(job)).toMatchObject({ status: "done", error: null });
  expect(setAnalysisStatus).toHaveBeenLastCalledWith({ modelId: "moved", filePath }, "done");
});

test("plug-ins and agents learn nothing of files outside the library", async () => {
  const [library, home] = [createTestFolder(), createTestFolder()];
  const outside = putFile(`${home}/private.stl`);
  symlinkSync(outside, `${library}/link.stl`);
  const jobs = [putFile(`${library}/a.stl`), outside, `${library}/link.stl`].flatMap((filePath) =>
    ["user", "plugin", "agent"].map((actor_type) => addJob({ actor_type, actor_id: "x", payload: { filePath } })),
  );
  await runQueue({ managedFolders: [library], isPluginReleaseAllowed: () => true });
  expect(jobs.map((id) => readJob(id).status)).toEqual([
    ...["done", "done", "done"],
    ...["done", "error", "error"],
    ...["done", "error", "error"],
  ]);
  expect(readJob(jobs[4]!)).toMatchObject({ error: `file not found: ${outside}`, result: null });
});

test("a job that is cancelled while it runs ends so, and its asset keeps what was found out", async () => {
  const filePath = putFile(`${createTestFolder()}/a.stl`);
  const job = addJob({ payload: { modelId: "a", filePath } });
  const events = await runQueue({
    emitEvent: () =>
      db.exec("UPDATE job_queue SET status = 'cancel_requested', cancelRequested = 1 WHERE doneAt IS NULL"),
  });
  expect(readJob(job).status).toBe("cancelled");
  expect(analyses).toEqual({ a: "done" });
  expect(events.at(-1)?.[0]).toBe("asset.analyzed");
});

const loadCallLLM = async () => async () => "";
const DISTILLATIONS: { what: string; options: Partial<JobProcessorOptions>; end: object; isAnnounced?: boolean }[] = [
  { what: "without a memory", options: {}, end: { status: "error", error: "memorySystem not available" } },
  {
    what: "that writes nothing",
    options: { loadCallLLM, memorySystem: { distillPreferences: async () => 0 } },
    end: { status: "done", error: null, result: '{"written":0}' },
  },
  {
    what: "that writes memories",
    options: { loadCallLLM, memorySystem: { distillPreferences: async () => 2 } },
    end: { status: "done", error: null, result: '{"written":2}' },
    isAnnounced: true,
  },
  {
    what: "whose language model fails",
    options: { loadCallLLM, memorySystem: { distillPreferences: () => Promise.reject(new Error("no answer")) } },
    end: { status: "error", error: "no answer", progress: '{"done":1,"total":1,"percent":100}' },
  },
];
for (const { what, options, end, isAnnounced = false } of DISTILLATIONS) {
  test(`a distillation ${what} ends as "${(end as { status: string }).status}"`, async () => {
    const job = addJob({ type: "distill_memory" });
    const events = await runQueue(options);
    expect(readJob(job)).toMatchObject(end);
    expect(events.some(([type]) => type === "memory.distilled")).toBe(isAnnounced);
  });
}

test("jobs that the end of the program cut off run once more, and no third time", async () => {
  const once = addJob({ status: "running", payload: { modelId: "once" } });
  const twice = addJob({ status: "running", retries: 1, payload: { modelId: "twice" } });
  const unwanted = addJob({ status: "cancel_requested", cancelRequested: 1 });
  const leased = addJob({ status: "running" });
  db.exec(`
    INSERT INTO worker_registry (worker_id, name, registered_at, updated_at, last_heartbeat) VALUES ('w', '', '', '', '');
    INSERT INTO task_leases (task_id, worker_id, lease_token, leased_at, expires_at, heartbeat_at)
    VALUES (${leased}, 'w', '', '', '', '');
  `);

  startJobProcessor(services).stop();
  expect([once, twice, unwanted, leased].map((id) => readJob(id).status)).toEqual([
    "pending",
    "error",
    "cancelled",
    "running",
  ]);
  expect(readJob(once).retries).toBe(1);
  expect(analyses).toEqual({ once: "pending", twice: "error" });
});

test("a normal end of the program doesn't count against the job under way", async () => {
  const filePath = putFile(`${createTestFolder()}/a.stl`);
  const job = addJob({ retries: 1, payload: { modelId: "a", filePath } });
  let finishAnalysis = () => {};
  const analysis = new Promise<null>((done) => {
    finishAnalysis = () => done(null);
  });
  const processor = startJobProcessor({ ...services, analyzeFile: () => analysis });
  vi.advanceTimersByTime(2_000);
  expect(readJob(job).status).toBe("running");
  const unwanted = addJob({ status: "cancel_requested", cancelRequested: 1 });

  processor.stop();
  startJobProcessor(services).stop();
  expect(readJob(job)).toMatchObject({ status: "pending", startedAt: null, retries: 1 });
  expect(analyses).toEqual({ a: "pending" });
  expect(readJob(unwanted).status).toBe("cancelled");

  finishAnalysis();
  await vi.waitFor(() => expect(readJob(job).status).toBe("done"));
});

test("jobs wait while they are postponed, and then they are done", async () => {
  const now = vi.spyOn(performance, "now").mockReturnValue(1_000);
  onTestFinished(() => now.mockRestore());
  const job = addJob({});
  const processor = startJobProcessor(services);
  postponeOwnJobs(db);
  vi.advanceTimersByTime(2_000);
  expect(readJob(job).status).toBe("pending");
  now.mockReturnValue(3_000);
  vi.advanceTimersByTime(2_000);
  expect(readJob(job).status).toBe("error");
  for (let turn = 0; turn < 2; turn++) await nextTurn(); // it looks for another job before it rests
  processor.stop();
});

test("a second start in the same process changes nothing, and its stop neither", async () => {
  const first = startJobProcessor(services);
  startJobProcessor(services).stop();
  const job = addJob({});
  vi.advanceTimersByTime(2_000);
  expect(readJob(job).status).toBe("error");
  first.stop();
  expect(vi.getTimerCount()).toBe(0);
});

/** Lets the processor work until nothing waits any more; answers the events, without those of other actors. */
async function runQueue({ emitEvent, ...options }: Partial<JobProcessorOptions> = {}): Promise<[string, unknown][]> {
  const events: [string, unknown][] = [];
  const processor = startJobProcessor({
    ...services,
    ...options,
    emitEvent: (type, actorType, actorId, payload) => {
      expect([actorType, actorId]).toEqual(["system", "job-processor"]);
      events.push([type, payload]);
      emitEvent?.(type);
    },
  });
  vi.advanceTimersByTime(2_000);
  const countWaiting = db.prepare("SELECT count(*) FROM job_queue WHERE doneAt IS NULL").pluck();
  await vi.waitFor(() => expect(countWaiting.get()).toBe(0), { timeout: 300_000 });
  for (let turn = 0; turn < 2; turn++) await nextTurn(); // it looks for another job before it rests
  processor.stop();
  return events;
}

function addJob(columns: Partial<Parameters<typeof addJobRow>[1]>): number {
  return addJobRow(db, { type: "analyze_asset", ...columns });
}

function readJob(id: number): JobRow {
  return readJobRow(db, id);
}
