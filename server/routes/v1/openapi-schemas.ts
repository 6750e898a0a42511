/*
 * Holds the schemas of the versioned API as plain objects in OpenAPI form. Small builders make
 * them: `answer` demands all its members, `request` forbids unknown ones, and both rest on
 * `record`. The constants and V1_SCHEMAS are built while the module loads, which works because the
 * builders are function declarations and can be called above their place in the text. Contract
 * names and scopes come from the modules that define them, so the description follows when they
 * change.
 */
import { API_V1, ERROR_CONTRACT_V1 } from "../../../common/app-error.ts";
import { BATCH_TASK_CONTRACT } from "../../tasks/batch-task.ts";
import { WORKER_CONTRACT } from "../../tasks/task-leases.ts";
import { WORKER_ENROLLMENT_INITIAL_SCOPES } from "./workers.ts";

/**
 * Loose on purpose of typing: the values are checked as objects, not as valid OpenAPI.
 */
type Schema = Readonly<Record<string, unknown>>;

/**
 * An empty schema accepts every value, including null.
 */
const ANY: Schema = {};
const TEXT = string();
const MOMENT = string({ format: "date-time" });
const INTEGER = integer();
const BOOLEAN: Schema = { type: "boolean" };
/**
 * OpenAPI allows further members unless told otherwise, so this accepts the same as OPEN_OBJECT,
 * which merely says so outright.
 */
const OBJECT: Schema = { type: "object" };
const OPEN_OBJECT: Schema = { type: "object", additionalProperties: true };
/**
 * The minimum length rules out an empty token.
 */
const LEASE_TOKEN = string({ minLength: 1 });
/**
 * From 15 seconds to one hour, both ends included.
 */
const LEASE_SECONDS = integer({ minimum: 15, maximum: 3600 });
const CONCURRENCY = integer({ minimum: 1, maximum: 64 });
/**
 * Serves for worker ids and capability names alike, so a change of its length changes both.
 */
const NAME = string({ minLength: 1, maxLength: 96 });

/** What the API takes and answers, by the names under which its description refers to them. */
export const V1_SCHEMAS = {
  ApiDescriptor: answer({
    contractVersion: oneOf(API_V1.contractVersion),
    version: oneOf("v1"),
    status: oneOf("available"),
    links: { type: "object", properties: { openapi: TEXT }, required: ["openapi"] },
  }),
  AssetTypeList: answer({
    types: list(answer({ type: TEXT, extensions: list(TEXT), count: integer({ minimum: 0 }) })),
  }),
  Task: record(
    {
      contractVersion: oneOf(BATCH_TASK_CONTRACT),
      id: ANY,
      taskId: TEXT,
      type: TEXT,
      modelId: string({ nullable: true }),
      status: TEXT,
      priority: INTEGER,
      progress: OBJECT,
      payload: OBJECT,
      result: ANY,
      error: ANY,
      actor: answer({ type: TEXT, id: TEXT }),
      createdAt: string({ nullable: true }),
      startedAt: string({ nullable: true }),
      finishedAt: string({ nullable: true }),
      cancelRequested: BOOLEAN,
    },
    ["contractVersion", "id", "taskId", "type", "status", "priority", "progress", "actor", "cancelRequested"],
  ),
  TaskList: answer({ contractVersion: oneOf(BATCH_TASK_CONTRACT), tasks: list(ref("Task")) }),

  WorkerLeaseRequest: request({ leaseSeconds: LEASE_SECONDS, capabilities: list(NAME) }),
  WorkerLeaseRenewRequest: request({ leaseToken: LEASE_TOKEN, leaseSeconds: LEASE_SECONDS }, ["leaseToken"]),
  WorkerLeaseRenewResponse: answer({
    contractVersion: oneOf(WORKER_CONTRACT),
    expiresAt: MOMENT,
    cancelRequested: BOOLEAN,
    task: ref("Task"),
  }),
  WorkerProgressRequest: request({ leaseToken: LEASE_TOKEN, progress: OPEN_OBJECT }, ["leaseToken", "progress"]),
  WorkerCompleteRequest: request({ leaseToken: LEASE_TOKEN, result: OPEN_OBJECT, progress: OPEN_OBJECT }, [
    "leaseToken",
  ]),
  WorkerFailRequest: request({ leaseToken: LEASE_TOKEN, error: string({ maxLength: 4000 }), progress: OPEN_OBJECT }, [
    "leaseToken",
  ]),
  WorkerCancelledRequest: request({ leaseToken: LEASE_TOKEN, progress: OPEN_OBJECT }, ["leaseToken"]),
  WorkerHeartbeatRequest: request({ status: oneOf("online", "draining") }),
  WorkerHeartbeatResponse: answer({
    contractVersion: oneOf(WORKER_CONTRACT),
    worker: worker(oneOf("online", "draining")),
    activeTasks: list(answer({ taskId: TEXT, expiresAt: MOMENT, cancelRequested: BOOLEAN })),
  }),

  WorkerEnrollmentCapability: request(
    {
      capability: NAME,
      version: string({ minLength: 1, maxLength: 40 }),
      concurrency: CONCURRENCY,
      inputSchema: OBJECT,
      outputSchema: OBJECT,
      resources: OBJECT,
    },
    ["capability"],
  ),
  WorkerEnrollmentRequest: request(
    {
      workerId: NAME,
      name: string({ maxLength: 160 }),
      resources: OBJECT,
      maxConcurrency: CONCURRENCY,
      capabilities: { type: "array", minItems: 1, items: ref("WorkerEnrollmentCapability") },
    },
    ["workerId", "capabilities"],
  ),
  WorkerCredential: answer({
    credentialId: TEXT,
    token: string({
      readOnly: true,
      description: "One-time plaintext credential returned only by a successful enrollment.",
      "x-plivora-one-time-secret": true,
    }),
    expiresAt: MOMENT,
  }),
  WorkerEnrollmentResponse: answer({
    worker: worker(TEXT),
    credentials: answer({
      tokenType: oneOf("Bearer"),
      scopes: list(oneOf(...WORKER_ENROLLMENT_INITIAL_SCOPES)),
      access: ref("WorkerCredential"),
      refresh: ref("WorkerCredential"),
      workerId: TEXT,
      tenantId: TEXT,
      workspaceId: TEXT,
    }),
  }),
  WorkerLease: answer({
    contractVersion: oneOf(WORKER_CONTRACT),
    task: ref("Task"),
    lease: answer({ token: TEXT, attempt: integer({ minimum: 1 }), expiresAt: MOMENT }),
  }),
  Error: record(
    {
      contractVersion: oneOf(ERROR_CONTRACT_V1),
      requestId: TEXT,
      error: record({ code: TEXT, message: TEXT, details: ANY }, ["code", "message"]),
    },
    ["contractVersion", "error"],
  ),
} satisfies Record<string, Schema>;

export function ref(name: string): Schema {
  // The name isn't checked here. A reference to a schema that V1_SCHEMAS lacks would leave the
  // document with a dead link.
  return { $ref: `#/components/schemas/${name}` };
}

export function string(rules: Schema = {}): Schema {
  // The rules are spread last, so they add to the type and would replace it if they named one.
  return { type: "string", ...rules };
}

export function integer(rules: Schema = {}): Schema {
  return { type: "integer", ...rules };
}

export function oneOf(...values: readonly string[]): Schema {
  // With a single value this is how a constant is written: `oneOf("v1")` gives a string whose
  // `enum` is ["v1"].
  return string({ enum: values });
}

function list(items: Schema): Schema {
  return { type: "array", items };
}

function worker(status: Schema): Schema {
  // The status is passed in because the two users differ: the heartbeat answer allows "online" and
  // "draining", the enrollment answer any text. Members outside the required list, such as
  // `lastHeartbeat`, may be missing.
  return record(
    {
      workerId: TEXT,
      name: TEXT,
      status,
      resources: OBJECT,
      maxConcurrency: INTEGER,
      registeredAt: MOMENT,
      lastHeartbeat: MOMENT,
      capabilities: list(OBJECT),
    },
    ["workerId", "name", "status", "capabilities"],
  );
}

/** An answer always has all of these members. */
function answer(properties: Record<string, Schema>): Schema {
  // A member that can be absent doesn't belong in an `answer`; use `record` with its own list, as
  // Task does for `modelId` and the dates.
  return record(properties, Object.keys(properties));
}

/** Whoever asks sends no other members. */
function request(properties: Record<string, Schema>, required?: readonly string[]): Schema {
  // `additionalProperties: false` makes a misspelt member an error for those who check against the
  // schema. Without `required`, as in the heartbeat request, each member is optional.
  return { ...record(properties, required), additionalProperties: false };
}

function record(properties: Record<string, Schema>, required?: readonly string[]): Schema {
  // When no list is given, `required` is left out altogether, since spreading undefined adds
  // nothing. An empty list would still be written, and OpenAPI 3.0 doesn't allow an empty one.
  return { type: "object", ...(required && { required }), properties };
}
