import type { Database } from "better-sqlite3";

export interface TargetCollection {
  id: string;
  name: string;
}

const missingCollection = () =>
  Object.assign(new Error("Target collection not found."), { statusCode: 400, code: "COLLECTION_NOT_FOUND" });

/** The collection that the new assets of an import are to join. */
export function findTargetCollection(db: Database, id: string): TargetCollection {
  const collection = db.prepare<[string], TargetCollection>("SELECT id, name FROM collections WHERE id = ?").get(id);
  if (!collection) throw missingCollection();
  return collection;
}
