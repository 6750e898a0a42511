import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import { findTargetCollection, type TargetCollection } from "../target-collection.ts";

/** The collection that an Eagle library moves into. A new one gets its row only when there is something in it. */
export interface EagleTarget extends TargetCollection {
  exists: boolean;
}

const COLOR = "#6366f1";

/** The collection that the user has chosen, else the one that is called like the library. */
export function chooseEagleTarget(db: Database, requestedId: string, libraryName: string): EagleTarget {
  if (requestedId) return { ...findTargetCollection(db, requestedId), exists: true };
  const namesake = db
    .prepare<[string], TargetCollection>(`
      SELECT id, name FROM collections
      WHERE name = ? COLLATE NOCASE
      ORDER BY rowid
      LIMIT 1
    `)
    .get(libraryName);
  return namesake ? { ...namesake, exists: true } : { id: randomUUID(), name: libraryName, exists: false };
}

export function insertTarget(db: Database, { id, name }: EagleTarget): void {
  db.prepare("INSERT INTO collections (id, name, color, createdAt) VALUES (?, ?, ?, ?)").run(
    id,
    name,
    COLOR,
    new Date().toISOString(),
  );
}
