import type { Database } from "better-sqlite3";
import { prepared } from "./prepared.ts";

/**
 * For a library that was opened from a copy, the versions that its assets had in it. Their sidecars may know of later
 * changes, which the user can have read. Until then the program goes on by itself, finds files missing for instance, and
 * raises the versions anew: going by these alone, the older state would soon pass for the newer one. The library itself
 * keeps them, since it may be started often before the user gets to that.
 */
const versionsInCopy = new WeakMap<Database, Map<string, number>>();

/** Due when the library is opened. Backups are single files, while a library that was in use has a log beside it. */
export function noteCopiedVersions(db: Database): void {
  if (db.pragma("journal_mode", { simple: true }) !== "wal") db.transaction(storeVersions).immediate(db);
  if (!db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'copied_versions'").get()) return;
  versionsInCopy.set(
    db,
    new Map(db.prepare<[], [string, number]>("SELECT id, version FROM copied_versions").raw().all()),
  );
}

/** The version by which an asset's sidecar is older or newer than its row. */
export function comparableVersion(db: Database, { id, version }: { id: string; version: number | null }): number {
  return versionsInCopy.get(db)?.get(id) ?? version ?? 1;
}

/** Whether the sidecar of an asset may know of changes that the library, opened from a copy, lacks. */
export function mayLackChanges(db: Database, id: string): boolean {
  return versionsInCopy.get(db)?.has(id) ?? false;
}

/** Due when the sidecar of an asset tells nothing that its row lacks: from then on its own version tells. */
export function dropCopiedVersion(db: Database, id: string): void {
  if (versionsInCopy.get(db)?.delete(id)) prepared(db, "DELETE FROM copied_versions WHERE id = ?").run(id);
}

function storeVersions(db: Database): void {
  db.exec(`
    DROP TABLE IF EXISTS copied_versions;
    CREATE TABLE copied_versions (id TEXT PRIMARY KEY, version INTEGER NOT NULL);
    INSERT INTO copied_versions SELECT id, COALESCE(version, 1) FROM models;
  `);
}
