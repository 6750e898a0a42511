/*
 * Checks a request for a task, puts it into the queue as one row and announces it. Plug-ins pass
 * additional checks before the request is normalized. With an idempotency key, the insert itself
 * finds out whether the task is there already; if so, the earlier row is compared with the request
 * and answered in place of a new one. Refusals are thrown as failures with a status code and a
 * fixed code for the caller.
 */
import type { Database } from "better-sqlite3";
import { isPlainRecord, nameIsOneOf } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import {
  BATCH_TASK_CONTRACT,
  type BatchTask,
  initialTaskProgress,
  type JobRow,
  normalizeBatchTaskRequest,
  toPublicBatchTask,
} from "./batch-task.ts";
import { readTask } from "./job-queue.ts";
import type { IsPluginReleaseAllowed } from "./next-job.ts";
import { maySeeTask, type TaskAccess } from "./task-access.ts";

/** The request for a task; nothing of it has been checked. */
interface TaskInput {
  type?: unknown;
  payload?: unknown;
  priority?: unknown;
  modelId?: unknown;
}

interface NewTask {
  type: string;
  modelId: string | null;
  priority: number;
  /**
   * JSON text. With a key its members are sorted, since a repeated request is recognized by
   * comparing this text.
   */
  payload: string;
  actorType: string;
  actorId: string;
  tenantId: string;
  workspaceId: string;
  idempotencyKey: string | null;
}

export const TASK_IDEMPOTENCY_KEY_MAX_LENGTH = 128;
/**
 * The first character stands outside the counted part, hence the 1 taken off: 1 + 127 makes 128.
 */
export const TASK_IDEMPOTENCY_KEY_PATTERN = new RegExp(
  `^[A-Za-z0-9][A-Za-z0-9._:-]{0,${TASK_IDEMPOTENCY_KEY_MAX_LENGTH - 1}}$`,
);
const IDEMPOTENCY_KEY_RULE =
  "Idempotency-Key must contain 1-128 ASCII letters, numbers, dots, colons, underscores, or hyphens, and must start with a letter or number.";

const isCredentialName = nameIsOneOf(
  "token apikey accesstoken refreshtoken authorization password secret clientsecret privatekey bearer",
);

const refused = (statusCode: number, code: string, message: string) => new Failure(statusCode, message, { code });
const pluginUnavailable = () =>
  refused(403, "plugin_not_available_in_release", "Plugin is unavailable in this release.");
const typeNotDeclared = (type: string) =>
  refused(403, "task_type_forbidden", `Plugin did not declare task capability: ${type}`);
const holdsCredentials = () =>
  refused(400, "plugin_task_secret_forbidden", "Plugin task payload contains forbidden sensitive data.");
const invalidKey = (message: string) => refused(400, "invalid_idempotency_key", message);
const keyTaken = () =>
  refused(409, "task_idempotency_conflict", "Idempotency key is already associated with a different task request.");

export type TaskCreateService = ReturnType<typeof createTaskCreateService>;

export function createTaskCreateService({
  db,
  emitEvent,
  isPluginReleaseAllowed = () => false,
}: {
  db: Database;
  emitEvent: EmitEvent;
  /**
   * Left out, it refuses every plug-in; other actors aren't asked.
   */
  isPluginReleaseAllowed?: IsPluginReleaseAllowed;
}) {
  return Object.freeze({ createTask });

  /** Puts a task into the queue. A request repeated with its key answers the task of the first time, and adds none. */
  function createTask({
    input,
    access,
    idempotencyKey,
  }: {
    input: TaskInput;
    access: TaskAccess;
    idempotencyKey?: unknown;
  }): BatchTask {
    const { actor, tenantId, workspaceId } = access;
    // Comes before the normalizing, so the checks for plug-ins work on raw input and must cope
    // with any shape.
    if (actor.type === "plugin") requirePluginMayCreate(input, access);
    const { type, modelId, priority, payload, payloadJson } = normalizeBatchTaskRequest(input);
    const key = normalizeTaskIdempotencyKey(idempotencyKey);
    const task: NewTask = {
      type,
      modelId,
      priority,
      payload: key === null ? payloadJson : canonicalJson(payload),
      actorType: actor.type,
      actorId: actor.id,
      tenantId,
      workspaceId,
      idempotencyKey: key,
    };
    const id = insertTask(db, task);
    // A repeated request ends here without an event: no second job was enqueued.
    if (id === null) return toPublicBatchTask(findRepeated(db, task, access));
    emitEvent("job.enqueued", actor.type, actor.id, { jobId: id, type, taskContract: BATCH_TASK_CONTRACT });
    return readTask(db, id);
  }

  function requirePluginMayCreate(input: TaskInput, { actor, taskTypes }: TaskAccess): void {
    // Compared with `true` itself, so that an answer that is merely truthy, such as a promise,
    // doesn't let a plug-in in.
    if (isPluginReleaseAllowed(actor.id) !== true) throw pluginUnavailable();
    // A missing type becomes an empty text and is then looked up among the declared types like any
    // other.
    const type = String(input.type ?? "");
    if (!taskTypes.includes(type)) throw typeNotDeclared(type);
    if (holdsCredentialName(input.payload)) throw holdsCredentials();
  }
}

function normalizeTaskIdempotencyKey(value: unknown): string | null {
  // No key means no protection against repeats: each such request adds a task.
  if (value === undefined || value === null) return null;
  if (typeof value !== "string") throw invalidKey("Idempotency-Key must be a string.");
  if (!TASK_IDEMPOTENCY_KEY_PATTERN.test(value)) throw invalidKey(IDEMPOTENCY_KEY_RULE);
  return value;
}

/** The id of the new task; null when there is one with its key already. */
function insertTask(db: Database, task: NewTask): number | null {
  // Insert and check for the key are one statement, so no other writer can get in between. Rows
  // without a key lie outside the conflict rule and never collide.
  const { changes, lastInsertRowid } = db
    .prepare(`
      INSERT INTO job_queue (
        type, modelId, priority, payload, progress, actor_type, actor_id, tenantId, workspaceId, idempotencyKey
      ) VALUES (
        @type, @modelId, @priority, @payload, @progress, @actorType, @actorId, @tenantId, @workspaceId, @idempotencyKey
      )
      ON CONFLICT (tenantId, workspaceId, idempotencyKey) WHERE idempotencyKey IS NOT NULL DO NOTHING
    `)
    .run({ ...task, progress: JSON.stringify(initialTaskProgress()) });
  // When the insert did nothing, `lastInsertRowid` doesn't belong to this task, so `changes`
  // decides.
  return changes === 1 ? Number(lastInsertRowid) : null;
}

/** The task with this one's key, which must be of the same kind and not hidden from the caller. */
function findRepeated(db: Database, task: NewTask, { actor }: TaskAccess): JobRow {
  // There is a row to find, because the insert has just collided with it.
  const earlier = db
    .prepare<[NewTask], JobRow>(`
      SELECT * FROM job_queue
      WHERE tenantId = @tenantId AND workspaceId = @workspaceId AND idempotencyKey = @idempotencyKey
    `)
    .get(task)!;
  // Priority and `modelId` aren't compared: a repeat that differs only there answers the earlier
  // task as it stands.
  const isSame = earlier.type === task.type && earlier.payload === task.payload;
  // A different request and a hidden task get the same refusal, which doesn't tell the caller
  // which it was.
  if (!isSame || !maySeeTask(actor, earlier)) throw keyTaken();
  return earlier;
}

/** The same text for the same members, in whatever order they came. */
function canonicalJson(payload: object): string {
  // The replacer also gets the nested values, so members are sorted at every depth: `{b: 1, a: 2}`
  // and `{a: 2, b: 1}` both give `{"a":2,"b":1}`. Arrays keep their order, which is part of their
  // meaning.
  return JSON.stringify(payload, (_name, value) => {
    if (!isPlainRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
  });
}

function holdsCredentialName(payload: unknown): boolean {
  // A set's loop also reaches what is added meanwhile. That replaces recursion, so deep nesting
  // can't exhaust the stack, and a part that contains itself doesn't loop for ever.
  const parts = new Set([payload]); // grows while it is gone through, and takes each part once
  for (const part of parts) {
    if (typeof part !== "object" || part === null) continue;
    // An array has only indexes for names, but its members are still gone through: in `{a:
    // [{token: 1}]}` the third part holds the name.
    if (!Array.isArray(part) && Object.keys(part).some(isCredentialName)) return true;
    for (const member of Object.values(part)) parts.add(member);
  }
  return false;
}
