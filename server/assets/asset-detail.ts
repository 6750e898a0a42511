import type { Database } from "better-sqlite3";
import { type AssetRecord, type ModelRow, rowToModel } from "../db/asset-record.ts";

/** Everything about one asset; null for one that is gone or in the trash. */
export function readAssetDetail(db: Database, id: string): AssetRecord | null {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ? AND deleted = 0").get(id);
  return row ? rowToAssetWithTags(db, row) : null;
}

/** The full record, with the tags as the filters know them: in small letters and in order. */
export function rowToAssetWithTags(db: Database, row: ModelRow): AssetRecord {
  const asset = rowToModel(row);
  return { ...asset, tags: readTags(db, row.id) ?? asset.tags };
}

function readTags(db: Database, id: string): string[] | null {
  try {
    return db.prepare<[string], string>("SELECT tag FROM model_tags WHERE modelId = ? ORDER BY tag").pluck().all(id);
  } catch {
    // The asset's own list says the same, if less tidily.
    return null;
  }
}
