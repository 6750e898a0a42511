/*
 * Makes a product out of what was read from an independent store's page. The store's own data is
 * laid over the readings first, since the variants taken from the outcome supply pictures and
 * weight. The page's pictures are then filtered and ranked by points, and those of the variants
 * follow behind them. Weight, kind of shop and tag are added last.
 */
import { isPlainRecord } from "../../../common/exact-record.ts";
import type { PageSnapshot } from "../page-snapshot.ts";
import { normalizeMediaUrls } from "../readers/media-addresses.ts";
import { mergeReadResults } from "../readers/merge.ts";
import { type MediaItem, MOST_MEDIA, type ReaderResult } from "../readers/reader-result.ts";
import { numberOf } from "../readers/shop-values.ts";
import { readShopifyProductJsonFromSnapshot } from "../readers/store-product-reader.ts";
import { parseAddress } from "../text/addresses.ts";
import { type DataRecord, firstSet } from "../text/decoded-data.ts";
import { cleanText } from "../text/markup.ts";
import { createAdapter, withAttribute, withOwnMedia, withTag } from "./site-adapter.ts";

/** Reads a shop of its own, whose pages show much besides the product: logos, badges, other products. */
export const collectIndependentStore = createAdapter("independent-store", 0.8, (found, snapshot) => {
  const product = withStoreData(found, snapshot);
  const variants = Array.isArray(product.fields.variants) ? product.fields.variants.filter(isPlainRecord) : [];
  // The variants' pictures aren't scored, so they neither drop out for a low score nor push a
  // picture of the page out of its place.
  const pictures = [
    ...chooseProductMedia(product.media, snapshot.url),
    ...variants.slice(0, MOST_MEDIA).flatMap(pictureOf),
  ];
  const collected = withWeight({ ...product, media: normalizeMediaUrls(pictures, snapshot.url) }, variants);
  return withTag(withAttribute(collected, "ecommerceType", ecommerceType(snapshot)), "independent-store");
});

/**
 * What the store itself says of its product outdoes what its page's scripts keep and fetch. There, prices in cents look
 * like any others, and the products in the cart like the one that the page shows.
 */
function withStoreData(product: ReaderResult, snapshot: PageSnapshot): ReaderResult {
  const { fields, fieldSources, media } = mergeReadResults([readShopifyProductJsonFromSnapshot(snapshot)]);
  // The store's data wins field by field, and what it doesn't name stays as it was read. The
  // sources are merged in the same order, so that each value keeps the source it came from.
  const corrected = {
    ...product,
    fields: { ...product.fields, ...fields },
    fieldSources: { ...product.fieldSources, ...fieldSources },
  };
  return withOwnMedia(corrected, media, snapshot.url);
}

/**
 * Needs no flag for case, because describe gives lower-case text. DRAWING is tested on the address
 * as written and so has one.
 */
const DECORATION =
  /logo|icon|favicon|sprite|payment|klarna|afterpay|paypal|visa|mastercard|amex|social|facebook|instagram|tiktok|youtube|avatar|trust|badge/;
/**
 * The ending counts at the end of the address or before its query or fragment: "a.svg?v=2" is a
 * drawing, "a.svg.png" is not.
 */
const DRAWING = /\.(?:svg|ico)(?:[?#]|$)/i;
/**
 * With "image" in its role, a placeholder that ends in .png gets 3 + 2 - 5 = 0 and stays, while
 * one that ends in .gif gets 3 - 5 = -2 and goes.
 */
const LEAST_SCORE = -1;
const MOST_PICTURES = 80;

/** The pictures that seem to show the product, the likeliest first. */
function chooseProductMedia(media: readonly MediaItem[], pageAddress = ""): MediaItem[] {
  const pageHost = parseAddress(pageAddress)?.hostname.replace(/^www\./, "") ?? "";
  // The index is taken after the filter, so the points for the first place go to the first picture
  // that isn't decoration. The sort is stable, so pictures with equal scores keep the page's
  // order.
  const chosen = media
    .filter((item) => !DECORATION.test(describe(item)) && !DRAWING.test(item.url ?? ""))
    .map((item, index) => ({ item, score: scoreMedia(item, index, pageHost) }))
    .filter(({ score }) => score >= LEAST_SCORE)
    .sort((one, other) => other.score - one.score)
    .slice(0, MOST_PICTURES)
    .map(({ item }) => item);
  const [first, ...others] = chosen;
  // A picture that already has the main role keeps it, even when it isn't the likeliest. Otherwise
  // the first gets the role, on a copy, so the item that was read stays unchanged.
  if (!first || chosen.some(({ role }) => role === "main_image")) return chosen;
  return [{ ...first, role: "main_image" }, ...others];
}

function scoreMedia(item: MediaItem, index: number, pageHost: string): number {
  const text = describe(item);
  const address = item.url?.toLowerCase() ?? "";
  const signs: [isSeen: boolean, points: number][] = [
    [index === 0 || item.role === "main_image", 4],
    [/product|pdp|gallery|hero|variant|sku|main|media|image|cdn\/shop|cdn\.shopify\.com/.test(text), 3],
    [/static|assets|cdn|images/.test(address), 1],
    [pageHost !== "" && address.includes(pageHost), 1],
    [/blank|placeholder|loading|spinner|transparent|pixel/.test(text), -5],
    [/\.(?:jpe?g|png|webp|avif)(?:[?#]|$)/.test(address), 2],
    [/size|dimension|chart/.test(text), 2],
    [/lifestyle|scene|model|room|desk|hand/.test(text), 1],
  ];
  return signs.reduce((score, [isSeen, points]) => score + (isSeen ? points : 0), 0);
}

function describe({ alt, name, role, source, url }: MediaItem): string {
  // join turns missing values into empty text, so no "undefined" gets into what the patterns
  // search.
  return [alt, name, role, source, url].join(" ").toLowerCase();
}

function pictureOf({ image, featured_image: featured, title }: DataRecord): MediaItem[] {
  // An image given as text is taken as the address; otherwise the src of image comes before that
  // of featured_image. The result is a list so that flatMap drops variants without a picture.
  const url = typeof image === "string" ? image : firstSet(sourceOf(image), sourceOf(featured));
  if (typeof url !== "string") return [];
  return [{ url, alt: cleanText(title), role: "variant_image", kind: "image", source: "variant" }];
}

function sourceOf(image: unknown): unknown {
  return isPlainRecord(image) ? image.src : undefined;
}

/** The first weight that a variant names is taken for that of the product. */
function withWeight(product: ReaderResult, variants: readonly DataRecord[]): ReaderResult {
  // A weightG of 0 or none gives way to grams, and variants whose weight isn't a finite number are
  // passed over.
  const weightG = variants.map((variant) => numberOf(variant.weightG || variant.grams)).find(Number.isFinite);
  if (!weightG) return product;
  const source = { source: "adapter", path: "independent-store.variants.weightG", confidence: 0.72 };
  // Other logistics values are kept beside the weight, and a source already noted for logistics
  // stays in place of this one.
  return {
    ...product,
    fields: { ...product.fields, logistics: { ...(product.fields.logistics as object | undefined), weightG } },
    fieldSources: { logistics: source, ...product.fieldSources },
  };
}

function ecommerceType({ html = "", platformPayloads }: PageSnapshot): string {
  // The order decides for a page that names several systems: one with both Shopify and WooCommerce
  // in its markup counts as Shopify.
  if (platformPayloads?.shopifyProductJson?.data || /shopify/i.test(html)) return "shopify";
  if (/woocommerce|wc-product/i.test(html)) return "woocommerce";
  return /bigcommerce|stencil/i.test(html) ? "bigcommerce" : "independent";
}
