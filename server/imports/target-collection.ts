import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";

export interface TargetCollection {
  id: string;
  name: string;
}

const missingCollection = () => new Failure(400, "Target collection not found.", { code: "COLLECTION_NOT_FOUND" });

/** The collection that the new assets of an import are to join. */
export function findTargetCollection(db: Database, id: string): TargetCollection {
  const collection = db.prepare<[string], TargetCollection>("SELECT id, name FROM collections WHERE id = ?").get(id);
  if (!collection) throw missingCollection();
  return collection;
}
