import { DEFAULT_LIMIT } from "../../assets/list/model-list.ts";
import { integer, oneOf, ref, string } from "../v1/openapi-schemas.ts";

type Schema = Readonly<Record<string, unknown>>;

interface Operation {
  operationId: string;
  summary: string;
  parameters?: readonly Schema[];
  requestBody?: Schema;
  responses: Readonly<Record<number, Schema>>;
}

const TEXT = string();
const OBJECT: Schema = { type: "object" };
const LIMIT = integer({ default: 50 });
const ID = inPath("id");
const TOOL_NAME = inPath("name");
const LOG_STATES = oneOf("started", "succeeded", "failed", "blocked");

/** What can be changed of an asset. Ratings keep their fractions. */
const EDITABLE = {
  name: TEXT,
  tags: { type: "array", items: TEXT },
  rating: { type: "number", minimum: 0, maximum: 5 },
  notes: TEXT,
};

const SCHEMAS = {
  Model: record({
    id: string({ readOnly: true }),
    ...EDITABLE,
    source: string({ example: "makerworld" }),
    addedAt: string({ format: "date-time", readOnly: true }),
  }),
  BatchTask: record(
    {
      contractVersion: string({ example: "plivora.batch-tasks.v1" }),
      taskId: TEXT,
      type: TEXT,
      status: oneOf("pending", "running", "processing", "cancel_requested", "done", "failed", "cancelled"),
      progress: record({ done: integer(), total: integer({ nullable: true }), percent: { type: "number" } }),
      payload: OBJECT,
      result: { ...OBJECT, nullable: true },
    },
    ["contractVersion", "taskId", "type", "status", "progress"],
  ),
};

/** By path and method. Outside agents read it; no request is checked against it. */
const PATHS: Readonly<Record<string, Readonly<Record<string, Operation>>>> = {
  "/api/models": {
    get: {
      operationId: "searchModels",
      summary: "Search models",
      parameters: inQuery({
        q: { schema: TEXT, description: "Search query (FTS5)" },
        tags: { schema: TEXT, description: "Comma-separated tags" },
        source: { schema: TEXT },
        rating: { schema: integer() },
        limit: { schema: integer({ default: DEFAULT_LIMIT }) },
        offset: { schema: integer({ default: 0 }) },
      }),
      responses: {
        200: answer("Model list", record({ models: { type: "array", items: ref("Model") }, total: integer() })),
      },
    },
    post: {
      operationId: "createModel",
      summary: "Create model",
      requestBody: json(ref("Model")),
      responses: { 201: answer("Created model", ref("Model")) },
    },
  },
  "/api/models/{id}": {
    get: {
      operationId: "getModel",
      summary: "Get model by ID",
      parameters: [ID],
      responses: { 200: answer("Model", ref("Model")) },
    },
    patch: {
      operationId: "updateModel",
      summary: "Update model",
      parameters: [ID],
      requestBody: json(record(EDITABLE)),
      responses: { 200: answer("Updated", ref("Model")) },
    },
    delete: {
      operationId: "deleteModel",
      summary: "Delete model (soft)",
      parameters: [ID],
      responses: { 200: answer("Deleted") },
    },
  },
  "/api/tasks": {
    get: {
      operationId: "listBatchTasks",
      summary: "List durable batch tasks",
      parameters: inQuery({ status: { schema: TEXT }, limit: { schema: integer({ default: 50, maximum: 200 }) } }),
      responses: { 200: answer("Batch task list") },
    },
    post: {
      operationId: "enqueueBatchTask",
      summary: "Enqueue a durable batch task",
      requestBody: {
        required: true,
        ...json(
          record({ type: TEXT, modelId: string({ nullable: true }), priority: integer(), payload: OBJECT }, ["type"]),
        ),
      },
      responses: { 202: answer("Queued task", ref("BatchTask")) },
    },
  },
  "/api/tasks/{id}": {
    get: {
      operationId: "getBatchTask",
      summary: "Get a durable batch task",
      parameters: [ID],
      responses: { 200: answer("Batch task", ref("BatchTask")), 404: answer("Task not found") },
    },
  },
  "/api/tasks/{id}/cancel": {
    post: {
      operationId: "cancelBatchTask",
      summary: "Cancel a durable batch task",
      parameters: [ID],
      responses: {
        200: answer("Cancelled task"),
        202: answer("Cancellation requested"),
        409: answer("Task already finished"),
      },
    },
  },
  "/api/agent/context": {
    get: {
      operationId: "getAgentContext",
      summary: "Get full library context for agents",
      responses: { 200: answer("Library context") },
    },
  },
  "/api/agent/tools": {
    get: {
      operationId: "listAgentTools",
      summary: "List available agent tools",
      responses: { 200: answer("Tool list") },
    },
  },
  "/api/agent/tools/{name}": {
    post: {
      operationId: "executeAgentTool",
      summary: "Execute an agent tool",
      parameters: [TOOL_NAME],
      requestBody: json(OBJECT),
      responses: { 200: answer("Tool result") },
    },
  },
  "/api/agent/tools/{name}/preview": {
    post: {
      operationId: "previewAgentTool",
      summary: "Preview policy and side effects without executing a tool",
      parameters: [TOOL_NAME],
      requestBody: json(OBJECT),
      responses: { 200: answer("Tool preview") },
    },
  },
  "/api/agent/tools/{name}/confirm": {
    post: {
      operationId: "confirmAgentTool",
      summary: "Confirm and execute a pending high-risk agent tool call",
      parameters: [TOOL_NAME],
      requestBody: {
        required: true,
        ...json(record({ confirmationId: TEXT, confirmationToken: TEXT }, ["confirmationId", "confirmationToken"])),
      },
      responses: {
        200: answer("Confirmed tool result"),
        409: answer("Expired or already consumed confirmation"),
      },
    },
  },
  "/api/agent/undo": {
    post: {
      operationId: "undoAgentAction",
      summary: "Undo a supported local Agent model mutation",
      requestBody: { required: true, ...json(record({ auditId: TEXT }, ["auditId"])) },
      responses: { 200: answer("Undo result"), 409: answer("Action is not undoable or was already undone") },
    },
  },
  "/api/agent/tool-logs": {
    get: {
      operationId: "listAgentToolLogs",
      summary: "List redacted Agent and plugin tool logs",
      parameters: inQuery({
        pluginId: { schema: TEXT },
        toolName: { schema: TEXT },
        status: { schema: LOG_STATES },
        limit: { schema: LIMIT },
      }),
      responses: { 200: answer("Redacted tool log entries") },
    },
  },
  "/api/agent/asset-write-audit": {
    get: {
      operationId: "listPluginAssetWrites",
      summary: "List plugin-mediated asset writes",
      parameters: inQuery({
        pluginId: { schema: TEXT },
        operation: { schema: TEXT },
        resource: { schema: TEXT },
        resourceId: { schema: TEXT },
        status: { schema: oneOf("succeeded", "failed") },
        limit: { schema: LIMIT },
      }),
      responses: { 200: answer("Plugin asset write audit entries") },
    },
  },
  "/api/search/nl": {
    post: {
      operationId: "nlSearch",
      summary: "Natural language model search",
      requestBody: json(record({ q: TEXT }, ["q"])),
      responses: { 200: answer("NL search result") },
    },
  },
  "/api/events/stream": {
    get: {
      operationId: "eventStream",
      summary: "SSE event stream",
      responses: {
        200: { description: "Server-Sent Events stream", content: { "text/event-stream": { schema: TEXT } } },
      },
    },
  },
  "/api/workflow/runs": {
    get: {
      operationId: "listWorkflowRuns",
      summary: "List recent Agent workflow runs with progress",
      responses: { 200: answer("Workflow run summaries") },
    },
  },
  "/api/workflow/runs/{id}": {
    get: {
      operationId: "getWorkflowRun",
      summary: "Get an Agent workflow run and step states",
      parameters: [ID],
      responses: { 200: answer("Workflow run status"), 404: answer("Run not found") },
    },
  },
  "/api/workflow/runs/{id}/progress": {
    get: {
      operationId: "getWorkflowProgress",
      summary: "Get current workflow progress snapshot",
      parameters: [ID],
      responses: { 200: answer("Workflow progress"), 404: answer("Run not found") },
    },
  },
  "/api/openapi.json": {
    get: {
      operationId: "getOpenAPI",
      summary: "OpenAPI specification",
      responses: { 200: answer("OpenAPI 3.0 spec") },
    },
  },
};

/** The description of the routes that outside agents use. */
export function createAgentOpenApi(port: number) {
  return {
    openapi: "3.0.0",
    info: { title: "Plivora API", version: "2.0.0", description: "3D Model Asset Library API" },
    servers: [{ url: `http://localhost:${port}`, description: "Plivora Local Server" }],
    security: [{ apiKey: [] }],
    components: {
      securitySchemes: { apiKey: { type: "apiKey", in: "header", name: "X-Api-Key" } },
      schemas: SCHEMAS,
    },
    paths: PATHS,
  };
}

function record(properties: Readonly<Record<string, Schema>>, required?: readonly string[]): Schema {
  return { type: "object", ...(required && { required }), properties };
}

function inPath(name: string): Schema {
  return { name, in: "path", required: true, schema: TEXT };
}

function inQuery(parameters: Readonly<Record<string, { schema: Schema; description?: string }>>): Schema[] {
  return Object.entries(parameters).map(([name, parameter]) => ({ name, in: "query", ...parameter }));
}

function json(schema: Schema): Schema {
  return { content: { "application/json": { schema } } };
}

/** Without a schema any JSON: clients that are made from this would take an answer without content for an empty one. */
function answer(description: string, schema: Schema = {}): Schema {
  return { description, ...json(schema) };
}
