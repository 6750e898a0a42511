/*
 * Stores import runs and the items each run works through, and later adds a link from a retry to
 * the run it repeats. The counters of a run are guarded by the table itself, so code that writes
 * progress must satisfy its checks with each statement. createImportRuns has to come before
 * addRetryLineage, which widens its table.
 */
import type { Database } from "better-sqlite3";
import { addColumns } from "./schema-steps.ts";

/**
 * Items go with their run through ON DELETE CASCADE, which SQLite carries out only while foreign
 * keys are switched on for the connection. The asset and collection ids have no such reference, so
 * a run can outlive what it names.
 */
export function createImportRuns(db: Database): void {
  // With total 10 and processed 3, remaining must be 7. Raising processed to 4 alone fails, since
  // 10 - 4 is 6: both columns change in one statement. A new run with total 5 must give remaining
  // 5 too, as the default 0 breaks the check. Positions are unique within a run and default to 0,
  // so just one item may omit its position. Swapping two needs a free position in between, because
  // uniqueness is checked row by row.
  db.exec(`
    CREATE TABLE IF NOT EXISTS import_runs (
      id               TEXT PRIMARY KEY,
      plan_id          TEXT,
      run_version      TEXT NOT NULL DEFAULT 'plivora.import-run.v1',
      plan_version     TEXT NOT NULL DEFAULT 'plivora.import-plan.v1',
      receipt_version  TEXT,
      entrypoint       TEXT NOT NULL,
      actor_type       TEXT NOT NULL DEFAULT 'user',
      actor_id         TEXT NOT NULL DEFAULT 'local',
      operation        TEXT NOT NULL DEFAULT 'create',
      target_asset_id  TEXT,
      grouping_mode    TEXT NOT NULL DEFAULT 'single',
      storage_mode     TEXT,
      collection_id    TEXT,
      status           TEXT NOT NULL DEFAULT 'queued',
      total            INTEGER NOT NULL DEFAULT 0 CHECK (total >= 0),
      processed        INTEGER NOT NULL DEFAULT 0 CHECK (processed >= 0),
      remaining        INTEGER NOT NULL DEFAULT 0 CHECK (remaining >= 0),
      current_item_id  TEXT,
      plan_json        TEXT NOT NULL,
      receipt_json     TEXT,
      error_message    TEXT,
      cancel_requested INTEGER NOT NULL DEFAULT 0,
      created_at       INTEGER NOT NULL DEFAULT (unixepoch()),
      started_at       INTEGER,
      updated_at       INTEGER NOT NULL DEFAULT (unixepoch()),
      finished_at      INTEGER,
      CHECK (processed <= total),
      CHECK (remaining = total - processed)
    );
    CREATE INDEX IF NOT EXISTS idx_import_runs_status ON import_runs(status, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_import_runs_actor ON import_runs(actor_type, actor_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_import_runs_plan ON import_runs(plan_id, created_at DESC);

    CREATE TABLE IF NOT EXISTS import_items (
      run_id            TEXT NOT NULL REFERENCES import_runs(id) ON DELETE CASCADE,
      item_id           TEXT NOT NULL,
      position          INTEGER NOT NULL DEFAULT 0 CHECK (position >= 0),
      display_name      TEXT NOT NULL,
      source_kind       TEXT NOT NULL,
      source_ref        TEXT,
      file_count        INTEGER NOT NULL DEFAULT 0 CHECK (file_count >= 0),
      status            TEXT NOT NULL DEFAULT 'pending',
      asset_id          TEXT,
      existing_asset_id TEXT,
      reason            TEXT,
      error_message     TEXT,
      created_at        INTEGER NOT NULL DEFAULT (unixepoch()),
      updated_at        INTEGER NOT NULL DEFAULT (unixepoch()),
      PRIMARY KEY (run_id, item_id),
      UNIQUE (run_id, position)
    );
    CREATE INDEX IF NOT EXISTS idx_import_items_status ON import_items(run_id, status, position);
    CREATE INDEX IF NOT EXISTS idx_import_items_asset ON import_items(asset_id) WHERE asset_id IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_import_items_existing ON import_items(existing_asset_id)
      WHERE existing_asset_id IS NOT NULL;
  `);
}

export function addRetryLineage(db: Database): void {
  // Runs that exist already get null, which marks them as no retry. The column has no foreign key,
  // so a retry keeps the id even after the earlier run is deleted.
  addColumns(db, "import_runs", { retry_of_run_id: "TEXT" });
  // Finds the retries of a given run, newest first. Runs that aren't retries take no space in it.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_import_runs_retry ON import_runs(retry_of_run_id, created_at DESC)
    WHERE retry_of_run_id IS NOT NULL
  `);
}
