import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../exact-record.ts";
import { compact, firstText, listOf, normalizeStringArray, numberOf } from "./loose-values.ts";
import { normalizeMediaList, type ProductMediaItem } from "./product-media.ts";
import { normalizeVariants, type ProductVariant } from "./product-variants.ts";

export const PRODUCTPACK_SCHEMA = "com.plivora.productpack";
export const PRODUCTPACK_VERSION = "1.0.0";

/** All that sells a product: the properties of an asset of the type "product", and `product.json` in a package. */
export interface ProductPackRecord {
  schema: string;
  version: string;
  packageId?: string;
  title: string;
  description?: string;
  sku?: string;
  parentSku?: string;
  brand?: string;
  category?: string;
  shopName?: string;
  tags?: string[];
  /** The channel for which the product was made. */
  platform: string;
  platformIntent: string[];
  sourceUrl?: string;
  sourcePlatform: string;
  price?: number;
  currency?: string;
  stock?: number;
  stockStatus?: string;
  attributes?: UnknownRecord;
  variants?: ProductVariant[];
  listings?: unknown[];
  logistics?: ProductLogistics;
  weight?: number;
  dimensions?: string;
  shipsFrom?: string;
  media?: ProductMediaItem[];
  capturedAt: string;
  updatedAt: string;
  source: UnknownRecord;
  [extension: string]: unknown;
}

interface ProductLogistics {
  weightG?: number;
  dimensions?: string;
  shipsFrom?: string;
  packageSize?: string;
  shippingClass?: string;
}

interface RecordOptions {
  title?: unknown;
  sku?: unknown;
  platform?: unknown;
  /** Given but empty, it removes the stored address. */
  sourceUrl?: unknown;
  packageId?: unknown;
  /** When the record was changed; else now. */
  now?: unknown;
  /** Laid over the input. */
  metadata?: unknown;
}

/** What an asset's row says of it, beside the properties. */
interface ProductRow {
  id: string;
  name: string;
  sourceUrl?: string | null;
  addedAt?: string | null;
  properties?: unknown;
}

/** The record of a product as it is stored: by an older release perhaps, or from outside. No time in it changes. */
export function readProductRecord({ id, name, sourceUrl, addedAt, properties }: ProductRow): ProductPackRecord {
  const stored = recordOrEmpty(properties);
  return normalizeProductPackProperties(stored, {
    title: firstText(stored.title, name),
    sourceUrl: firstText(stored.sourceUrl, sourceUrl),
    packageId: id,
    now: firstText(stored.updatedAt, stored.capturedAt, addedAt),
  });
}

/** The one form in which products are read, checked and exchanged. It takes anything, and keeps unknown fields. */
export function normalizeProductPackProperties(input: unknown, options: RecordOptions = {}): ProductPackRecord {
  const [given, metadata] = [recordOrEmpty(input), recordOrEmpty(options.metadata)];
  const stored = { ...given, ...metadata };
  const now = firstText(options.now) ?? nowIso();
  const storedIntent = normalizeStringArray(stored.platformIntent);
  const platform = firstText(options.platform, stored.platform, storedIntent[0]) ?? "manual";
  const logistics = normalizeLogistics(stored.logistics, stored);
  return compact({
    ...stored,
    schema: PRODUCTPACK_SCHEMA,
    version: PRODUCTPACK_VERSION,
    packageId: firstText(options.packageId, stored.packageId),
    title: firstText(options.title, stored.title) ?? "Untitled Product Package",
    description: firstText(stored.description, stored.copy, stored.copyText),
    sku: firstText(options.sku, stored.sku),
    parentSku: firstText(stored.parentSku),
    brand: firstText(stored.brand),
    category: firstText(stored.category),
    shopName: firstText(stored.shopName),
    tags: normalizeStringArray(stored.tags),
    platform,
    platformIntent: normalizeStringArray([...storedIntent, platform]),
    sourceUrl: firstText(options.sourceUrl === undefined ? stored.sourceUrl : options.sourceUrl),
    sourcePlatform: firstText(stored.sourcePlatform) ?? platform,
    price: numberOf(stored.price),
    currency: firstText(stored.currency),
    stock: numberOf(stored.stock),
    stockStatus: firstText(stored.stockStatus),
    attributes: { ...recordOrEmpty(given.attributes), ...recordOrEmpty(metadata.attributes) },
    variants: normalizeVariants(stored.variants),
    listings: listOf(stored.listings),
    logistics,
    weight: logistics.weightG,
    dimensions: logistics.dimensions,
    shipsFrom: logistics.shipsFrom,
    media: normalizeMediaList(stored.media),
    capturedAt: firstText(stored.capturedAt) ?? now,
    updatedAt: now,
    source: describeSource(recordOrEmpty(given.source), recordOrEmpty(metadata.source), platform),
  });
}

/**
 * Older records have these fields at their top level, where they are looked for when the logistics lack them. A map there
 * is none of them: analysed models have their own size, not that of a parcel, under "dimensions".
 */
function normalizeLogistics(value: unknown, record: UnknownRecord = {}): ProductLogistics {
  const logistics = recordOrEmpty(value);
  const textField = (name: string) => firstText(logistics[name] ?? (isPlainRecord(record[name]) ? null : record[name]));
  return compact({
    weightG: numberOf(logistics.weightG ?? logistics.weight ?? record.weightG ?? record.weight),
    dimensions: textField("dimensions"),
    shipsFrom: textField("shipsFrom"),
    packageSize: textField("packageSize"),
    shippingClass: textField("shippingClass"),
  });
}

export function nowIso(): string {
  return new Date().toISOString();
}

/** Who first captured a product stays; how it was captured follows the latest change. */
function describeSource(given: UnknownRecord, metadata: UnknownRecord, platform: string): UnknownRecord {
  return compact({
    ...given,
    ...metadata,
    plugin: firstText(given.plugin, metadata.plugin) ?? platform,
    version: firstText(given.version) ?? PRODUCTPACK_VERSION,
    capturedBy: firstText(given.capturedBy, metadata.capturedBy) ?? "plivora",
  });
}
