import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addJobRow } from "../../../testing/jobs.ts";
import type { PluginSession } from "../../access/request-fields.ts";
import { createWorkerCredentialService } from "../../access/worker-credential-service.ts";
import { createAssetTypesService } from "../../assets/types/asset-types-service.ts";
import { createCapabilityRuntime } from "../../tasks/capability-runtime.ts";
import { createTaskCancelService } from "../../tasks/task-cancel-service.ts";
import { createTaskCreateService } from "../../tasks/task-create-service.ts";
import { createTaskReadService } from "../../tasks/task-read-service.ts";
import { createWorkerEnrollmentService } from "../../tasks/worker-enrollment-service.ts";
import { createV1OpenApiSpec } from "./openapi.ts";
import { createV1Router } from "./router.ts";

type Caller = keyof typeof CALLERS;

const session: PluginSession = {
  id: "s",
  pluginId: "painter",
  securityMode: "trusted",
  permissions: [],
  taskTypes: ["a"],
  userId: "local-user",
  tenantId: "local",
  workspaceId: "default",
};

/** What the layers before the API have found out about each. */
const CALLERS = {
  user: {},
  agent: { trustedAgent: true },
  "plug-in": { pluginSession: { ...session, permissions: ["workflows:orchestrate"] } },
  "reading plug-in": { pluginSession: { ...session, permissions: ["models:read"] } },
  "reader from outside": { socket: { remoteAddress: "10.0.0.7" } },
};

/** One library, asked by several callers: `await as("agent")("GET /api/v1/tasks")`. */
function openApi() {
  const library = openAssetLibrary();
  const workerCredentialService = createWorkerCredentialService(library);
  const ctx = {
    ...library,
    assetTypesService: createAssetTypesService(library),
    taskCreateService: createTaskCreateService({ ...library, isPluginReleaseAllowed: () => true }),
    taskReadService: createTaskReadService(library),
    taskCancelService: createTaskCancelService(library),
    capabilityRuntime: createCapabilityRuntime(library),
    workerCredentialService,
    workerEnrollmentService: createWorkerEnrollmentService({ ...library, workerCredentialService }),
  };
  const as = (caller: Caller, headers?: Record<string, string>) =>
    serveToCaller((app) => {
      app.use((req, _res, next) => {
        for (const [name, value] of Object.entries(CALLERS[caller])) Object.defineProperty(req, name, { value });
        next();
      });
      app.use("/api/v1", createV1Router(ctx));
    }, headers);
  return { ...ctx, as, enroll };

  /** Answers the credentials of a new worker, and how it asks. */
  async function enroll() {
    const { status, body } = await (await as("user"))("POST /api/v1/workers/enroll", registration);
    expect(status).toBe(201);
    expectSchema("WorkerEnrollmentResponse", body);
    const withToken = (token: string, headers = {}) => as("user", { Authorization: `bearer ${token}`, ...headers });
    return { ...body.credentials, withToken, ask: await withToken(body.credentials.access.token) };
  }
}

test("an enrolled worker carries out a task, and all answers are as the description says", async () => {
  const { db, enroll } = openApi();
  const { ask } = await enroll();
  const idle = await ask("POST /api/v1/workers/w/lease");
  expect([idle.status, idle.body]).toEqual([204, null]);
  expect(idle.headers.get("X-Request-Id")).toMatch(/^req_/);

  const id = addJobRow(db, { type: "a", payload: { n: 1 } });
  const { body: leased } = await ask("POST /api/v1/workers/w/lease", {});
  expect(leased).toMatchObject({ task: { id, payload: { n: 1 } }, lease: { attempt: 1 } });
  expectSchema("WorkerLease", leased);
  const report = { leaseToken: leased.lease.token, progress: { done: 1, total: 2 } };
  const path = `POST /api/v1/workers/w/tasks/${id}`;
  expectSchema("WorkerHeartbeatResponse", (await ask("POST /api/v1/workers/w/heartbeat", { taskId: id })).body);
  expectSchema("WorkerLeaseRenewResponse", (await ask(`${path}/renew`, report)).body);
  expectSchema("Task", (await ask(`${path}/progress`, report)).body);
  expect((await ask(`${path}/complete`, report)).body).toMatchObject({ status: "done" });
  const late = await ask(`${path}/fail`, report);
  expect(late).toMatchObject({ status: 409, body: { error: { code: "task_lease_invalid" } } });
  expectSchema("Error", late.body);
});

const registration = { workerId: "w", capabilities: [{ capability: "a" }] };
const requests: [request: string, body?: object][] = [
  ["GET /api/v1/openapi.json"],
  ["GET /api/v1/asset-types"],
  ["POST /api/v1/tasks", { type: "a" }],
  ["GET /api/v1/tasks"],
  ["POST /api/v1/tasks/1/cancel"],
  ["POST /api/v1/workers/enroll", registration],
];
const answers: Record<Caller, number[]> = {
  user: [200, 200, 202, 200, 200, 201],
  agent: [200, 200, 403, 403, 403, 403],
  "plug-in": [200, 403, 202, 200, 200, 403],
  "reading plug-in": [200, 200, 403, 403, 403, 403],
  "reader from outside": [200, 401, 401, 401, 401, 401],
};
for (const [caller, expected] of Object.entries(answers)) {
  test(`the ${caller} may do only what is due`, async () => {
    const ask = await openApi().as(caller as Caller);
    const statuses = [];
    for (const [request, body] of requests) statuses.push((await ask(request, body)).status);
    expect(statuses).toEqual(expected);
  });
}

const forbiddenClaims = (operation: string) => `worker_${operation}_client_claims_forbidden`;
const workerRefusals: [what: string, request: string, headers: object, body: object, code: string][] = [
  ["another worker's path", "v/lease", {}, {}, "worker_identity_forbidden"],
  ["another spelling of the path", "w/Lease", {}, {}, "route_not_found"],
  ["the agent key beside the token", "w/heartbeat", { "X-Api-Key": "" }, {}, forbiddenClaims("heartbeat")],
  ["a scope of its own", "w/heartbeat", {}, { scopes: null }, forbiddenClaims("heartbeat")],
  ["a task in the report", "w/tasks/1/renew", {}, { taskId: null }, forbiddenClaims("lease_renew")],
  ["no such lease", "w/tasks/1/complete", {}, { leaseToken: "x" }, "task_lease_invalid"],
  ["a lease that is too short", "w/lease", {}, { leaseSeconds: 1 }, "invalid_worker_request"],
];
for (const [what, request, headers, body, code] of workerRefusals) {
  test(`a worker with ${what} is refused`, async () => {
    const { access, withToken } = await openApi().enroll();
    const ask = await withToken(access.token, headers);
    const answer = await ask(`POST /api/v1/workers/${request}`, body);
    expect(answer.body).toMatchObject({ error: { code }, requestId: answer.headers.get("X-Request-Id") });
  });
}

test("only a worker's own access token opens its routes", async () => {
  const { enroll, as, db } = openApi();
  const { access, refresh, withToken } = await enroll();
  const refused = { status: 401, body: { error: { code: "worker_bearer_authentication_failed" } } };
  for (const ask of [await as("user"), await withToken(refresh.token), await withToken(` ${access.token}`)]) {
    const answer = await ask("POST /api/v1/workers/w/lease");
    expect(answer).toMatchObject(refused);
    expect([answer.headers.get("X-Request-Id"), answer.body.requestId]).toEqual([null, undefined]);
  }
  const ask = await withToken(access.token);
  expect((await ask("POST /api/v1/workers/enroll", {})).body.error.code).toBe(forbiddenClaims("enrollment"));
  db.exec(`UPDATE worker_credentials SET scopes_json = '["workers.lease"]'`);
  expect((await ask("POST /api/v1/workers/w/heartbeat")).body.error.code).toBe("worker_bearer_scope_forbidden");
});

const notFound = { code: "route_not_found", details: { method: "GET", path: "/api/v1/tasks/1/cancel?now" } };
const taskRefusals: [request: string, body: object | undefined, status: number, error: object][] = [
  ["POST /api/v1/tasks", { type: "a", payload: { token: "x" } }, 400, { code: "invalid_task_request" }],
  ["POST /api/v1/tasks", { type: "b" }, 403, { code: "task_type_forbidden" }],
  ["POST /api/v1/tasks", { type: "a" }, 400, { code: "invalid_idempotency_key" }],
  ["GET /api/v1/tasks/2", undefined, 404, { code: "task_not_found", message: "Task not found." }],
  ["POST /api/v1/tasks/1/cancel", undefined, 409, { code: "task_already_finished", details: { task: { id: 1 } } }],
  ["GET /api/v1/tasks/1/cancel?now", undefined, 404, notFound],
];
for (const [request, body, status, error] of taskRefusals) {
  test(`${request} ${JSON.stringify(body) ?? ""} answers ${status}`, async () => {
    const { db, as } = openApi();
    addJobRow(db, { type: "a", status: "done", actor_type: "plugin", actor_id: "painter" });
    addJobRow(db, { type: "a" });
    const ask = await as("plug-in", { "Idempotency-Key": "" });
    expect(await ask(request, body)).toMatchObject({ status, body: { error } });
  });
}

test("a fault of the server's tells nothing, and is logged", async () => {
  const { db, as } = openApi();
  db.exec("DROP TABLE job_queue");
  const answer = await (await as("user"))("GET /api/v1/tasks");
  expect(answer).toMatchObject({
    status: 500,
    body: { error: { code: "internal_error", message: "Internal server error" } },
  });
  const logged = db.prepare("SELECT msg FROM app_log").pluck().all();
  expect(logged).toEqual(["GET /api/v1/tasks: no such table: job_queue"]);
});

test("the description names the routes that there are", async () => {
  const { paths } = createV1OpenApiSpec();
  const ask = await openApi().as("user");
  for (const [path, operations] of Object.entries(paths)) {
    for (const method of Object.keys(operations)) {
      const { body } = await ask(`${method.toUpperCase()} ${path}`);
      expect(body.error?.code, path).not.toBe("route_not_found");
    }
  }
});

type Schema = { $ref?: string; required?: string[]; properties?: Record<string, Schema>; items?: Schema };

/** Finds members that the description doesn't name, and those that it promises in vain. */
function expectSchema(name: string, answer: object): void {
  const schemas = createV1OpenApiSpec().components.schemas as Record<string, Schema>;
  expectMembers(schemas[name]!, answer);

  function expectMembers({ $ref, required = [], properties = {}, items }: Schema, value: unknown): void {
    if ($ref) expectSchema($ref.split("/").at(-1)!, value as object);
    if (items) for (const item of value as unknown[]) expectMembers(items, item);
    if (Object.keys(properties).length === 0) return;
    const members = Object.entries(value as object);
    const names = members.map(([name]) => name);
    expect(Object.keys(properties)).toEqual(expect.arrayContaining(names));
    expect(names).toEqual(expect.arrayContaining(required));
    for (const [name, member] of members) expectMembers(properties[name]!, member);
  }
}
