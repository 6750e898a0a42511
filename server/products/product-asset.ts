import type { Database } from "better-sqlite3";
import { Failure } from "../../common/failure.ts";
import type { ProductPackRecord } from "../../common/product/product-record.ts";
import { readAssetDetail } from "../assets/asset-detail.ts";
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

export function readLinkedAssets(db: Database, productId: string): AssetRecord[] {
  return readProductLinks(db, productId).flatMap(({ asset }) => asset ?? []);
}
