import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { groupBy } from "../group-by.ts";

type Duplicate = Pick<ModelRow, "id" | "name" | "addedAt" | "folder">;

interface DuplicateGroup {
  /** What the design is called at the site that it came from. */
  modelId: string;
  count: number;
  models: Duplicate[];
}

/** The live assets that were imported more than once from the same design. */
export function findSourceDuplicates(db: Database): { duplicates: DuplicateGroup[]; total: number } {
  const rows = db
    .prepare<[], Duplicate & { modelId: string }>(`
      SELECT modelId, id, name, addedAt, folder FROM models
      WHERE deleted = 0 AND modelId IN (
        SELECT modelId FROM models
        WHERE deleted = 0 AND modelId <> ''
        GROUP BY modelId
        HAVING COUNT(*) > 1
      )
      ORDER BY rowid
    `)
    .all();
  const duplicates = [...groupBy(rows, ({ modelId }) => modelId)].map(([modelId, copies]) => {
    return { modelId, count: copies.length, models: copies.map(({ modelId: _, ...asset }) => asset) };
  });
  return { duplicates, total: rows.length - duplicates.length };
}
