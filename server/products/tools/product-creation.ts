/*
 * Makes the record of a new product from the given fields, stores it together with its links to
 * other assets, and then reports the change. The order matters: fields are checked before anything
 * is written, asset and links go into one transaction, and audit and event follow once that is
 * done.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { textOf } from "../../../common/product/loose-values.ts";
import { normalizeProductPackProperties, nowIso, PRODUCTPACK_VERSION } from "../../../common/product/product-record.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import { linkAssets } from "../product-asset.ts";
import { requireReadableFields } from "./given-fields.ts";

interface NewProduct {
  title: string;
  sku: string;
  platform: string;
  sourceUrl: string;
  /** Further fields of the product's record. */
  metadata: UnknownRecord;
  /**
   * May name an asset twice, or one that is gone.
   */
  linkedAssetIds: readonly string[];
}

export interface ProductCreationLibrary extends ChangeServices, Pick<AssetServices, "getModelById" | "insertAsset"> {
  db: Database;
  generateModelCode: GenerateModelCode;
}

/**
 * Chinese for "unnamed product pack".
 */
const UNTITLED = "未命名商品包";

/** Makes a product without files of its own, to which assets belong that are there. */
export function createProduct(library: ProductCreationLibrary, product: NewProduct, actor: EventActor) {
  const { db, generateModelCode, getModelById, insertAsset } = library;
  const { sku, platform, sourceUrl, metadata, linkedAssetIds } = product;
  // Throws on a field of the wrong form, so that no half-read product is stored.
  requireReadableFields(metadata);
  const id = randomUUID();
  const name = product.title || UNTITLED;
  const now = nowIso();
  // What the metadata says of its source wins over the defaults here: given { plugin: "collector"
  // }, the plugin stays and captureMethod is filled in as "manual".
  const properties = normalizeProductPackProperties(metadata, {
    title: name,
    sku,
    platform,
    sourceUrl,
    packageId: id,
    now,
    metadata: {
      source: {
        plugin: platform,
        version: PRODUCTPACK_VERSION,
        capturedBy: "plivora",
        captureMethod: "manual",
        extractor: "plivora",
      },
    },
  });
  // Either the asset and its links are all stored or none of them. Immediate takes the write lock
  // at the start, so no other connection can write between the making of the code and the insert.
  const linkedCount = db
    .transaction(() => {
      const known = { id, code: generateModelCode(), name, source: "productpack", assetType: "product", addedAt: now };
      insertAsset({ ...known, sourceUrl, notes: textOf(metadata.notes), tags: properties.tags, properties });
      // The count is of links made, not of ids given, and can be lower.
      return linkAssets(db, id, [...new Set(linkedAssetIds)], { by: "asset.product.create_package", at: now });
    })
    .immediate();
  // There is no "before", as the asset is new.
  recordAssetChange(library, {
    actor,
    id,
    after: { name, assetType: "product", linkedCount },
    sidecarsOf: [id],
    audit: "CREATE",
    pluginAudit: {
      operation: "CREATE_PRODUCT_PACKAGE",
      after: getModelById(id),
      metadata: { linkedCount, platform, sku },
    },
    event: { type: "asset.product.created", payload: { assetId: id, name, linkedCount } },
  });
  // The first change to the product has to name this version.
  return { assetId: id, linkedCount, version: 1 };
}
