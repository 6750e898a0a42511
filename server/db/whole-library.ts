import type { Database } from "better-sqlite3";
import { type ModelRow, rowToModel, type ThinAssetRecord, tryParse } from "./asset-record.ts";

export interface WholeLibrary {
  models: ThinAssetRecord[];
  collections: Record<string, unknown>[];
}

/** Reads every asset, trash included, and every collection at once, for what has to compare them all. */
export function readWholeLibrary(db: Database): WholeLibrary {
  const models = db.prepare<[], ModelRow>("SELECT * FROM models").all();
  const collections = db.prepare<[], { rules: string | null }>("SELECT * FROM collections ORDER BY sortOrder").all();
  return {
    models: models.map((row) => rowToModel(row, { thin: true })),
    collections: collections.map((row) => ({ ...row, rules: tryParse(row.rules, []) })),
  };
}
