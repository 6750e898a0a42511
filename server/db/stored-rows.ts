import type { Database } from "better-sqlite3";
import { syncContent } from "../files/disk-sync.ts";

/**
 * Waits until all rows that were stored so far are on the disk. The database itself leaves that for later, and a power
 * failure can take back its last seconds: whoever is told that something is in the library may delete it elsewhere. Never
 * fails, since the rows are there in any case.
 */
export async function syncStoredRows(db: Pick<Database, "name" | "memory">): Promise<void> {
  if (!db.memory) await syncContent([`${db.name}-wal`]).catch(() => {});
}
