/*
 * Looks through a page's JSON-LD blocks for the first record that resembles a product and maps its
 * members, and those of its first offer, to the common fields. Without such a record the result is
 * empty except for a warning. Texts are cleaned of markup, and a price is taken only when it is a
 * bare amount.
 */
import { isPlainRecord } from "../../../common/exact-record.ts";
import { absolutizeUrl } from "../text/addresses.ts";
import { type DataRecord, firstSet, flattenObject, parseJson } from "../text/decoded-data.ts";
import { cleanText, scriptContents, textOf } from "../text/markup.ts";
import { AMOUNT, numberFromPrice } from "../text/price.ts";
import { emptyRawProduct, fieldSourcesOf, MOST_MEDIA, type ReaderResult } from "./reader-result.ts";

/** Reads the product data that a page holds for search engines. */
export function readJsonLd(markup: string, base = ""): ReaderResult {
  const product = findProduct(markup);
  if (!product) return emptyRawProduct("jsonld", "No schema.org Product JSON-LD found");
  const offer = firstOffer(product.offers);
  // The price falls through to lowPrice and then highPrice only when a member is null or absent: 0
  // is kept as a price, and an empty text ends the search without one. The low price of a range
  // from 10.00 to 20.00 gives 10.
  const fields = {
    title: cleanText(product.name),
    description: cleanText(product.description),
    sku: cleanText(firstSet(product.sku, product.mpn, product.productID)),
    brand: cleanText(isPlainRecord(product.brand) ? product.brand.name : product.brand),
    price: amountOf(offer.price ?? offer.lowPrice ?? offer.highPrice),
    currency: cleanText(firstSet(offer.priceCurrency, product.priceCurrency)),
    stockStatus: cleanText(offer.availability),
    category: cleanText(product.category),
  };
  return {
    source: "jsonld",
    fields,
    media: imageAddresses(product.image, base).map((url) => ({ url, source: "jsonld" })),
    fieldSources: fieldSourcesOf(fields, (path) => ({ source: "jsonld", path, confidence: 0.95 })),
    warnings: [],
  };
}

function findProduct(markup: string): DataRecord | undefined {
  for (const content of scriptContents(markup, "type", "application/ld+json")) {
    for (const record of flattenObject(parseJson(content.trim()))) if (isProductLike(record)) return record;
  }
  return undefined;
}

function isProductLike(record: DataRecord): boolean {
  // A fitting type is not required: a record without one counts when it has offers, a sku or an
  // image.
  return /product|offer/i.test(textOf(record["@type"])) || Boolean(firstSet(record.offers, record.sku, record.image));
}

function firstOffer(offers: unknown): DataRecord {
  // Later offers are ignored. An empty list or an offer that is only a text ends as an empty
  // record, so the caller can read its members without a check.
  const offer = Array.isArray(offers) ? offers[0] : offers;
  return isPlainRecord(offer) ? offer : {};
}

/** Only a price that is nothing but a number: whatever stands beside one may say that it is none of this product. */
function amountOf(price: unknown): number | undefined {
  const written = textOf(price).trim();
  // "1.299,00" passes and gives 1299, while "USD 12" gives no price at all.
  return NOTHING_BUT_AMOUNT.test(written) ? numberFromPrice(written) : undefined;
}

/**
 * Tied to both ends of the text, since without that an amount inside a longer text would match.
 */
const NOTHING_BUT_AMOUNT = new RegExp(`^-?${AMOUNT}$`);

function imageAddresses(image: unknown, base: string): string[] {
  // Makes a list of a single image, and leaves a list as it is.
  return [image]
    .flat()
    .slice(0, MOST_MEDIA)
    .map((item) => absolutizeUrl(isPlainRecord(item) ? firstSet(item.url, item.contentUrl) : item, base))
    .filter((address) => address !== "");
}
