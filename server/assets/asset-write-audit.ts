import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { loggedJson } from "../core/logged-value.ts";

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
const JSON_LIMITS = { maxBytes: 16_000, previewLength: 15_000 };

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
        loggedJson(write.before, JSON_LIMITS),
        loggedJson(write.after, JSON_LIMITS),
        loggedJson(write.metadata, JSON_LIMITS),
        write.error ? String(write.error).slice(0, MAX_ERROR_LENGTH) : null,
      );
      return id;
    } catch (error) {
      console.warn("[asset-audit] write failed:", (error as Error).message);
      return null;
    }
  };
}
