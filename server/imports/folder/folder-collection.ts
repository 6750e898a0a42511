import { randomInt, randomUUID } from "node:crypto";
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

const COLORS = ["#00c270", "#4e9ff5", "#ff9f43", "#c061f7", "#ff6b6b", "#26de81", "#4ecdc4"];

/** Where the assets of an import go, and whether the import has made that collection. */
export interface RootCollection {
  /** Null when the library refuses a new collection: the assets are imported all the same. */
  id: string | null;
  name: string;
  isNew: boolean;
}

export function openRootCollection(db: Database, name: string): RootCollection {
  try {
    const existing = findRootCollection(db, name);
    return existing ? { ...existing, isNew: false } : { id: createRootCollection(db, name), name, isNew: true };
  } catch {
    return { id: null, name, isNew: false };
  }
}

/** Takes a collection back that an import has made for nothing. */
export function removeUnusedCollection(db: Database, { id, isNew }: RootCollection): void {
  if (!isNew) return;
  db.prepare(`
    DELETE FROM collections
    WHERE id = @id
      AND NOT EXISTS (SELECT 1 FROM model_collections WHERE collectionId = @id)
      AND NOT EXISTS (SELECT 1 FROM collections AS inner WHERE inner.parentId = @id)
  `).run({ id });
}

function createRootCollection(db: Database, name: string): string {
  const id = randomUUID();
  db.prepare("INSERT INTO collections (id, name, color, createdAt) VALUES (?, ?, ?, ?)").run(
    id,
    name,
    COLORS[randomInt(COLORS.length)],
    new Date().toISOString(),
  );
  return id;
}
