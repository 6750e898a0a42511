/*
 * Turns the product data that a Shopify store hands out into the collector's common result. The
 * address of the data is derived from the page's address; what was fetched from there comes back
 * in the snapshot, where it is checked to be a record before it is read. Product-wide values are
 * preferred for prices and currency, with the variants filling gaps, while stock is told from the
 * first variant alone. Loose input is tolerated throughout: wrong types become empty texts, empty
 * lists or undefined.
 */
import { isPlainRecord } from "../../../common/exact-record.ts";
import { percentDecoded } from "../../../common/percent-decoding.ts";
import type { PageSnapshot } from "../page-snapshot.ts";
import { absolutizeUrl, parseAddress } from "../text/addresses.ts";
import { type DataRecord, firstSet } from "../text/decoded-data.ts";
import { cleanText, textOf } from "../text/markup.ts";
import { emptyRawProduct, fieldSourcesOf, type MediaItem, MOST_MEDIA, type ReaderResult } from "./reader-result.ts";
import { numberOf, stockStatusOf, tagsOf } from "./shop-values.ts";

const SOURCE = "platform-json";
/**
 * Two letters with an optional two-letter region: "en-gb" fits, "collections" does not.
 */
const LANGUAGE = /^[a-z]{2}(?:-[a-z]{2})?$/i;

/** Where a Shopify store hands out a product's data, told from the address of its page; empty for other pages. */
export function buildShopifyProductJsonUrl(pageAddress: string): string {
  const page = parseAddress(pageAddress);
  const segments = page?.pathname.split("/").filter((segment) => segment !== "") ?? [];
  // Without a "products" segment this is -1, and the handle below is then the first segment of the
  // path; the check on the index discards it.
  const products = segments.findIndex((segment) => segment.toLowerCase() === "products");
  const handle = segments[products + 1];
  if (!page || products < 0 || !handle) return "";
  const [first = ""] = segments;
  const name = percentDecoded(handle) ?? handle; // encoded once more, "é" would name another product
  // A language counts only directly before "products". "/en-gb/products/mug" keeps its prefix,
  // while "/collections/cups/products/mug" has "products" at index 2 and loses what stands before
  // it.
  const prefix = products === 1 && LANGUAGE.test(first) ? `/${first}` : "";
  // An ending ".js" goes first, so "mug.js" doesn't become "mug.js.js". Encoding the whole name
  // keeps a slash within it as "%2F", so it can't split the path.
  return `${page.origin}${prefix}/products/${encodeURIComponent(name.replace(/\.js$/i, ""))}.js`;
}

export function readShopifyProductJsonFromSnapshot(snapshot: PageSnapshot): ReaderResult {
  // A snapshot without payloads is treated like one without data, and gives an empty result with
  // no warning.
  const { url, data, error } = snapshot.platformPayloads?.shopifyProductJson ?? {};
  // Relative picture addresses are resolved against the address that the data came from, or the
  // page's when that is empty.
  if (isPlainRecord(data)) return readShopifyProductJson(data, url || snapshot.url);
  return emptyRawProduct(SOURCE, ...(error ? [`Shopify product JSON failed: ${error}`] : []));
}

export function readShopifyProductJson(product: DataRecord, base = ""): ReaderResult {
  const variants = recordsOf(product.variants);
  const [first = {}] = variants;
  // Unreadable prices drop out, so the first entry is the first variant price that could be read,
  // not necessarily that of the first variant.
  const prices = variants.map(({ price }) => normalizeShopifyPrice(price)).filter((price) => price !== undefined);
  // The price chain passes over null and undefined only. A price of 0 is therefore kept, while an
  // unreadable one such as "soon" ends the chain and falls back to the variants' prices.
  const fields = {
    title: cleanText(product.title),
    description: cleanText(firstSet(product.description, product.body_html)),
    sku: cleanText(firstSet(first.sku, first.id, product.handle, product.id)),
    brand: cleanText(product.vendor),
    category: cleanText(product.product_type),
    price: normalizeShopifyPrice(product.price_min ?? product.price ?? first.price) ?? prices[0],
    priceMax: normalizeShopifyPrice(product.price_max) ?? highest(prices),
    currency: cleanText(firstSet(product.currency, first.currency)),
    stock: numberOf(first.inventory_quantity ?? first.quantity),
    stockStatus: stockStatusOf(first.available),
    variants: variants.map((variant) => storeVariant(variant, product)),
    attributes: attributesOf(product.options),
    tags: tagsOf(product.tags),
  };
  return {
    source: SOURCE,
    fields,
    media: mediaOf(product, variants, base),
    fieldSources: fieldSourcesOf(fields, (name) => ({ source: SOURCE, path: `shopify.${name}`, confidence: 0.96 })),
    warnings: [],
  };
}

/** Stores count in cents: only a price with a point, or with a fraction, is written in whole units. */
function normalizeShopifyPrice(value: unknown): number | undefined {
  const amount = numberOf(value);
  // The text has to be examined before the number: "25.00" becomes the integer 25, which the next
  // step would take for cents and turn into 0.25.
  if (amount === undefined || (typeof value === "string" && value.includes("."))) return amount;
  return Number.isInteger(amount) ? amount / 100 : amount;
}

/**
 * The id and the availability are passed on as they came, and the picture's address stays as
 * written; it is made absolute only for the media list.
 */
function storeVariant(variant: DataRecord, product: DataRecord) {
  // Also stands in for the weight when that is absent, unreadable or 0.
  const grams = numberOf(variant.grams);
  return {
    id: variant.id,
    title: cleanText(variant.title),
    sku: cleanText(firstSet(variant.sku, variant.id)),
    price: normalizeShopifyPrice(variant.price),
    available: variant.available,
    option1: cleanText(variant.option1),
    option2: cleanText(variant.option2),
    option3: cleanText(variant.option3),
    image: addressOf(variant.featured_image),
    productId: product.id,
    barcode: cleanText(variant.barcode),
    grams,
    weightG: numberOf(variant.weight) || grams,
  };
}

/** What can be chosen, such as a colour, with all its values. */
function attributesOf(options: unknown): Record<string, string> {
  // An option is a bare name or a record. Without a list of values it keeps its name with an empty
  // text.
  const pairs = (Array.isArray(options) ? options : []).map((option) =>
    isPlainRecord(option)
      ? [cleanText(option.name), Array.isArray(option.values) ? option.values.map(cleanText).join(", ") : ""]
      : [cleanText(option), ""],
  );
  // Nameless options are dropped, and of two with the same name the later one wins.
  return Object.fromEntries(pairs.filter(([label]) => label));
}

/**
 * Order is kept: the product's main picture, its further ones, then those of the variants.
 * Repeated addresses are not removed here.
 */
function mediaOf(product: DataRecord, variants: DataRecord[], base: string): MediaItem[] {
  const images = Array.isArray(product.images) ? product.images : [];
  const found = [
    { image: product.image, role: "main_image" },
    ...images.map((image: unknown) => ({ image, role: "" })),
    ...variants.map((variant) => ({ image: variant.featured_image, role: "variant_image" })),
  ];
  // The limit is applied before addresses are resolved, so entries without a usable picture count
  // towards it, too.
  return found.slice(0, MOST_MEDIA).flatMap(({ image, role }) => {
    const url = absolutizeUrl(addressOf(image), base);
    return url ? [{ url, alt: isPlainRecord(image) ? cleanText(image.alt) : "", role, source: SOURCE }] : [];
  });
}

function addressOf(image: unknown): string {
  return textOf(isPlainRecord(image) ? firstSet(image.src, image.url) : image);
}

/**
 * Anything but a list gives an empty one, which lets callers map over the result and take a
 * default for its first entry.
 */
function recordsOf(value: unknown): DataRecord[] {
  return Array.isArray(value) ? value.filter(isPlainRecord) : [];
}

function highest(prices: readonly number[]): number | undefined {
  // Reducing an empty list without a start value would throw, hence the check.
  return prices.length > 0 ? prices.reduce((most, price) => Math.max(most, price)) : undefined;
}
