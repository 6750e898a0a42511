/*
 * Builds the two descriptions that go with an exported product: a manifest that names the package
 * and its entry points, and a provenance that tells how the data were captured. Both take id, code
 * and name from the asset and most of the rest from the product record, and pass the result
 * through compact. Neither depends on the other, so they can be built in either order.
 */
import { compact } from "../../../common/product/loose-values.ts";
import {
  PRODUCTPACK_SCHEMA,
  PRODUCTPACK_VERSION,
  type ProductPackRecord,
} from "../../../common/product/product-record.ts";
import type { ProductAsset } from "../product-asset.ts";

export const PRODUCTPACK_MIME_TYPE = "application/vnd.plivora.productpack+zip";

/** What a package says of itself. */
export function buildProductPackManifest(
  asset: ProductAsset,
  { title, sku, platform, platformIntent, sourceUrl, media = [] }: ProductPackRecord,
  { createdAt, linkedAssetCount }: { createdAt: string; linkedAssetCount: number },
) {
  const { id, code, name } = asset;
  return compact({
    schema: PRODUCTPACK_SCHEMA,
    version: PRODUCTPACK_VERSION,
    createdAt,
    package: { id, code, name, title, sku, platform, platformIntent, sourceUrl },
    // Readers know both names for the number of media items.
    counts: { media: media.length, linkedAssets: linkedAssetCount, files: media.length },
    entrypoints: {
      product: "product.json",
      provenance: "provenance.json",
      checksums: "checksums.json",
      checksumsSha256: "checksums.sha256",
    },
    compatibility: { plivoraMinVersion: "0.1.0-beta.1", extension: ".productpack", mimeType: PRODUCTPACK_MIME_TYPE },
  });
}

/** Where a product's data come from. */
export function buildProductPackProvenance(asset: ProductAsset, record: ProductPackRecord, exportedAt: string) {
  // The two addresses prefer opposite sides: the outer sourceUrl takes the record's first, the one
  // in sourceAsset takes the asset's first.
  const { id, code, name, source, addedAt } = asset;
  // Empty text falls through like a missing value: captureMethod "" with method "api" gives "api",
  // and without both it is "manual".
  const { captureMethod, method, extractor, plugin } = record.source;
  return compact({
    exportedAt,
    exporter: "Plivora",
    capturedAt: record.capturedAt,
    captureMethod: captureMethod || method || "manual",
    sourceUrl: record.sourceUrl || asset.sourceUrl,
    extractor: extractor || plugin || "plivora",
    fieldSources: record.fieldSources,
    manualEdited: record.manualEdited ?? false,
    sourceAsset: { id, code, name, source, sourceUrl: asset.sourceUrl || record.sourceUrl, addedAt },
    productSource: record.source,
    notes: record.notes,
  });
}
