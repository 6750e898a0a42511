import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";

type Duplicate = Pick<ModelRow, "id" | "name" | "addedAt" | "folder">;

export interface DuplicateGroup {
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
  const groups = new Map<string, Duplicate[]>();
  for (const { modelId, ...asset } of rows) groups.set(modelId, [...(groups.get(modelId) ?? []), asset]);
  const duplicates = [...groups].map(([modelId, models]) => ({ modelId, count: models.length, models }));
  return { duplicates, total: rows.length - duplicates.length };
}
