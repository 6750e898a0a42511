import type { Database } from "better-sqlite3";
import { readProductRecord } from "../../common/product/product-record.ts";
import { type AssetRecord, type ModelRow, rowToModel } from "../db/asset-record.ts";

/** Everything about one asset; null for one that is gone or in the trash. */
export function readAssetDetail(db: Database, id: string): AssetRecord | null {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ? AND deleted = 0").get(id);
  return row ? rowToAssetWithTags(db, row) : null;
}

/** The full record. Its tags are as the filters know them, in small letters and in order, and products are normalised. */
export function rowToAssetWithTags(db: Database, row: ModelRow): AssetRecord {
  const asset = rowToModel(row);
  return normalizeProductPackOnRead({ ...asset, tags: readTags(db, row.id) ?? asset.tags });
}

function normalizeProductPackOnRead(asset: AssetRecord): AssetRecord {
  if (asset.assetType !== "product" && asset.source !== "productpack") return asset;
  return { ...asset, assetType: "product", properties: readProductRecord(asset) };
}

function readTags(db: Database, id: string): string[] | null {
  try {
    return db.prepare<[string], string>("SELECT tag FROM model_tags WHERE modelId = ? ORDER BY tag").pluck().all(id);
  } catch {
    // The asset's own list says the same, if less tidily.
    return null;
  }
}
