import type { Database } from "better-sqlite3";
import { beforeEach, expect, test } from "vitest";
import { addJobRow, readJobRow } from "../../testing/jobs.ts";
import { openTestLibrary } from "../../testing/library.ts";
import type { JobRow } from "./batch-task.ts";
import { type CapabilityRuntime, createCapabilityRuntime } from "./capability-runtime.ts";
import type { WorkerLease } from "./task-leases.ts";

let db: Database;
let runtime: CapabilityRuntime;
let events: [type: string, actorId: unknown, payload: unknown][];

beforeEach(() => {
  db = openTestLibrary();
  events = [];
  runtime = createCapabilityRuntime({
    db,
    emitEvent: (type, _actorType, actorId, payload) => events.push([type, actorId, payload]),
    isPluginReleaseAllowed: (pluginId) => pluginId === "on",
  });
});

const LATER = "2999-01-01T00:00:00.000Z";

test("a worker's record holds what it registered, tidied up, and its capabilities by name", () => {
  const capabilities = [{ capability: "b", version: "v".repeat(50), concurrency: "4" }, { capability: "a" }];
  const worker = runtime.registerWorker({ workerId: " w ", name: "  ", capabilities });
  expect(worker).toMatchObject({ workerId: "w", name: "w", status: "online", maxConcurrency: 1, resources: {} });
  expect(worker.capabilities).toEqual([
    { capability: "a", version: "1", concurrency: 1 },
    { capability: "b", version: "v".repeat(40), concurrency: 4 },
  ]);
  expect(events).toEqual([["worker.registered", "w", { capabilities: ["b", "a"] }]]);
});

test("a worker that registers again replaces what it offers, and is online", () => {
  const first = runtime.registerWorker({ workerId: "w", capabilities: [{ capability: "old" }] });
  runtime.heartbeat("w", { status: "draining" });
  const again = runtime.registerWorker({ workerId: "w", capabilities: [{ capability: "new", resources: { gpu: 1 } }] });
  expect(again).toMatchObject({ status: "online", registeredAt: first.registeredAt });
  expect(again.capabilities.map(({ capability }) => capability)).toEqual(["new"]);
  expect(runtime.listCapabilities("new")).toMatchObject([{ providerId: "w", resources: { gpu: 1 }, enabled: true }]);
  expect(runtime.listCapabilities().map(({ capability }) => capability)).toEqual(["new", "old"]);
  addTask({ type: "old" });
  expect(runtime.leaseTask("w")).toBeNull();
});

const ONE = [{ capability: "a" }];
const REFUSED: [registration: object, message: string][] = [
  [{ workerId: "a b", capabilities: ONE }, "workerId must contain 1-96 safe identifier characters."],
  [{ workerId: "w", capabilities: [{}] }, "capability must contain 1-96 safe identifier characters."],
  [{ workerId: "w", capabilities: [] }, "capabilities must contain at least one capability."],
  [{ workerId: "w", capabilities: ONE, maxConcurrency: 65 }, "maxConcurrency must be an integer between 1 and 64."],
  [{ workerId: "w", capabilities: ONE, resources: [] }, "JSON fields must be objects."],
];
for (const [registration, message] of REFUSED) {
  test(`a registration is refused whole: ${message}`, () => {
    expect(() => runtime.registerWorker(registration)).toThrow(expect.objectContaining({ message, statusCode: 400 }));
    expect(() => runtime.heartbeat("w")).toThrow(expect.objectContaining({ statusCode: 404 }));
  });
}

test("a registration that names a capability twice leaves nothing behind", () => {
  expect(() => runtime.registerWorker({ workerId: "w", capabilities: [...ONE, ...ONE] })).toThrow();
  expect(runtime.listCapabilities()).toEqual([]);
  expect(events).toEqual([]);
});

test("workers get the most urgent task, then the oldest, and only what they can do", () => {
  const oldest = addTask({ createdAt: "2020-01-01 00:00:00" });
  const second = addTask({ createdAt: "2020-01-01 00:00:00", type: "b" });
  const urgent = addTask({ priority: 5, actor_type: "plugin", actor_id: "on" });
  const blocked = addTask({ priority: 9, actor_type: "plugin", actor_id: "off" });
  const unwanted = addTask({ priority: 9, cancelRequested: 1 });
  const foreign = addTask({ priority: 9, type: "c" });

  register("w", { capabilities: [{ capability: "a" }, { capability: "b" }], maxConcurrency: 9 });
  const leased = Array.from({ length: 4 }, () => runtime.leaseTask("w")?.task.id);
  expect(leased).toEqual([urgent, oldest, second, undefined]);
  expect([blocked, unwanted, foreign].map((id) => readTask(id).status)).toEqual(["pending", "pending", "pending"]);
});

test("a worker that has enough to do, rests or wants something else gets no task", () => {
  const ids = [addTask(), addTask()];
  register("w");
  expect(runtime.leaseTask("w", { capabilities: ["b"] })).toBeNull();
  runtime.heartbeat("w", { status: "draining" });
  expect(runtime.leaseTask("w")).toBeNull();
  runtime.heartbeat("w");
  expect(runtime.leaseTask("w")?.task.id).toBe(ids[0]);
  expect(runtime.leaseTask("w")).toBeNull();

  for (const request of [{ leaseSeconds: 14 }, { capabilities: ["a", "-"] }, { capabilities: "a" }]) {
    expect(() => runtime.leaseTask("w", request)).toThrow(expect.objectContaining({ statusCode: 400 }));
  }
});

test("a task whose worker falls silent goes to the next one, and the first worker's token is worth nothing", () => {
  const id = addTask();
  register("first");
  register("second");
  const first = runtime.leaseTask("first", { leaseSeconds: 15 })!;
  runtime.updateProgress("first", first.task.taskId, { ...token(first), progress: { done: 1, total: 2 } });
  expect(runtime.recoverExpired()).toEqual({ recovered: 0, taskIds: [] });
  expect(runtime.recoverExpired(LATER)).toEqual({ recovered: 1, taskIds: [String(id)] });
  expect(readTask(id)).toMatchObject({
    status: "pending",
    startedAt: null,
    error: "Worker lease expired; task returned to queue.",
  });

  const second = runtime.leaseTask("second")!;
  expect(second.lease.attempt).toBe(2);
  expect(second.task.progress).toMatchObject({ done: 1, total: 2 });
  const late = () => runtime.completeTask("first", first.task.taskId, token(first));
  expect(late).toThrow(expect.objectContaining({ statusCode: 409 }));
  expect(() => runtime.completeTask("first", second.task.taskId, token(second))).toThrow();

  expect(runtime.completeTask("second", second.task.taskId, token(second))).toMatchObject({
    status: "done",
    error: null,
  });
  expect(db.prepare("SELECT attempt, worker_id, status FROM task_attempts").raw().all()).toEqual([
    [1, "first", "expired"],
    [2, "second", "done"],
  ]);
});

test("a task that was leased while the clock was a year ahead doesn't wait as long for the next worker", () => {
  const id = addTask();
  register("w");
  runtime.leaseTask("w");
  db.exec("UPDATE task_leases SET expires_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '+1 year')");
  expect(runtime.recoverExpired()).toEqual({ recovered: 1, taskIds: [String(id)] });
});

test("a renewal keeps a task, also after its time, and tells that it is no longer wanted", () => {
  const id = addTask();
  register("w");
  const lease = runtime.leaseTask("w")!;
  db.exec("UPDATE task_leases SET expires_at = '2000-01-01T00:00:00.000Z'");
  db.exec("UPDATE job_queue SET status = 'cancel_requested', cancelRequested = 1");
  expect(runtime.renewLease("w", lease.task.taskId, token(lease)).cancelRequested).toBe(true);
  expect(runtime.recoverExpired().recovered).toBe(0);
  expect(runtime.heartbeat("w").activeTasks).toMatchObject([{ taskId: String(id), cancelRequested: true }]);

  runtime.recoverExpired(LATER);
  expect(readTask(id)).toMatchObject({ status: "cancelled", error: null, doneAt: LATER });
});

const WHOLE = { done: 1, total: 1, percent: 100 };
const ENDS = {
  "a result": { end: "completeTask", report: { result: { n: 1 } }, stored: { status: "done", result: { n: 1 } } },
  "no result": { end: "completeTask", report: {}, stored: { status: "done", result: {}, progress: WHOLE } },
  "a long failure": {
    end: "failTask",
    report: { error: "x".repeat(5_000), progress: { done: 1, total: 4 } },
    stored: { status: "failed", error: "x".repeat(4_000), result: null, progress: { done: 4, total: 4, percent: 100 } },
  },
  "a failure without words": {
    end: "failTask",
    report: {},
    stored: { status: "failed", error: "Worker failed the task." },
  },
  "a cancellation": { end: "cancelTask", report: {}, stored: { status: "cancelled", error: null } },
} as const;
for (const [what, { end, report, stored }] of Object.entries(ENDS)) {
  test(`a task ends with ${what}`, () => {
    const jobId = addTask({ error: "Worker lease expired; task returned to queue." });
    register("w");
    const lease = runtime.leaseTask("w")!;
    expect(runtime[end]("w", lease.task.taskId, { ...token(lease), ...report })).toMatchObject(stored);
    expect(events.slice(1)).toEqual([
      ["job.started", "w", { jobId, attempt: 1 }],
      [`job.${stored.status}`, "w", { jobId, attempt: 1 }],
    ]);
    expect(runtime.heartbeat("w").activeTasks).toEqual([]);
  });
}

test("a report that can't be stored changes nothing", () => {
  addTask();
  register("w");
  const lease = runtime.leaseTask("w")!;
  const { taskId } = lease.task;
  expect(() => runtime.updateProgress("w", taskId, token(lease))).toThrow("progress must be a JSON object.");
  expect(() => runtime.completeTask("w", taskId, { ...token(lease), result: [] })).toThrow(
    "result must be a JSON object.",
  );
  expect(runtime.heartbeat("w").activeTasks).toHaveLength(1);
});

function register(workerId: string, more: object = {}): void {
  runtime.registerWorker({ workerId, capabilities: ONE, ...more });
}

function addTask(columns: Partial<Parameters<typeof addJobRow>[1]> = {}): number {
  return addJobRow(db, { type: "a", ...columns });
}

function readTask(id: number): JobRow {
  return readJobRow(db, id);
}

function token({ lease }: WorkerLease) {
  return { leaseToken: lease.token };
}
