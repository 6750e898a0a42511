import type { Database } from "better-sqlite3";

/**
 * For a library that was opened from a copy, the versions that its assets had in it. Their sidecars may know of later
 * changes, which the user can have read. Until then the program goes on by itself, finds files missing for instance, and
 * raises the versions anew: going by these alone, the older state would soon pass for the newer one.
 */
const versionsInCopy = new WeakMap<Database, Map<string, number>>();

/** Due when the library is opened. Backups are single files, while a library that was in use has a log beside it. */
export function noteCopiedVersions(db: Database): void {
  if (db.pragma("journal_mode", { simple: true }) === "wal") return;
  const versions = db.prepare<[], [string, number]>("SELECT id, COALESCE(version, 1) FROM models").raw().all();
  versionsInCopy.set(db, new Map(versions));
}

/** The version by which an asset's sidecar is older or newer than its row. */
export function comparableVersion(db: Database, { id, version }: { id: string; version: number | null }): number {
  return versionsInCopy.get(db)?.get(id) ?? version ?? 1;
}

/** Due when the sidecar and the row of an asset have become the same: from then on its own version tells. */
export function dropCopiedVersion(db: Database, id: string): void {
  versionsInCopy.get(db)?.delete(id);
}
