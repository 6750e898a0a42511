import type { Database } from "better-sqlite3";
import { firstText, mapOf } from "../../common/product/loose-values.ts";
import { normalizeProductPackProperties } from "../../common/product/product-record.ts";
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

/** The stored properties may come from an older release, or from outside. Reading them changes no time in them. */
function normalizeProductPackOnRead(asset: AssetRecord): AssetRecord {
  if (asset.assetType !== "product" && asset.source !== "productpack") return asset;
  const stored = mapOf(asset.properties);
  const properties = normalizeProductPackProperties(stored, {
    title: firstText(stored.title, asset.name),
    sourceUrl: firstText(stored.sourceUrl, asset.sourceUrl),
    packageId: asset.id,
    now: firstText(stored.updatedAt, stored.capturedAt, asset.addedAt),
  });
  return { ...asset, assetType: "product", properties };
}

function readTags(db: Database, id: string): string[] | null {
  try {
    return db.prepare<[string], string>("SELECT tag FROM model_tags WHERE modelId = ? ORDER BY tag").pluck().all(id);
  } catch {
    // The asset's own list says the same, if less tidily.
    return null;
  }
}
