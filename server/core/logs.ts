import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { prepared } from "../db/prepared.ts";

type LogLevel = "info" | "warn" | "error" | "fatal";

/** Notes who changed which record, with the record before and after. Never throws. */
export type AuditLog = (
  actor: Partial<EventActor> | null | undefined,
  action: string,
  resource: string,
  resourceId: string | number | null | undefined,
  before?: unknown,
  after?: unknown,
) => void;

/** Notes an incident of the server. Never throws. */
export type AppLog = (level: LogLevel, msg: string, data?: unknown) => void;

interface AuditRow {
  id: number;
  ts: string;
  actor: string;
  actorType: string | null;
  action: string;
  resource: string;
  resourceId: string | null;
  before: string | null;
  after: string | null;
}

/** The two logs of the library. Writing them takes part in the caller's transaction, and is undone with it. */
export function createLogs(db: Database): { auditLog: AuditLog; appLog: AppLog } {
  return { auditLog, appLog };

  function auditLog(...[actor, action, resource, resourceId, before, after]: Parameters<AuditLog>) {
    try {
      prepared(
        db,
        `
          INSERT INTO audit_log (ts, actor, actorType, action, resource, resourceId, before, after)
          VALUES (?, ?, ?, ?, ?, ?, ?, ?)
        `,
      ).run(
        new Date().toISOString(),
        actor?.id || "user",
        actor?.type || "user",
        action,
        resource,
        resourceId,
        toJson(before),
        toJson(after),
      );
    } catch (error) {
      console.warn("[audit]", (error as Error).message);
    }
  }

  function appLog(...[level, msg, data]: Parameters<AppLog>) {
    try {
      db.prepare("INSERT INTO app_log (ts, level, msg, data) VALUES (?, ?, ?, ?)").run(
        new Date().toISOString(),
        level,
        msg,
        toJson(data),
      );
    } catch {
      // A log that can't be written must not disturb the work that it describes.
    }
    if (level === "error") console.error(`[ERROR] ${msg}`);
  }
}

/** The newest audit rows first, with `before` and `after` as records. */
export function listAuditLog(db: Database, wanted: { resource?: string; resourceId?: string; limit: number }) {
  const conditions = ["1"];
  if (wanted.resource !== undefined) conditions.push("resource = :resource");
  if (wanted.resourceId !== undefined) conditions.push("resourceId = :resourceId");
  const rows = db
    .prepare<unknown[], AuditRow>(`
      SELECT * FROM audit_log
      WHERE ${conditions.join(" AND ")}
      ORDER BY ts DESC, id DESC
      LIMIT :limit
    `)
    .all(wanted);
  return rows.map(toEntry);
}

/** One row of the audit trail, with `before` and `after` as records; undefined when there is none of that id. */
export function findAuditEntry(db: Database, id: string) {
  const row = db.prepare<[string], AuditRow>("SELECT * FROM audit_log WHERE id = ?").get(id);
  return row && toEntry(row);
}

/** The newest rows of the application log, the oldest of them first; a negative limit takes all. */
export function listAppLog(db: Database, wanted: { level?: string; limit: number }): unknown[] {
  const newestFirst = db.prepare(`
    SELECT * FROM app_log
    ${wanted.level === undefined ? "" : "WHERE level = :level"}
    ORDER BY id DESC
    LIMIT :limit
  `);
  return newestFirst.all(wanted).reverse();
}

function toEntry(row: AuditRow) {
  return { ...row, before: fromJson(row.before), after: fromJson(row.after) };
}

function toJson(value: unknown): string | null {
  return value ? JSON.stringify(value) : null;
}

function fromJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? "null");
  } catch {
    return null;
  }
}
