import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";
import { PRODUCTPACK_SCHEMA, type ProductPackRecord } from "../../common/product/product-record.ts";
import { readAssetDetail } from "../assets/asset-detail.ts";
import { storeRelation } from "../assets/asset-relations.ts";
import type { AssetRecord } from "../db/asset-record.ts";

/** An asset whose properties are a product's record. */
export interface ProductAsset extends AssetRecord {
  properties: ProductPackRecord;
}

/** An asset that belongs to a product. */
export interface ProductLink {
  assetId: string;
  /** Null when it is gone or in the trash. */
  asset: AssetRecord | null;
}

export function requireProduct(db: Database, id: string): ProductAsset {
  const asset = readAssetDetail(db, id);
  if (!asset) throw new Failure(404, "Product package not found.");
  if (asset.assetType !== "product") throw new Failure(400, "Asset is not a product package.");
  return asset as ProductAsset;
}

/** In the order in which they were made; the times have only seconds. */
export function readProductLinks(db: Database, productId: string): ProductLink[] {
  return db
    .prepare<[string], string>(`
      SELECT target_asset_id FROM asset_edges
      WHERE source_asset_id = ? AND relation = 'product_asset'
      ORDER BY created_at, rowid
    `)
    .pluck()
    .all(productId)
    .map((assetId) => ({ assetId, asset: readAssetDetail(db, assetId) }));
}

/** Links assets to a product, those of them that are there, and answers how many these are. */
export function linkAssets(
  db: Database,
  productId: string,
  assetIds: readonly string[],
  { relation = "product_asset", by, at }: { relation?: string; by: string; at: string },
): number {
  const findLive = db.prepare("SELECT 1 FROM models WHERE id = ? AND deleted = 0").pluck();
  const targets = assetIds.filter((id) => findLive.get(id));
  const provenance = { source: by, schema: PRODUCTPACK_SCHEMA, at };
  for (const target of targets) storeRelation(db, { source: productId, target, relation, confidence: 1, provenance });
  return targets.length;
}

export function readLinkedAssets(db: Database, productId: string): AssetRecord[] {
  return readProductLinks(db, productId).flatMap(({ asset }) => asset ?? []);
}
