/*
 * Makes the tables in which the assistant keeps its memory, embeddings, approval rules, traces,
 * confirmations and tool logs. The steps don't call one another, and each create step can meet
 * tables that exist already. Only addSuggestionColumns changes a table that isn't made here. Times
 * come in two forms: agent_memory and the embedding tables default to a datetime text, the other
 * defaults are whole seconds from unixepoch(), so the two can't be compared directly.
 */
import type { Database } from "better-sqlite3";
import { addColumns, columnNames } from "./schema-steps.ts";

/**
 * One value for each agent and key. The default sets updatedAt only on insert; an update has to
 * write the new time itself.
 */
export function createAgentMemory(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_memory (
      agentId   TEXT NOT NULL,
      key       TEXT NOT NULL,
      value     TEXT,
      updatedAt TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (agentId, key)
    )
  `);
}

export function createEmbeddings(db: Database): void {
  // The check on id allows a single configuration row. It is seeded with the defaults once, and OR
  // IGNORE keeps changed settings if the step meets them again. Each embedding records its own
  // modelName and dimensions, so vectors made under an earlier configuration can be told from
  // current ones.
  db.exec(`
    CREATE TABLE IF NOT EXISTS embedding_config (
      id         INTEGER PRIMARY KEY CHECK (id = 1),
      modelName  TEXT NOT NULL DEFAULT 'nomic-embed-text',
      modelUrl   TEXT NOT NULL DEFAULT 'http://localhost:11434',
      dimensions INTEGER NOT NULL DEFAULT 768,
      totalCount INTEGER DEFAULT 0,
      updatedAt  TEXT DEFAULT (datetime('now'))
    );
    INSERT OR IGNORE INTO embedding_config (id) VALUES (1);

    CREATE TABLE IF NOT EXISTS model_embeddings (
      modelId    TEXT PRIMARY KEY REFERENCES models(id) ON DELETE CASCADE,
      embedding  BLOB NOT NULL,
      modelName  TEXT NOT NULL,
      dimensions INTEGER NOT NULL,
      updatedAt  TEXT DEFAULT (datetime('now'))
    );
    CREATE INDEX IF NOT EXISTS idx_emb_updated ON model_embeddings(updatedAt);
  `);
}

/**
 * The random id can't prevent duplicates, so the unique index does: a pattern occurs once in each
 * scope. A row that gives only a pattern is global and doesn't approve by itself.
 */
export function createAutonomySettings(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS user_autonomy_settings (
      id           TEXT PRIMARY KEY DEFAULT (lower(hex(randomblob(8)))),
      tool_pattern TEXT NOT NULL,
      risk_level   TEXT NOT NULL DEFAULT 'L2',
      auto_approve INTEGER NOT NULL DEFAULT 0,
      scope        TEXT NOT NULL DEFAULT 'global',
      updated_at   INTEGER NOT NULL DEFAULT (unixepoch())
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_uas_pattern_scope ON user_autonomy_settings(tool_pattern, scope);
  `);
}

/**
 * The primary key makes a second insert under the same idempotency_key fail, so one key has one
 * stored result. The list columns of a trace default to '[]', which lets a reader parse a row that
 * left them out.
 */
export function createWorkflowRecords(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS step_idempotency (
      idempotency_key TEXT PRIMARY KEY,
      result_json     TEXT,
      created_at      INTEGER NOT NULL DEFAULT (unixepoch())
    );

    CREATE TABLE IF NOT EXISTS agent_traces (
      id                   TEXT PRIMARY KEY,
      trigger_type         TEXT,
      trigger_event_ids    TEXT DEFAULT '[]',
      retrieved_memory_ids TEXT DEFAULT '[]',
      policy_decisions     TEXT DEFAULT '[]',
      plugin_calls         TEXT DEFAULT '[]',
      created_version_ids  TEXT DEFAULT '[]',
      user_approvals       TEXT DEFAULT '[]',
      final_state          TEXT,
      created_at           INTEGER NOT NULL DEFAULT (unixepoch())
    );
  `);
}

/** The suggestions' table belongs to the assistant, which makes it with these columns when it first starts. */
export function addSuggestionColumns(db: Database): void {
  // No columns means that there is no table yet. SQLite can't alter a missing table, and the
  // assistant will make it complete.
  if (columnNames(db, "agent_suggestions").length === 0) return;
  // The loop runs over the columns that were really added, so a table that has both logs nothing.
  for (const column of addColumns(db, "agent_suggestions", { impact_json: "TEXT", dismissReason: "TEXT" })) {
    console.log(`[DB] v23: added ${column} to agent_suggestions`);
  }
}

/**
 * expires_at has no default: whoever creates a confirmation must set its end. The table doesn't
 * tie status to confirmed_at and consumed_at, so code that changes one must keep the others in
 * step.
 */
export function createToolConfirmations(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_tool_confirmations (
      id           TEXT PRIMARY KEY,
      token_hash   TEXT NOT NULL,
      tool_name    TEXT NOT NULL,
      args_json    TEXT NOT NULL,
      actor_type   TEXT NOT NULL,
      actor_id     TEXT NOT NULL,
      policy_json  TEXT NOT NULL,
      status       TEXT NOT NULL DEFAULT 'pending',
      created_at   INTEGER NOT NULL DEFAULT (unixepoch()),
      expires_at   INTEGER NOT NULL,
      confirmed_at INTEGER,
      consumed_at  INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_atc_status_expiry ON agent_tool_confirmations(status, expires_at);
    CREATE INDEX IF NOT EXISTS idx_atc_tool ON agent_tool_confirmations(tool_name, created_at DESC);
  `);
}

/**
 * finished_at, duration_ms and the result may be null, so a call can be logged when it starts and
 * completed later. The duration isn't computed here; the writer supplies it.
 */
export function createToolLogs(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS agent_tool_logs (
      id            TEXT PRIMARY KEY,
      call_id       TEXT,
      plugin_id     TEXT,
      tool_name     TEXT NOT NULL,
      actor_type    TEXT NOT NULL,
      actor_id      TEXT NOT NULL,
      risk_level    TEXT,
      status        TEXT NOT NULL,
      started_at    INTEGER NOT NULL,
      finished_at   INTEGER,
      duration_ms   INTEGER,
      args_json     TEXT,
      result_json   TEXT,
      error_message TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_atl_started ON agent_tool_logs(started_at DESC);
    CREATE INDEX IF NOT EXISTS idx_atl_plugin_tool ON agent_tool_logs(plugin_id, tool_name, started_at DESC);
    CREATE INDEX IF NOT EXISTS idx_atl_status ON agent_tool_logs(status, started_at DESC);
  `);
}
