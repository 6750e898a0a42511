/*
 * Exercises the task, job and worker routes over HTTP, with the real services on top of a test
 * library. `openQueue` builds one library and returns `as`, which serves the same routes to a
 * caller of choice, so several callers can meet in one queue. The tests cover who a task belongs
 * to, who may see or cancel it, what plug-ins are refused, how repeated requests are answered and
 * how a worker takes a task from lease to completion.
 */
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addJobRow } from "../../../testing/jobs.ts";
import type { PluginSession } from "../../access/request-fields.ts";
import { createCapabilityRuntime } from "../../tasks/capability-runtime.ts";
import { createTaskCancelService } from "../../tasks/task-cancel-service.ts";
import { createTaskCreateService } from "../../tasks/task-create-service.ts";
import { createTaskReadService } from "../../tasks/task-read-service.ts";
import { registerJobRoutes, registerTaskRoutes } from "./tasks.ts";
import { registerWorkerRoutes } from "./workers.ts";

/**
 * The plug-ins that the fake directory knows. `off` has the right permission, so that its refusal
 * can come from being disabled and from nothing else.
 */
const MANIFESTS: Record<string, object> = {
  painter: { permissions: ["workflows:orchestrate"] },
  off: { permissions: ["workflows:orchestrate"] },
  reader: { permissions: ["models:read"] },
};

/**
 * An object stands for a plug-in session, and may be partial because some refusals come before the
 * other fields matter.
 */
type Caller = Partial<PluginSession> | "agent" | "user";

/** One library, asked by several callers: `await as("agent")("GET /api/tasks")`. */
function openQueue() {
  const library = openAssetLibrary();
  // The same function goes to the plug-in directory and to the create service, so both agree on
  // which plug-in is off.
  const isPluginReleaseAllowed = (id: string) => id !== "off";
  const ctx = {
    ...library,
    plugins: {
      // Null for an unlisted id is what leads to the "Unknown plugin" refusal.
      find: (id: string) => (MANIFESTS[id] ? { manifest: MANIFESTS[id] } : null),
      isReleaseAllowed: isPluginReleaseAllowed,
    },
    taskCreateService: createTaskCreateService({ ...library, isPluginReleaseAllowed }),
    taskReadService: createTaskReadService(library),
    taskCancelService: createTaskCancelService(library),
    capabilityRuntime: createCapabilityRuntime(library),
  };
  const as = (caller: Caller, headers: Record<string, string> = {}) =>
    serveToCaller((app) => {
      // Has to be registered before the routes, since Express runs handlers in order and the
      // guards read these fields. A "user" gets neither a trusted flag nor a session.
      app.use((req, _res, next) => {
        req.trustedAgent = caller === "agent";
        if (typeof caller === "object") req.pluginSession = caller as PluginSession;
        next();
      });
      for (const register of [registerTaskRoutes, registerJobRoutes, registerWorkerRoutes]) register(app, ctx);
    }, headers);
  return { ...ctx, as };
}

/**
 * The session declares one task type, which is the limit for what this plug-in may create.
 */
const painter = { pluginId: "painter", taskTypes: ["image.watermark"], workspaceId: "default", tenantId: "local" };
const watermark = { type: "image.watermark", payload: { text: "mine" } };

test("a task is made for the caller that the server knows, whatever the request claims", async () => {
  const { as, events } = openQueue();
  // Sent with each of the three requests below. None of these values may turn up in the actors
  // that come back.
  const claims = { "X-Actor-Type": "desktop", "X-Actor-Id": "admin" };
  const actors = [];
  for (const caller of [painter, "agent", "user"] as const) {
    const ask = await as(caller, claims);
    const { status, body } = await ask("POST /api/tasks", watermark);
    expect(status).toBe(202);
    actors.push(body.actor);
  }
  expect(actors).toEqual([
    { type: "plugin", id: "painter" },
    { type: "agent", id: "agent" },
    { type: "user", id: "local" },
  ]);
  // The library is new, so the first caller's task has id 1 and its event is the first one.
  expect(events[0]).toEqual([
    "job.enqueued",
    { jobId: 1, type: "image.watermark", taskContract: "plivora.batch-tasks.v1" },
  ]);
});

test("a plug-in sees and cancels only its own tasks", async () => {
  const { as, db } = openQueue();
  // Written straight into the table, so it isn't a task of the painter.
  const foreign = addJobRow(db, { type: "image.watermark" });
  const ask = await as(painter);
  const own = (await ask("POST /api/tasks", watermark)).body.id;
  // A negative limit must neither fail nor empty the list.
  const listed = await ask("GET /api/tasks?limit=-3");
  expect(listed.headers.get("X-Plivora-Batch-Tasks")).toBe("plivora.batch-tasks.v1");
  // `toMatchObject` compares the length of arrays, so this also proves that the foreign task is
  // left out.
  expect(listed.body).toMatchObject({ contractVersion: "plivora.batch-tasks.v1", tasks: [{ id: own }] });
  expect((await ask("GET /api/jobs")).body).toMatchObject({ jobs: [{ id: own, payload: { text: "mine" } }] });
  // Both answer 404 and not 403, so a plug-in can't find out which ids exist.
  for (const request of [`GET /api/tasks/${foreign}`, `POST /api/tasks/${foreign}/cancel`]) {
    expect(await ask(request)).toMatchObject({ status: 404, body: { error: "Task not found." } });
  }
  // The agent isn't confined to its own tasks: it sees the foreign one and the painter's.
  expect((await (await as("agent"))("GET /api/tasks")).body.tasks).toHaveLength(2);
});

/**
 * Each row is one refused request. The status is left out where it is the usual 403. The type with
 * a space at its end shows that types are compared exactly, and the credential sits in an object
 * inside an array to show that the search goes deep and ignores the case of the name.
 */
const refusals: [what: string, caller: Partial<PluginSession>, body: object, error: string, status?: number][] = [
  ["that nobody knows", { pluginId: "stranger" }, watermark, "Unknown plugin: stranger."],
  ["that is off", { ...painter, pluginId: "off" }, watermark, 'Plugin "off" is disabled.'],
  [
    "without the permission",
    { pluginId: "reader" },
    watermark,
    'Plugin "reader" is missing workflows:orchestrate permission.',
  ],
  [
    "with a type that it didn't declare",
    painter,
    { type: "image.watermark " },
    "Plugin did not declare task capability: image.watermark ",
  ],
  [
    "with a credential",
    painter,
    { ...watermark, payload: { steps: [{ API_Key: "k" }] } },
    "Plugin task payload contains forbidden sensitive data.",
    400,
  ],
];
for (const [what, caller, body, error, status = 403] of refusals) {
  test(`no task is made for a plug-in ${what}`, async () => {
    const { as, db } = openQueue();
    const ask = await as(caller);
    // Both forms of the queue have to refuse alike, with the same status and message.
    for (const path of ["/api/tasks", "/api/jobs"]) {
      expect(await ask(`POST ${path}`, body)).toMatchObject({ status, body: { error } });
    }
    // `pluck` makes `get` return the bare count. It is read after both attempts, so neither may
    // have left a row.
    expect(db.prepare("SELECT COUNT(*) FROM job_queue").pluck().get()).toBe(0);
  });
}

test("a request repeated with its key answers the first task, to those who may see it", async () => {
  const { as, db, events } = openQueue();
  const key = { "Idempotency-Key": "import-7" };
  const ask = await as("user", key);
  const { body: first } = await ask("POST /api/tasks", { type: "a", payload: { x: 1, y: { b: 1, a: 2 } } });
  // Finishes the first task behind the server's back, to show that the key still finds it
  // afterwards.
  db.exec("UPDATE job_queue SET status = 'done'");
  // The same request with its members in another order, plus a different priority. Neither makes
  // it a different request.
  const { status, body: again } = await ask("POST /api/tasks", {
    type: "a",
    payload: { y: { a: 2, b: 1 }, x: 1 },
    priority: 9,
  });
  // The answer is the first task as it stands now: its id, "done", and its own priority 0 instead
  // of 9.
  expect([status, again.id, again.status, again.priority]).toEqual([202, first.id, "done", 0]);
  // The repeat enqueued nothing, so there is still one event.
  expect(events).toHaveLength(1);

  const conflict = {
    status: 409,
    body: { error: "Idempotency key is already associated with a different task request." },
  };
  // Here the payload really differs, which makes the key a conflict.
  expect(await ask("POST /api/tasks", { type: "a", payload: { x: 2 } })).toMatchObject(conflict);
  const plugin = await as({ ...painter, taskTypes: ["a"] }, key);
  // The payload equals the user's first one, yet the plug-in gets a conflict and not the user's
  // task.
  expect(await plugin("POST /api/tasks", { type: "a", payload: { x: 1, y: { a: 2, b: 1 } } })).toMatchObject(conflict);
  // A key that isn't acceptable is refused with 400; the request doesn't go on as if it had no
  // key.
  const unkeyed = await as("user", { "Idempotency-Key": "-7" });
  expect((await unkeyed("POST /api/tasks", { type: "a" })).status).toBe(400);
});

/**
 * Keyed by the state in the job table, which isn't the word that the task shows: a row in "error"
 * reads as "failed". A pending task without steps ends at 0 of 0 and still counts as 100 percent.
 */
const cancellations = {
  pending: { status: 200, body: { status: "cancelled", progress: { done: 0, total: 0, percent: 100 } } },
  running: { status: 202, body: { status: "cancel_requested", cancelRequested: true } },
  error: { status: 409, body: { error: "Task is already finished.", task: { status: "failed" } } },
};
for (const [state, answer] of Object.entries(cancellations)) {
  test(`cancelling a task that is "${state}" answers ${answer.status}`, async () => {
    const { as, db } = openQueue();
    const id = addJobRow(db, { type: "a", status: state });
    expect(await (await as("user"))(`POST /api/tasks/${id}/cancel`)).toMatchObject(answer);
  });
}

// The steps build on one another: registering makes the worker known, the lease gives the token,
// and the reports need that token.
test("a worker on this computer carries out a task over HTTP", async () => {
  const { as, db } = openQueue();
  const ask = await as("user");
  const id = addJobRow(db, { type: "a", payload: { n: 1 } });
  const contractVersion = "plivora.worker-runtime.v1";
  const capabilities = [{ capability: "a" }];
  const registered = await ask("POST /api/workers/register", { workerId: "w", capabilities });
  expect(registered).toMatchObject({ status: 201, body: { contractVersion, worker: { workerId: "w" } } });
  expect((await ask("GET /api/capabilities?capability=a")).body.capabilities).toMatchObject([{ providerId: "w" }]);

  const { body: leased } = await ask("POST /api/workers/w/lease", {});
  expect(leased).toMatchObject({ contractVersion, task: { id, payload: { n: 1 } }, lease: { attempt: 1 } });
  // One body serves all four kinds of call below, as each carries the token.
  const report = { leaseToken: leased.lease.token, progress: { done: 1, total: 2 } };
  const path = `POST /api/workers/w/tasks/${id}`;
  expect((await ask(`${path}/renew`, report)).body).toMatchObject({ contractVersion, cancelRequested: false });
  expect((await ask(`${path}/progress`, report)).body).toMatchObject({ progress: { done: 1, total: 2 } });
  expect((await ask("POST /api/workers/w/heartbeat", {})).body.activeTasks).toHaveLength(1);
  expect((await ask(`${path}/complete`, report)).body).toMatchObject({ status: "done" });
  // Completing ended the lease, so the same token is worthless a second time.
  expect(await ask(`${path}/complete`, report)).toMatchObject({
    status: 409,
    body: { error: "Task lease not found or token is invalid." },
  });
  // Nothing is leased any more, so there is nothing to recover.
  expect((await ask("POST /api/workers/recover-expired")).body).toEqual({ contractVersion, recovered: 0, taskIds: [] });
  expect(await ask("POST /api/workers/nobody/lease")).toMatchObject({
    status: 404,
    body: { error: "Worker not found." },
  });
});

test("plug-ins can't act as workers", async () => {
  const { as } = openQueue();
  const ask = await as(painter);
  // Covers the routes registered one by one and those under a worker id. Neither worker `w` nor
  // task 1 exists, so a 403 shows that the refusal comes before any lookup.
  for (const path of ["register", "w/lease", "w/tasks/1/complete", "recover-expired"]) {
    expect((await ask(`POST /api/workers/${path}`, {})).status).toBe(403);
  }
});
