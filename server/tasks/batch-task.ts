import { Failure } from "../../common/failure.ts";
import { tryParse } from "../db/asset-record.ts";

export const BATCH_TASK_CONTRACT = "plivora.batch-tasks.v1";
export const BATCH_TASK_MAX_PAYLOAD_BYTES = 256 * 1024;
/** The longest page of a list of tasks. */
export const BATCH_TASK_MAX_LIMIT = 200;

const TASK_TYPE = /^[a-z][a-z0-9_.:-]{0,95}$/i;
const MAX_MODEL_ID_LENGTH = 160;
const MAX_PRIORITY = 100;
const TERMINAL_STATUSES = ["done", "failed", "error", "cancelled"];

/** A row of `job_queue`, where all background work waits. */
export interface JobRow {
  id: number;
  type: string;
  modelId: string | null;
  status: string;
  priority: number | null;
  payload: string | null;
  createdAt: string | null;
  startedAt: string | null;
  doneAt: string | null;
  retries: number | null;
  error: string | null;
  result: string | null;
  progress: string | null;
  cancelRequested: number | null;
  actor_type: string | null;
  actor_id: string | null;
}

/** Writers may add members of their own. */
export interface TaskProgress {
  done?: number;
  /** Null while nobody knows how much there is to do. */
  total?: number | null;
  percent?: number;
  [member: string]: unknown;
}

/** A request for a task, checked. */
export interface TaskRequest {
  contractVersion: typeof BATCH_TASK_CONTRACT;
  type: string;
  modelId: string | null;
  priority: number;
  payload: Record<string, unknown>;
  payloadJson: string;
}

/** A task as callers see it. */
export type BatchTask = ReturnType<typeof toPublicBatchTask>;

const refused = (message: string) => new Failure(400, message);

/** Throws what the caller is told when the request isn't one for a task. */
export function normalizeBatchTaskRequest(input: {
  type?: unknown;
  payload?: unknown;
  priority?: unknown;
  modelId?: unknown;
}): TaskRequest {
  const type = requireType(input.type);
  const payload = requirePayload(input.payload);
  const payloadJson = requirePayloadJson(payload);
  const priority = requirePriority(input.priority);
  const modelId =
    String(input.modelId ?? "")
      .trim()
      .slice(0, MAX_MODEL_ID_LENGTH) || null;
  return { contractVersion: BATCH_TASK_CONTRACT, type, modelId, priority, payload, payloadJson };
}

function requireType(value: unknown): string {
  const type = String(value ?? "").trim();
  if (TASK_TYPE.test(type)) return type;
  throw refused("type must contain 1-96 letters, numbers, dots, colons, underscores, or hyphens.");
}

function requirePayload(value: unknown): Record<string, unknown> {
  const payload = value ?? {};
  if (typeof payload === "object" && !Array.isArray(payload)) return payload as Record<string, unknown>;
  throw refused("payload must be a JSON object.");
}

function requirePayloadJson(payload: Record<string, unknown>): string {
  let json: string | undefined;
  try {
    json = JSON.stringify(payload);
  } catch {
    // such as a payload that holds itself
  }
  if (json === undefined) throw refused("payload must be JSON serializable.");
  if (Buffer.byteLength(json) > BATCH_TASK_MAX_PAYLOAD_BYTES) {
    throw refused("payload exceeds the 256 KiB task limit.");
  }
  return json;
}

function requirePriority(value: unknown): number {
  const priority = Number(value ?? 0);
  if (Number.isInteger(priority) && Math.abs(priority) <= MAX_PRIORITY) return priority;
  throw refused("priority must be an integer between -100 and 100.");
}

/** Of a task that has ended without telling of steps. */
export const WHOLE_PROGRESS: TaskProgress = { done: 1, total: 1, percent: 100 };

export function initialTaskProgress(): TaskProgress {
  return { done: 0, total: null, percent: 0 };
}

/** What a task in that state shows of its progress: an end is always the whole of it. */
export function taskProgressForStatus(status: string, progress?: TaskProgress | null): TaskProgress {
  const known: TaskProgress = typeof progress === "object" ? { ...progress } : {};
  if (isTerminalTaskStatus(status)) return { ...known, done: known.total ?? known.done ?? 0, percent: 100 };
  if (status === "running" && known.percent === undefined) return { ...known, percent: 0 };
  return { ...initialTaskProgress(), ...known };
}

export function isTerminalTaskStatus(status: unknown): boolean {
  return TERMINAL_STATUSES.includes(String(status ?? ""));
}

/** The task of a row. Damaged columns read as empty ones. */
export function toPublicBatchTask(row: JobRow) {
  const status = row.status === "error" ? "failed" : row.status;
  return {
    contractVersion: BATCH_TASK_CONTRACT,
    id: Number(row.id),
    taskId: String(row.id),
    type: row.type,
    modelId: row.modelId || null,
    status,
    priority: Number(row.priority) || 0,
    progress: taskProgressForStatus(status, tryParse<TaskProgress | null>(row.progress, null)),
    payload: tryParse<unknown>(row.payload, {}),
    result: tryParse<unknown>(row.result, null),
    error: row.error || null,
    actor: { type: row.actor_type || "user", id: row.actor_id || "local" },
    createdAt: row.createdAt || null,
    startedAt: row.startedAt || null,
    finishedAt: row.doneAt || null,
    cancelRequested: Boolean(row.cancelRequested),
  };
}
