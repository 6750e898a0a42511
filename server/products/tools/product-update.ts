import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { firstText, numberOf, textOf } from "../../../common/product/loose-values.ts";
import { normalizeProductPackProperties, nowIso } from "../../../common/product/product-record.ts";
import { validateProductVariantSchema } from "../../../common/product/product-variants.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { writeAssetFields } from "../../assets/asset-edit.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { Refusal } from "../../assistant/tools/tool-refusal.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { linkAssets } from "../product-asset.ts";
import { clearProductMetadataFields, logisticsAtTopLevel } from "./clearable-fields.ts";
import { invalidVariants, requireReadableFields } from "./given-fields.ts";

interface ProductUpdate {
  /** Fields of the product's record that take the place of the stored ones. */
  metadata: UnknownRecord;
  clearFields: readonly string[];
  /** The version that the editor has read. */
  expectedVersion: unknown;
  linkedAssetIds: readonly string[];
  relation: string;
}

export interface ProductUpdateLibrary extends ChangeServices, Pick<AssetServices, "getModelById" | "syncModelTags"> {
  db: Database;
}

const versionRequired = (currentVersion: number) =>
  new Failure(428, "expectedVersion is required for ProductPack metadata updates.", {
    code: "PRODUCTPACK_VERSION_REQUIRED",
    detail: { currentVersion },
  });
const versionConflict = (detail: { expectedVersion: number; currentVersion: number }) =>
  new Failure(409, "ProductPack was changed by another editor.", { code: "PRODUCTPACK_VERSION_CONFLICT", detail });

/**
 * Changes some fields of a product, and links assets to it. An asset of another type becomes a product by that. Nothing
 * is changed when somebody else has changed the asset since the editor read it.
 */
export function updateProduct(
  library: ProductUpdateLibrary,
  assetId: string,
  update: ProductUpdate,
  actor: EventActor,
) {
  const { db, getModelById } = library;
  const { linkedAssetIds, relation } = update;
  const { asset, fields, linkedCount } = db
    .transaction(() => {
      const asset = getModelById(assetId);
      if (!asset || asset.deleted) throw new Refusal(`Asset "${assetId}" not found`);
      requireVersion(asset, update.expectedVersion);
      const issues = validateProductVariantSchema(update.metadata.variants);
      if (issues.length > 0) throw invalidVariants(issues);
      requireReadableFields(update.metadata);
      const now = nowIso();
      const fields = decideFields(asset, update, now);
      writeAssetFields(library, asset, fields);
      const linkedCount = linkAssets(db, assetId, linkedAssetIds, {
        relation,
        by: "asset.product.upsert_metadata",
        at: now,
      });
      return { asset, fields, linkedCount };
    })
    .immediate();
  recordAssetChange(library, {
    actor,
    id: assetId,
    before: { assetType: asset.assetType, properties_json: JSON.stringify(asset.properties) },
    after: { assetType: fields.assetType, properties_json: fields.properties_json },
    sidecarsOf: [assetId],
    audit: "UPDATE",
    pluginAudit: { operation: "UPSERT_PRODUCT_METADATA", metadata: { linkedAssetIds, relation } },
    event: { type: "asset.product.updated", payload: { assetId, linkedCount } },
  });
  return { assetId, linkedCount, version: asset.version + 1 };
}

function requireVersion({ version: currentVersion }: ThinAssetRecord, expected: unknown): void {
  const expectedVersion = numberOf(expected) ?? 0;
  if (!Number.isInteger(expectedVersion) || expectedVersion < 1) throw versionRequired(currentVersion);
  if (expectedVersion !== currentVersion) throw versionConflict({ expectedVersion, currentVersion });
}

/** Name, address and tags also have columns of their own. They follow the record only when the update is about them. */
function decideFields(asset: ThinAssetRecord, { metadata, clearFields }: ProductUpdate, now: string) {
  const cleared = clearProductMetadataFields(asset.properties, [...clearFields, ...logisticsAtTopLevel(metadata)]);
  const isAbout = (field: string) => Object.hasOwn(metadata, field) || cleared.fields.includes(field);
  const properties = normalizeProductPackProperties(cleared.properties, {
    title: firstText(metadata.title, asset.name),
    sourceUrl: isAbout("sourceUrl") ? textOf(metadata.sourceUrl) : asset.sourceUrl || undefined,
    platform: metadata.platform,
    metadata,
    packageId: asset.id,
    now,
  });
  const { title, sourceUrl = "", tags = [] } = properties;
  return {
    assetType: "product",
    properties_json: JSON.stringify(properties),
    ...(textOf(metadata.title) && { name: title }),
    ...(isAbout("sourceUrl") && { sourceUrl }),
    ...(isAbout("tags") && { tags }),
  };
}
