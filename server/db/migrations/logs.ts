/*
 * Creates the `audit_log` and `events` tables, gives events an expiry and deletes events by age.
 * `createEvents` has to run before `addEventExpiry` and `deleteOldEvents`. Times are text, so the
 * indexes and the age limit follow text order.
 */
import type { Database } from "better-sqlite3";
import { addColumns } from "./schema-steps.ts";

export function createAuditLog(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS audit_log (
      id         INTEGER PRIMARY KEY AUTOINCREMENT,
      ts         TEXT NOT NULL DEFAULT (datetime('now')),
      actor      TEXT NOT NULL DEFAULT 'user',
      actorType  TEXT DEFAULT 'user',
      action     TEXT NOT NULL,
      resource   TEXT NOT NULL,
      resourceId TEXT,
      before     TEXT,
      after      TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_audit_ts ON audit_log(ts DESC);
    CREATE INDEX IF NOT EXISTS idx_audit_res ON audit_log(resource, resourceId);
  `);
}

export function createEvents(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS events (
      id        INTEGER PRIMARY KEY AUTOINCREMENT,
      ts        TEXT NOT NULL DEFAULT (datetime('now')),
      type      TEXT NOT NULL,
      actorType TEXT DEFAULT 'user',
      actorId   TEXT,
      payload   TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_ev_type ON events(type, ts DESC);
    CREATE INDEX IF NOT EXISTS idx_ev_ts ON events(ts DESC);
  `);
}

export function addEventExpiry(db: Database): void {
  addColumns(db, "events", { expiresAt: "TEXT" });
  // Events without an expiry stay out of this index; a condition such as `expiresAt < ?` rules out
  // NULL and can therefore use it.
  db.exec("CREATE INDEX IF NOT EXISTS idx_ev_expires ON events(expiresAt) WHERE expiresAt IS NOT NULL");
}

/** Most events carry ISO times, whose "T" sorts behind the blank of SQLite's: the whole day 30 days back is kept. */
export function deleteOldEvents(db: Database): void {
  // At 2026-03-31 12:00:00 the limit is '2026-03-01 12:00:00'. '2026-03-01T00:00:00.000Z' is
  // greater and stays, while '2026-03-01 09:00:00' goes.
  db.exec("DELETE FROM events WHERE ts < datetime('now', '-30 days')");
}
