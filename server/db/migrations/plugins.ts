/*
 * Creates the tables for what plugins store, the tools they offer, their registration, their
 * sessions and the audit of their API calls. The two steps that add columns need their table
 * first: `createPluginStorage` precedes `addPluginStorageLimits`, and `createPluginRegistry`
 * precedes `addPluginSignatures`. Sessions hang on the registry by a foreign key, whereas stored
 * values, tool specs and audit rows name a plugin without one and outlast its registration.
 */
import type { Database } from "better-sqlite3";
import { addColumns } from "./schema-steps.ts";

export function createPluginStorage(db: Database): void {
  // The key is unique per plugin, so two plugins can use the same one side by side.
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_storage (
      pluginId  TEXT NOT NULL,
      key       TEXT NOT NULL,
      value     TEXT,
      updatedAt TEXT DEFAULT (datetime('now')),
      PRIMARY KEY (pluginId, key)
    )
  `);
}

export function addPluginStorageLimits(db: Database): void {
  // Values already stored start with `byteSize` 0, as nothing here measures them.
  addColumns(db, "plugin_storage", { expiresAt: "TEXT", byteSize: "INTEGER DEFAULT 0" });
  // The second index holds both plugin and size, so a plugin's total can be summed without reading
  // its values.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_ps_expires ON plugin_storage(expiresAt) WHERE expiresAt IS NOT NULL;
    CREATE INDEX IF NOT EXISTS idx_ps_bytesize ON plugin_storage(pluginId, byteSize);
  `);
}

export function createPluginToolSpecs(db: Database): void {
  // A tool name belongs to one plugin at a time, because it alone is the primary key. `updated_at`
  // counts seconds, unlike the text times of the other tables here.
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_tool_specs (
      tool_name  TEXT PRIMARY KEY,
      plugin_id  TEXT NOT NULL,
      spec_json  TEXT NOT NULL,
      updated_at INTEGER NOT NULL DEFAULT (unixepoch())
    )
  `);
}

export function createPluginRegistry(db: Database): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_registry (
      pluginId    TEXT PRIMARY KEY,
      enabled     INTEGER NOT NULL DEFAULT 1,
      lastState   TEXT NOT NULL DEFAULT 'pending',
      lastError   TEXT,
      crashCount  INTEGER NOT NULL DEFAULT 0,
      installedAt TEXT,
      updatedAt   TEXT DEFAULT (datetime('now'))
    );
    CREATE INDEX IF NOT EXISTS idx_plugin_registry_enabled ON plugin_registry(enabled);
  `);
}

export function addPluginSignatures(db: Database): void {
  addColumns(db, "plugin_registry", {
    signatureStatus: "TEXT DEFAULT 'unknown'",
    signatureKeyId: "TEXT",
    packageFingerprint: "TEXT",
    signatureVerifiedAt: "TEXT",
  });
  db.exec("CREATE INDEX IF NOT EXISTS idx_plugin_signature ON plugin_registry(signatureStatus, updatedAt DESC)");
}

export function createPluginSessions(db: Database): void {
  // Deleting a plugin's registry row deletes its sessions. INSERT OR REPLACE on that row counts as
  // a delete too, so an upsert must be used to keep them. The partial index drops revoked sessions
  // but keeps expired ones, so a query for active sessions must still compare `expires_at`.
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_sessions (
      session_id       TEXT PRIMARY KEY,
      plugin_id        TEXT NOT NULL REFERENCES plugin_registry(pluginId) ON DELETE CASCADE,
      token_hash       TEXT NOT NULL UNIQUE,
      security_mode    TEXT NOT NULL DEFAULT 'legacy-trusted',
      permissions_json TEXT NOT NULL,
      task_types_json  TEXT NOT NULL DEFAULT '[]',
      user_id          TEXT NOT NULL DEFAULT 'local',
      workspace_id     TEXT NOT NULL DEFAULT 'default',
      issued_at        TEXT NOT NULL,
      expires_at       TEXT NOT NULL,
      last_seen_at     TEXT NOT NULL,
      revoked_at       TEXT,
      revoke_reason    TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_plugin_session_active ON plugin_sessions(plugin_id, expires_at)
      WHERE revoked_at IS NULL;
    CREATE INDEX IF NOT EXISTS idx_plugin_session_hash ON plugin_sessions(token_hash);
  `);
}

export function createPluginApiAudit(db: Database): void {
  // A call without a known session or plugin can be recorded too, as both columns allow NULL.
  // `created_at` has no default; the writer supplies it, in one format throughout, or the
  // newest-first order breaks.
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_api_audit (
      id                  INTEGER PRIMARY KEY AUTOINCREMENT,
      request_id          TEXT NOT NULL,
      session_id          TEXT,
      plugin_id           TEXT,
      method              TEXT NOT NULL,
      path                TEXT NOT NULL,
      required_permission TEXT,
      decision            TEXT NOT NULL,
      status_code         INTEGER,
      reason              TEXT,
      created_at          TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_plugin_api_audit_plugin ON plugin_api_audit(plugin_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_plugin_api_audit_request ON plugin_api_audit(request_id);
  `);
}
