import { basename } from "node:path";
import type { Database } from "better-sqlite3";

/** The collection that new assets of a folder join when the user has chosen none. */
export function folderCollectionName(folderPath: string): string {
  return basename(folderPath) || "Imported folder";
}

/** The first collection of exactly this name that lies in no other one. */
export function findRootCollection(db: Database, name: string): { id: string; name: string } | undefined {
  return db
    .prepare<[string], { id: string; name: string }>(`
      SELECT id, name FROM collections
      WHERE name = ? AND parentId IS NULL
      ORDER BY rowid
      LIMIT 1
    `)
    .get(name);
}
