/*
 * Builds the `job_queue` table and widens it in steps, with each function changing the open
 * database in place. `createJobQueue` has to come first, because the other steps alter its table
 * and index its columns. Columns go through `addColumns`, which skips those already there, and the
 * indexes use IF NOT EXISTS, so a repeated step finds its schema in place.
 */
import type { Database } from "better-sqlite3";
import { addColumns } from "./schema-steps.ts";

export function createJobQueue(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS job_queue (
      id        INTEGER PRIMARY KEY AUTOINCREMENT,
      type      TEXT NOT NULL,
      modelId   TEXT,
      status    TEXT DEFAULT 'pending',
      priority  INTEGER DEFAULT 0,
      payload   TEXT,
      createdAt TEXT DEFAULT (datetime('now')),
      startedAt TEXT,
      doneAt    TEXT,
      retries   INTEGER DEFAULT 0,
      error     TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_job_status ON job_queue(status, priority DESC);
    CREATE INDEX IF NOT EXISTS idx_job_model ON job_queue(modelId);
  `);
}

export function addJobResult(db: Database): void {
  addColumns(db, "job_queue", { result: "TEXT" });
}

export function addJobProgress(db: Database): void {
  // Rows already queued take the defaults at once, so older jobs count as the local user's and as
  // not cancelled.
  addColumns(db, "job_queue", {
    progress: "TEXT",
    cancelRequested: "INTEGER DEFAULT 0",
    actor_type: "TEXT DEFAULT 'user'",
    actor_id: "TEXT DEFAULT 'local'",
  });
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_job_actor ON job_queue(actor_type, actor_id, createdAt DESC);
    CREATE INDEX IF NOT EXISTS idx_job_task_status ON job_queue(status, createdAt DESC);
  `);
}

export function addJobDurability(db: Database): void {
  // SQLite refuses to add a NOT NULL column without a non-null default, so these definitions carry
  // one. The returned names decide below where the retry count comes from.
  const added = addColumns(db, "job_queue", {
    tenantId: "TEXT NOT NULL DEFAULT 'local'",
    workspaceId: "TEXT NOT NULL DEFAULT 'default'",
    contractVersion: "TEXT NOT NULL DEFAULT 'plivora.batch-tasks.v1'",
    idempotencyKey: "TEXT",
    retryCount: "INTEGER NOT NULL DEFAULT 0 CHECK (retryCount >= 0)",
    maxRetries: "INTEGER NOT NULL DEFAULT 0 CHECK (maxRetries >= 0)",
    nextRetryAt: "TEXT",
    deadLetteredAt: "TEXT",
  });
  // A column that was there before keeps its old definition and may hold NULL or blanks, which
  // these updates replace.
  db.exec(`
    UPDATE job_queue SET tenantId = 'local' WHERE tenantId IS NULL OR trim(tenantId) = '';
    UPDATE job_queue SET workspaceId = 'default' WHERE workspaceId IS NULL OR trim(workspaceId) = '';
    UPDATE job_queue SET contractVersion = 'plivora.batch-tasks.v1'
    WHERE contractVersion IS NULL OR trim(contractVersion) = '';
  `);
  // A count that was there before is the newer one; a new column only holds its default.
  const retryCount = added.includes("retryCount") ? "COALESCE(retries, 0)" : "COALESCE(retryCount, retries, 0)";
  // With a new column, `retries` 2 gives 2 and NULL gives 0. With an older column, `retryCount` 5
  // beside `retries` 2 stays 5.
  db.exec(`UPDATE job_queue SET retryCount = ${retryCount}`);
  // The unique index comes after the updates, so it judges the final scopes. One key may occur
  // again in another workspace, and jobs without a key never collide. Two jobs that already share
  // scope and key make this step throw.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_job_workspace_status
      ON job_queue(tenantId, workspaceId, status, priority DESC, createdAt DESC);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_job_idempotency_scope
      ON job_queue(tenantId, workspaceId, idempotencyKey)
      WHERE idempotencyKey IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_job_retry_schedule
      ON job_queue(tenantId, workspaceId, status, nextRetryAt, priority DESC)
      WHERE nextRetryAt IS NOT NULL AND deadLetteredAt IS NULL;
    CREATE INDEX IF NOT EXISTS idx_job_dead_letter
      ON job_queue(tenantId, workspaceId, deadLetteredAt DESC)
      WHERE deadLetteredAt IS NOT NULL;
  `);
}
