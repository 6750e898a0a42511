/*
 * Turns the raw findings of a page into the record that the library stores. Values found in the
 * page come first, then the snapshot and the detected site, then fixed defaults. Numbers, variants
 * and media each pass through a helper of their own, and `compact` finally takes out what is
 * empty.
 */
import { compact } from "../../../common/product/loose-values.ts";
import { PRODUCTPACK_VERSION } from "../../../common/product/product-record.ts";
import type { ProductVariant } from "../../../common/product/product-variants.ts";
import type { PageSnapshot } from "../page-snapshot.ts";
import {
  COLLECTOR_ID,
  COLLECTOR_VERSION,
  isEmptyValue,
  type MediaItem,
  type ReaderResult,
} from "../readers/reader-result.ts";
import type { SiteDetection } from "../readers/site-detection.ts";
import { parseAddress } from "../text/addresses.ts";
import { type DataRecord, uniqueBy } from "../text/decoded-data.ts";
import { describeVariants } from "./collected-variants.ts";

/** A product as the library takes it. What wasn't found isn't there. */
export interface ProductPackRecord {
  /**
   * The version of the record; that of the collector stands in `source`.
   */
  version: string;
  title: string;
  description?: string;
  sku?: string;
  platform?: string;
  platformIntent: string[];
  sourceUrl?: string;
  /**
   * What the fields name, or else the detected site; `platform` is the detected site alone.
   */
  sourcePlatform?: string;
  price?: number;
  currency?: string;
  brand?: string;
  category?: string;
  shopName?: string;
  stock?: number;
  stockStatus?: string;
  attributes?: DataRecord;
  variants?: ProductVariant[];
  logistics?: DataRecord;
  media?: MediaItem[];
  tags: string[];
  source: Record<"plugin" | "version" | "capturedBy" | "captureMethod" | "extractor", string>;
  collectionWarnings?: string[];
}

/**
 * Attachments follow the pictures in one list and share its numbering: after two pictures the
 * first video is "media_3". The site's id and a fixed tag join the tags found, each distinct text
 * once.
 */
export function normalizeToProductPack(
  { fields = {}, media = [], attachments = [], warnings = [] }: Partial<ReaderResult>,
  { siteId }: Partial<SiteDetection>,
  snapshot: PageSnapshot = {},
): ProductPackRecord {
  return compact({
    version: PRODUCTPACK_VERSION,
    title: fields.title || snapshot.title || "Untitled Product",
    description: fields.description,
    sku: fields.sku,
    platform: siteId,
    platformIntent: ["generic"],
    sourceUrl: fields.sourceUrl || snapshot.url,
    sourcePlatform: fields.sourcePlatform || siteId,
    price: finiteNumber(fields.price),
    currency: fields.currency,
    brand: fields.brand,
    category: fields.category,
    shopName: fields.shopName,
    stock: finiteNumber(fields.stock),
    stockStatus: fields.stockStatus,
    attributes: fields.attributes,
    variants: describeVariants(fields.variants),
    logistics: fields.logistics,
    media: [...media, ...attachments].map((item, index) => describeMedia(item, index, siteId)),
    tags: uniqueBy([...listOf(fields.tags), siteId ?? "", "productpack-collected"].map(String), (tag) => tag),
    source: {
      plugin: COLLECTOR_ID,
      version: COLLECTOR_VERSION,
      capturedBy: "plivora",
      captureMethod: "visible_page",
      extractor: `${COLLECTOR_ID}/${siteId}`,
    },
    collectionWarnings: warnings,
  }) as unknown as ProductPackRecord;
}

/**
 * Fills both `url` and `path` from whichever is there. The first item without a role becomes the
 * main picture, later ones gallery pictures. For ".../p/a.jpg?x=1" the name is "a.jpg", since the
 * query isn't part of the path.
 */
function describeMedia(item: MediaItem, index: number, siteId?: string): MediaItem {
  const url = item.url || item.path || "";
  const place = `media_${index + 1}`;
  return {
    id: item.id || place,
    role: item.role || (index === 0 ? "main_image" : "gallery_image"),
    kind: item.kind || (item.role === "video" ? "video" : "image"),
    url,
    path: item.path || url,
    name: item.name || parseAddress(url)?.pathname.split("/").at(-1) || place,
    ...(item.alt && { alt: item.alt }),
    source: item.source || siteId,
  };
}

function finiteNumber(value: unknown): number | undefined {
  // `Number` makes 0 of null and of an empty text, so empty values are taken out first; otherwise
  // an unknown price would look like a price of 0.
  const number = isEmptyValue(value) ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}

/**
 * A single text isn't taken for a list: tags that aren't an array are ignored.
 */
function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
