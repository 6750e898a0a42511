/*
 * Describes the versioned API as one OpenAPI document. PATHS lists the operations by path, written
 * with the help of `answer`, `refusal` and `body`, which wrap references to the schemas in
 * V1_SCHEMAS. `workerReport` fills in what the reports of workers have in common.
 * `createV1OpenApiSpec` puts the base path in front of each key and adds the schemas, headers and
 * security schemes that the references point to. Nothing here is tied to the routes themselves, so
 * a change to a route has to be repeated by hand.
 */
import { API_V1 } from "../../../common/app-error.ts";
import { BATCH_TASK_CONTRACT } from "../../tasks/batch-task.ts";
import { TASK_IDEMPOTENCY_KEY_MAX_LENGTH, TASK_IDEMPOTENCY_KEY_PATTERN } from "../../tasks/task-create-service.ts";
import { integer, oneOf, ref, string, V1_SCHEMAS } from "./openapi-schemas.ts";

/**
 * Restricts `answer` and `body` to schemas that exist, so a wrong name fails at type checking.
 * `ref` alone takes any string.
 */
type SchemaName = keyof typeof V1_SCHEMAS;
/**
 * Header names with their OpenAPI descriptions, not with values.
 */
type Headers = Record<string, object>;

/**
 * Points to the header described once under `components.headers`; the name `RequestId` must be the
 * same in both places.
 */
const REQUEST_ID: Headers = { "X-Request-Id": { $ref: "#/components/headers/RequestId" } };
/**
 * The listing and reading of tasks use this in place of REQUEST_ID, so it has to repeat the
 * request id beside the contract header.
 */
const TASK_HEADERS: Headers = { ...REQUEST_ID, "X-Plivora-Batch-Tasks": { schema: oneOf(BATCH_TASK_CONTRACT) } };

/**
 * Shared by reading and cancelling. The name has to equal the `{id}` in the path, and OpenAPI
 * demands `required: true` for path parameters.
 */
const TASK_ID = { name: "id", in: "path", required: true, schema: string() };
/**
 * For paths that name a worker but no task, which are lease and heartbeat. The length limits
 * repeat those of `workerId` in the enrollment request, so a worker that could enroll can also be
 * addressed.
 */
const WORKER_PATH = [
  {
    name: "workerId",
    in: "path",
    required: true,
    description: "Must exactly match the authenticated Worker Principal id.",
    schema: string({ minLength: 1, maxLength: 96 }),
  },
];
/**
 * OpenAPI wants a parameter for each placeholder in a path, so this adds `taskId` to the worker's
 * own. `workerReport` takes it unless told otherwise.
 */
const WORKER_TASK_PATH = [
  ...WORKER_PATH,
  { name: "taskId", in: "path", required: true, schema: string({ minLength: 1, maxLength: 128 }) },
];

/**
 * Built once and shared by several operations. The call works above the definition of `refusal`
 * because function declarations are hoisted, and `refusal` needs no constant from further down.
 */
const UNAUTHENTICATED = refusal("Authentication required");
/**
 * The one 401 answer of the paths that ask for a worker's bearer token. The listed causes share a
 * description, so a client can't tell from it which one applied.
 */
const NOT_A_WORKER = refusal("Missing, malformed, invalid, expired, revoked, or non-Access Worker Bearer credential");

/** The description of the versioned API, from which others write their programs. It checks no request. */
export function createV1OpenApiSpec() {
  // Makes a new outer object at each call, but the operations and schemas inside are the shared
  // ones. A caller that changed them would change later documents too. The empty key in PATHS
  // becomes the base path itself, and "/tasks" becomes the base path followed by "/tasks". PATHS
  // is a constant further down, so this may be called only once the module has loaded.
  return {
    openapi: "3.0.3",
    info: { title: "Plivora API v1", version: "1.0.0", description: "Stable Plivora platform API contract." },
    paths: Object.fromEntries(Object.entries(PATHS).map(([path, operations]) => [API_V1.basePath + path, operations])),
    components: {
      securitySchemes: {
        DesktopTrustedContext: {
          type: "http",
          scheme: "plivora-desktop",
          description:
            "Documents the server-established loopback desktop trust boundary. It is not a client-supplied Authorization scheme or header.",
        },
        WorkerBearerAuth: {
          type: "http",
          scheme: "bearer",
          bearerFormat: "Plivora Worker Access Token",
          description:
            "Short-lived Worker Access token. Each Worker endpoint fixes its required scope on the server, including workers.lease or workers.report. Lease renewal specifically requires workers.renew.",
        },
      },
      headers: {
        RequestId: {
          description: "Validated or server-generated request correlation identifier.",
          schema: string({ maxLength: 128 }),
        },
      },
      schemas: V1_SCHEMAS,
    },
  };
}

/**
 * Keys are relative to the base path and write parameters in braces, as OpenAPI does, where
 * Express uses a colon. Each `operationId` has to be unique in the document, as generators make
 * method names from it. The limits for listing tasks are written out as numbers, so changing
 * TASK_PAGE elsewhere doesn't change them here. Both successful cancel answers pass null for the
 * headers and thus mention none. Leasing is spelled out in full instead of using `workerReport`,
 * because it has a 204 answer and its own scope.
 */
const PATHS = {
  "": {
    get: {
      operationId: "getApiV1Descriptor",
      summary: "Discover the Plivora API v1 contract",
      responses: { 200: answer("API v1 descriptor", "ApiDescriptor") },
    },
  },
  "/openapi.json": {
    get: {
      operationId: "getApiV1OpenApi",
      summary: "Get the API v1 OpenAPI document",
      responses: { 200: answer("OpenAPI document") },
    },
  },
  "/asset-types": {
    get: {
      operationId: "listAssetTypes",
      summary: "List supported asset types, extensions, and asset counts",
      responses: {
        200: answer("Asset type registry", "AssetTypeList"),
        401: UNAUTHENTICATED,
        403: refusal("Missing assets.read scope"),
      },
    },
  },
  "/tasks": {
    post: {
      operationId: "createTask",
      summary: "Create a durable task for the trusted principal",
      parameters: [
        {
          name: "Idempotency-Key",
          in: "header",
          required: false,
          description: "Optional tenant/workspace-scoped task creation key",
          schema: string({
            minLength: 1,
            maxLength: TASK_IDEMPOTENCY_KEY_MAX_LENGTH,
            pattern: TASK_IDEMPOTENCY_KEY_PATTERN.source,
          }),
        },
      ],
      requestBody: {
        required: true,
        ...json({
          type: "object",
          required: ["type"],
          properties: {
            type: string({ minLength: 1, maxLength: 96 }),
            modelId: string({ nullable: true, maxLength: 160 }),
            priority: integer({ minimum: -100, maximum: 100 }),
            payload: { type: "object" },
          },
        }),
      },
      responses: {
        202: answer("Task accepted", "Task"),
        400: refusal("Invalid task request"),
        401: UNAUTHENTICATED,
        403: refusal("Missing tasks.create scope or undeclared plugin task type"),
        409: refusal("Idempotency key conflicts with a different task request"),
      },
    },
    get: {
      operationId: "listTasks",
      summary: "List durable tasks visible to the trusted principal",
      parameters: [
        { name: "status", in: "query", schema: string() },
        { name: "limit", in: "query", schema: integer({ minimum: 1, maximum: 200, default: 50 }) },
      ],
      responses: {
        200: answer("Visible tasks", "TaskList", TASK_HEADERS),
        401: UNAUTHENTICATED,
        403: refusal("Missing tasks.read scope"),
      },
    },
  },
  "/tasks/{id}": {
    get: {
      operationId: "getTask",
      summary: "Get one durable task visible to the trusted principal",
      parameters: [TASK_ID],
      responses: {
        200: answer("Visible task", "Task", TASK_HEADERS),
        401: UNAUTHENTICATED,
        403: refusal("Missing tasks.read scope"),
        404: refusal("Task not found or not visible"),
      },
    },
  },
  "/tasks/{id}/cancel": {
    post: {
      operationId: "cancelTask",
      summary: "Cancel a durable task visible to the trusted principal",
      parameters: [TASK_ID],
      responses: {
        200: answer("Pending task cancelled", "Task", null),
        202: answer("Cancellation requested for an active task", "Task", null),
        401: UNAUTHENTICATED,
        403: refusal("Missing tasks.cancel scope"),
        404: refusal("Task not found or not visible"),
        409: refusal("Task is already finished"),
      },
    },
  },
  "/workers/{workerId}/lease": {
    post: {
      operationId: "leaseWorkerTask",
      summary: "Lease one compatible task to the authenticated Worker",
      security: [{ WorkerBearerAuth: [] }],
      parameters: WORKER_PATH,
      requestBody: body("WorkerLeaseRequest", false),
      responses: {
        200: answer("A compatible task was leased", "WorkerLease"),
        204: answer("No compatible task is currently available"),
        401: NOT_A_WORKER,
        403: refusal("Missing workers.lease scope or Worker identity does not match workerId"),
      },
    },
  },
  "/workers/{workerId}/heartbeat": {
    post: workerReport({
      operationId: "heartbeatWorker",
      summary: "Report Worker liveness and receive active task state",
      parameters: WORKER_PATH,
      requestBody: body("WorkerHeartbeatRequest", false),
      accepted: answer("Worker heartbeat accepted", "WorkerHeartbeatResponse"),
    }),
  },
  "/workers/{workerId}/tasks/{taskId}/renew": {
    post: workerReport({
      operationId: "renewWorkerTaskLease",
      summary: "Renew an active task lease for the authenticated Worker",
      requestBody: body("WorkerLeaseRenewRequest"),
      accepted: answer("Task lease renewed", "WorkerLeaseRenewResponse"),
      scope: "workers.renew",
    }),
  },
  "/workers/{workerId}/tasks/{taskId}/progress": {
    post: workerReport({
      operationId: "reportWorkerTaskProgress",
      summary: "Report progress for an active task lease",
      requestBody: body("WorkerProgressRequest"),
      accepted: answer("Task progress accepted", "Task"),
    }),
  },
  "/workers/{workerId}/tasks/{taskId}/complete": {
    post: workerReport({
      operationId: "completeWorkerTask",
      summary: "Complete an active task lease",
      requestBody: body("WorkerCompleteRequest"),
      accepted: answer("Task completed", "Task"),
    }),
  },
  "/workers/{workerId}/tasks/{taskId}/fail": {
    post: workerReport({
      operationId: "failWorkerTask",
      summary: "Fail an active task lease",
      requestBody: body("WorkerFailRequest"),
      accepted: answer("Task failure recorded", "Task"),
    }),
  },
  "/workers/{workerId}/tasks/{taskId}/cancelled": {
    post: workerReport({
      operationId: "reportWorkerTaskCancelled",
      summary: "Report a cancelled task result",
      requestBody: body("WorkerCancelledRequest"),
      accepted: answer("Task cancellation recorded", "Task"),
    }),
  },
  "/workers/enroll": {
    post: {
      operationId: "enrollWorker",
      summary: "Enroll a Worker from the trusted Plivora desktop",
      description:
        "Available only to the server-established trusted desktop Principal with workers.register. Client identity, tenant, workspace, and Scope claims are rejected. Initial Worker scopes are fixed by the server to workers.lease, workers.renew, and workers.report.",
      security: [{ DesktopTrustedContext: [] }],
      requestBody: body("WorkerEnrollmentRequest"),
      responses: {
        201: answer(
          "Worker enrolled; plaintext Access and Refresh tokens are returned once",
          "WorkerEnrollmentResponse",
        ),
        400: refusal("Invalid Worker enrollment input"),
        401: UNAUTHENTICATED,
        403: refusal("Non-desktop identity, missing workers.register, or client-controlled claims"),
        409: refusal("Worker is already enrolled"),
      },
    },
  },
};

/**
 * What differs between one report and the next. The security scheme, the refusals and the wording
 * of the description are filled in by `workerReport`.
 */
interface WorkerReport {
  operationId: string;
  summary: string;
  /**
   * Left out for reports on a task. The heartbeat sets it, since its path has no `taskId`.
   */
  parameters?: readonly object[];
  requestBody: object;
  /**
   * A finished answer, as `answer` returns it, that goes under status 200.
   */
  accepted: object;
  /**
   * Renewing sets "workers.renew"; the other reports do without it and get "workers.report".
   */
  scope?: string;
}

/** All that a worker reports is guarded in the same way. */
function workerReport({ accepted, scope = "workers.report", ...report }: WorkerReport) {
  // `accepted` and `scope` were taken out before, so `report` holds what goes into the operation
  // as it is.
  const { operationId, summary, parameters = WORKER_TASK_PATH, requestBody } = report;
  // The scope appears twice, in the description and in the 403 text, and both come from the same
  // parameter. For a progress report that gives "Missing workers.report, mismatched Worker
  // identity, or forbidden client claims".
  return {
    operationId,
    summary,
    description: `Requires a valid Worker Access token with the server-fixed ${scope} scope. The path workerId must exactly match the trusted Worker Principal. Client Actor, Scope, tenant, workspace, API Key, plugin session, and desktop identity claims are rejected.`,
    security: [{ WorkerBearerAuth: [] }],
    parameters,
    requestBody,
    responses: {
      200: accepted,
      401: NOT_A_WORKER,
      403: refusal(`Missing ${scope}, mismatched Worker identity, or forbidden client claims`),
    },
  };
}

function body(schema: SchemaName, required = true): object {
  // `required` tells whether the body itself may be missing, not its members. Lease and heartbeat
  // pass false, as their schemas have no required member, and so a request without a body makes
  // sense.
  return { required, ...json(ref(schema)) };
}

function answer(description: string, schema?: SchemaName, headers: Headers | null = REQUEST_ID): object {
  // Null and undefined differ for `headers`: leaving it out brings the default with the request
  // id, while null drops the member. Without a schema there is no `content`, as for the 204
  // answer. So `answer("OpenAPI document")` gives a description and the request id header, and
  // nothing else.
  return { description, ...(headers && { headers }), ...(schema && json(ref(schema))) };
}

function refusal(description: string): object {
  // Refusals share the Error schema whatever their status, so a client can read them all in one
  // way. Unlike `answer`, this lists no headers.
  return { description, ...json(ref("Error")) };
}

function json(schema: object): object {
  // Returns the `content` member with its wrapper, so that callers can spread it beside
  // `description` or `required`. The schema may be a reference or written in place, as for the
  // body that creates a task.
  return { content: { "application/json": { schema } } };
}
