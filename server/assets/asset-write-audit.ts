import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";

/** A write that the server performed for a caller; only those for plug-ins are recorded. */
export interface PluginAssetWrite {
  actor?: Partial<EventActor> | null;
  operation?: string;
  resource?: string;
  resourceId?: string | number | null;
  before?: unknown;
  after?: unknown;
  metadata?: unknown;
  status?: string;
  error?: unknown;
  /** Epoch milliseconds. */
  startedAt?: number;
}

/** Answers the id of the new audit row, or null when none was written. Never throws. */
export type RecordPluginAssetWrite = (write: PluginAssetWrite) => string | null;

const MAX_ERROR_LENGTH = 2_000;
const MAX_JSON_BYTES = 16_000;
const PREVIEW_LENGTH = 15_000;
const MAX_TEXT_LENGTH = 1_000;
const MAX_DEPTH = 5;
const MAX_ITEMS = 50;
const MAX_KEYS = 80;
const SENSITIVE_KEY = /token|secret|password|api[-_]?key|authorization|cookie|credential/i;

export function createPluginAssetAudit(db: Database): RecordPluginAssetWrite {
  return function recordPluginAssetWrite(write) {
    const { actor, operation = "WRITE", resource = "models", status = "succeeded" } = write;
    if (actor?.type !== "plugin") return null;
    try {
      const id = randomUUID();
      const finishedAt = Date.now();
      const actorId = String(actor.id || "unknown");
      db.prepare(`
        INSERT INTO plugin_asset_audit (
          id, plugin_id, actor_id, operation, resource, resource_id, status, started_at, finished_at,
          before_json, after_json, metadata_json, error_message
        ) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
      `).run(
        id,
        actorId,
        actorId,
        operation,
        resource,
        write.resourceId == null ? null : String(write.resourceId),
        status,
        Number.isFinite(write.startedAt) ? write.startedAt : finishedAt,
        finishedAt,
        toJson(write.before),
        toJson(write.after),
        toJson(write.metadata),
        write.error ? String(write.error).slice(0, MAX_ERROR_LENGTH) : null,
      );
      return id;
    } catch (error) {
      console.warn("[asset-audit] write failed:", (error as Error).message);
      return null;
    }
  };
}

/** The JSON text of a value, without secrets and of bounded size. */
function toJson(value: unknown): string {
  try {
    const json = JSON.stringify(redact(value ?? null));
    if (Buffer.byteLength(json) <= MAX_JSON_BYTES) return json;
    return JSON.stringify({ truncated: true, preview: json.slice(0, PREVIEW_LENGTH) });
  } catch {
    return JSON.stringify({ unavailable: true });
  }
}

/** `parents` are the records and lists that the value lies in. */
function redact(value: unknown, parents: readonly object[] = []): unknown {
  if (value === null || value === undefined || typeof value === "boolean" || typeof value === "number") return value;
  if (typeof value === "string") {
    return value.length > MAX_TEXT_LENGTH ? `${value.slice(0, MAX_TEXT_LENGTH)}…` : value;
  }
  if (parents.length >= MAX_DEPTH) return "[depth-limited]";
  if (typeof value !== "object") return String(value);
  if (parents.includes(value)) return "[circular]";
  return Array.isArray(value) ? redactList(value, [...parents, value]) : redactRecord(value, [...parents, value]);
}

function redactList(list: unknown[], parents: readonly object[]): unknown[] {
  const kept = list.slice(0, MAX_ITEMS).map((item) => redact(item, parents));
  return list.length > MAX_ITEMS ? [...kept, `[${list.length - MAX_ITEMS} more items]`] : kept;
}

function redactRecord(record: object, parents: readonly object[]): object {
  const entries = Object.entries(record);
  const kept = entries
    .slice(0, MAX_KEYS)
    .map(([key, value]) => [key, SENSITIVE_KEY.test(key) ? "[redacted]" : redact(value, parents)]);
  if (entries.length > MAX_KEYS) kept.push(["__truncated", true]);
  return Object.fromEntries(kept);
}
