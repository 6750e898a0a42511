/*
 * Lays down the tables in which workers register, announce their capabilities, lease tasks and
 * hold credentials. `createWorkerRegistry` has to run first, since the other steps refer to
 * `worker_registry` or alter it, and the leases and attempts also refer to `job_queue`. With
 * foreign keys enforced, deleting a worker takes its capabilities, leases and credentials along.
 * Most times have no default, so whoever writes a row supplies them.
 */
import type { Database } from "better-sqlite3";
import { addColumns } from "./schema-steps.ts";

export function createWorkerRegistry(db: Database): void {
  // The version is no part of either capability key, so a provider or worker holds one version of
  // a capability, and a new one replaces it. `worker_capabilities` has no foreign key to
  // `capability_registry`, so a worker may announce a capability that isn't listed there.
  db.exec(`
    CREATE TABLE IF NOT EXISTS capability_registry (
      capability    TEXT NOT NULL,
      version       TEXT NOT NULL DEFAULT '1',
      provider_id   TEXT NOT NULL,
      input_schema  TEXT,
      output_schema TEXT,
      resources     TEXT,
      enabled       INTEGER NOT NULL DEFAULT 1,
      created_at    TEXT NOT NULL,
      updated_at    TEXT NOT NULL,
      PRIMARY KEY (capability, provider_id)
    );
    CREATE INDEX IF NOT EXISTS idx_capability_enabled ON capability_registry(capability, enabled);

    CREATE TABLE IF NOT EXISTS worker_registry (
      worker_id       TEXT PRIMARY KEY,
      name            TEXT NOT NULL,
      status          TEXT NOT NULL DEFAULT 'online',
      resources       TEXT,
      max_concurrency INTEGER NOT NULL DEFAULT 1,
      registered_at   TEXT NOT NULL,
      updated_at      TEXT NOT NULL,
      last_heartbeat  TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_worker_heartbeat ON worker_registry(status, last_heartbeat);

    CREATE TABLE IF NOT EXISTS worker_capabilities (
      worker_id   TEXT NOT NULL REFERENCES worker_registry(worker_id) ON DELETE CASCADE,
      capability  TEXT NOT NULL,
      version     TEXT NOT NULL DEFAULT '1',
      concurrency INTEGER NOT NULL DEFAULT 1,
      PRIMARY KEY (worker_id, capability)
    );
    CREATE INDEX IF NOT EXISTS idx_worker_capability ON worker_capabilities(capability, worker_id);
  `);
}

/** An attempt outlives its worker, so only its task is a foreign key. */
export function createTaskLeases(db: Database): void {
  // With `task_id` as the primary key a task has at most one lease, and a second worker's insert
  // fails until the first lease is gone. Attempts are unique by task and number: after attempt 1 a
  // retry has to be recorded as 2. Deleting the task removes both.
  db.exec(`
    CREATE TABLE IF NOT EXISTS task_leases (
      task_id      INTEGER PRIMARY KEY REFERENCES job_queue(id) ON DELETE CASCADE,
      worker_id    TEXT NOT NULL REFERENCES worker_registry(worker_id) ON DELETE CASCADE,
      lease_token  TEXT NOT NULL UNIQUE,
      attempt      INTEGER NOT NULL DEFAULT 1,
      leased_at    TEXT NOT NULL,
      expires_at   TEXT NOT NULL,
      heartbeat_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_task_lease_expiry ON task_leases(expires_at);

    CREATE TABLE IF NOT EXISTS task_attempts (
      id          INTEGER PRIMARY KEY AUTOINCREMENT,
      task_id     INTEGER NOT NULL REFERENCES job_queue(id) ON DELETE CASCADE,
      attempt     INTEGER NOT NULL,
      worker_id   TEXT NOT NULL,
      status      TEXT NOT NULL,
      started_at  TEXT NOT NULL,
      finished_at TEXT,
      error       TEXT,
      UNIQUE (task_id, attempt)
    );
    CREATE INDEX IF NOT EXISTS idx_task_attempt_task ON task_attempts(task_id, attempt DESC);
  `);
}

export function addWorkerScopes(db: Database): void {
  // A column that already exists is left as it is, even without NOT NULL or a default.
  addColumns(db, "worker_registry", {
    tenantId: "TEXT NOT NULL DEFAULT 'local'",
    workspaceId: "TEXT NOT NULL DEFAULT 'default'",
  });
  // Such an older column may hold NULL or blanks: ' ' becomes 'default' here. The index needs both
  // columns, so it comes last.
  db.exec(`
    UPDATE worker_registry SET tenantId = 'local' WHERE tenantId IS NULL OR trim(tenantId) = '';
    UPDATE worker_registry SET workspaceId = 'default' WHERE workspaceId IS NULL OR trim(workspaceId) = '';
    CREATE INDEX IF NOT EXISTS idx_worker_scope ON worker_registry(tenantId, workspaceId, status, last_heartbeat);
  `);
}

/** Tokens of enrolled workers, as digests only; refresh tokens that replace one another form a family. */
export function createWorkerCredentials(db: Database): void {
  // A CHECK also passes when its result is NULL, so the family is tested with IS NOT NULL before
  // `trim`. `json_type` raises an error on malformed text; the CASE asks `json_valid` first, so
  // 'not json' gives 0 and an ordinary CHECK failure. Expiry is compared as text, so both times
  // need the same format; equal ones are refused. A rotation number occurs once per worker and
  // family, so two successors can't both take number 2. Deleting a replacement clears the
  // reference to it and keeps the older token's row.
  db.exec(`
    CREATE TABLE IF NOT EXISTS worker_credentials (
      credential_id             TEXT PRIMARY KEY CHECK (trim(credential_id) != ''),
      worker_id                 TEXT NOT NULL REFERENCES worker_registry(worker_id) ON DELETE CASCADE,
      token_type                TEXT NOT NULL CHECK (token_type IN ('access', 'refresh')),
      token_hash                TEXT NOT NULL UNIQUE
                                CHECK (length(token_hash) = 64 AND token_hash NOT GLOB '*[^0-9a-f]*'),
      hash_algorithm            TEXT NOT NULL DEFAULT 'sha256' CHECK (hash_algorithm = 'sha256'),
      scopes_json               TEXT NOT NULL DEFAULT '[]'
                                CHECK (CASE WHEN json_valid(scopes_json) THEN json_type(scopes_json) = 'array' ELSE 0 END),
      issued_at                 TEXT NOT NULL,
      expires_at                TEXT NOT NULL CHECK (expires_at > issued_at),
      last_used_at              TEXT,
      revoked_at                TEXT,
      revoke_reason             TEXT,
      refresh_family_id         TEXT,
      rotation_counter          INTEGER NOT NULL DEFAULT 0 CHECK (rotation_counter >= 0),
      replaced_by_credential_id TEXT REFERENCES worker_credentials(credential_id) ON DELETE SET NULL,
      CHECK (
        (token_type = 'access' AND refresh_family_id IS NULL AND rotation_counter = 0
          AND replaced_by_credential_id IS NULL)
        OR (token_type = 'refresh' AND refresh_family_id IS NOT NULL AND trim(refresh_family_id) != '')
      ),
      CHECK (revoke_reason IS NULL OR revoked_at IS NOT NULL)
    );
    CREATE INDEX IF NOT EXISTS idx_worker_credential_active
      ON worker_credentials(worker_id, token_type, expires_at)
      WHERE revoked_at IS NULL;
    CREATE UNIQUE INDEX IF NOT EXISTS idx_worker_refresh_rotation
      ON worker_credentials(worker_id, refresh_family_id, rotation_counter)
      WHERE token_type = 'refresh';
    CREATE INDEX IF NOT EXISTS idx_worker_refresh_family
      ON worker_credentials(worker_id, refresh_family_id, rotation_counter DESC)
      WHERE token_type = 'refresh';
    CREATE INDEX IF NOT EXISTS idx_worker_credential_replaced_by
      ON worker_credentials(replaced_by_credential_id)
      WHERE replaced_by_credential_id IS NOT NULL;
  `);
}
