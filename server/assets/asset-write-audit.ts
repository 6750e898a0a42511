/*
 * Keeps a trail of what plug-ins write to the library, and reads it back. The recorder is bound to
 * a database once and then called after each write with its outcome; values go in as bounded JSON
 * text. The listing filters the same table and parses that text again, so its callers get values
 * under camel-case names.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { loggedJson } from "../core/logged-value.ts";
import { tryParse } from "../db/asset-record.ts";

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

interface AssetWriteRow {
  id: string;
  plugin_id: string;
  operation: string;
  resource: string;
  resource_id: string | null;
  status: string;
  actor_id: string;
  started_at: number;
  finished_at: number;
  before_json: string | null;
  after_json: string | null;
  metadata_json: string | null;
  error_message: string | null;
}

/** Answers the id of the new audit row, or null when none was written. Never throws. */
export type RecordPluginAssetWrite = (write: PluginAssetWrite) => string | null;

const MAX_ERROR_LENGTH = 2_000;
/**
 * A value's JSON may be larger than the preview that replaces it: past the byte limit, only the
 * first 15,000 characters are kept, beside a mark that it was truncated.
 */
const JSON_LIMITS = { maxBytes: 16_000, previewLength: 15_000 };

export function createPluginAssetAudit(db: Database): RecordPluginAssetWrite {
  return function recordPluginAssetWrite(write) {
    const { actor, operation = "WRITE", resource = "models", status = "succeeded" } = write;
    // Stands before the try, so writes of users and those without an actor cost no query and leave
    // no warning.
    if (actor?.type !== "plugin") return null;
    try {
      const id = randomUUID();
      const finishedAt = Date.now();
      // Fills both plugin_id and actor_id, as only plug-ins get this far.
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
      // The write itself has already happened, so a full or locked database must not turn it into
      // a failure for the caller.
      console.warn("[asset-audit] write failed:", (error as Error).message);
      return null;
    }
  };
}

/** The latest writes first; an empty text stands for any. */
export function listPluginAssetWrites(
  db: Database,
  wanted: Record<"pluginId" | "operation" | "resource" | "resourceId" | "status", string> & { limit: number },
) {
  // Each filter passes when its parameter is the empty text or equals the column. A row without a
  // resource_id thus shows up only while resourceId is empty, since a comparison with NULL is
  // never true. Writes that finished in the same millisecond are ordered by rowid, the later
  // insert first.
  return db
    .prepare<object, AssetWriteRow>(`
      SELECT * FROM plugin_asset_audit
      WHERE :pluginId IN ('', plugin_id) AND :operation IN ('', operation) AND :resource IN ('', resource)
        AND :resourceId IN ('', resource_id) AND :status IN ('', status)
      ORDER BY finished_at DESC, rowid DESC
      LIMIT :limit
    `)
    .all(wanted)
    .map((row) => ({
      id: row.id,
      pluginId: row.plugin_id,
      operation: row.operation,
      resource: row.resource,
      resourceId: row.resource_id,
      status: row.status,
      actorId: row.actor_id,
      startedAt: row.started_at,
      finishedAt: row.finished_at,
      before: tryParse<unknown>(row.before_json, null),
      after: tryParse<unknown>(row.after_json, null),
      metadata: tryParse<unknown>(row.metadata_json, null),
      error: row.error_message,
    }));
}
