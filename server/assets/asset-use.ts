import type { Database } from "better-sqlite3";

/** Counts that somebody used an asset, and notes when. */
export function countAssetUse(db: Database, id: string): void {
  db.prepare(`
    UPDATE models SET lastAccessedAt = ?, accessCount = COALESCE(accessCount, 0) + 1
    WHERE id = ?
  `).run(new Date().toISOString(), id);
}
