/*
 * Finds the state that a page embeds as `__NEXT_DATA__` or `window.__NUXT__`, parses it as data
 * and turns its most product-like record into a reader result. `findState` supplies the value,
 * `findBestProduct` picks the record by `STATE_SIGNS`, and fields and pictures are both read from
 * that one record. If either step finds nothing, the result is empty but for a warning that tells
 * which step it was.
 */
import { isPlainRecord } from "../../../common/exact-record.ts";
import { type DataRecord, firstSet, parseJson, parseLooseJson } from "../text/decoded-data.ts";
import { cleanText, scriptContents } from "../text/markup.ts";
import { numberFromPrice } from "../text/price.ts";
import { parsePrice } from "../text/price-text.ts";
import { findPictures, PICTURE_FILE, type PictureSearch } from "./data-pictures.ts";
import { findBestProduct, type ProductSigns } from "./product-search.ts";
import { emptyRawProduct, fieldSourcesOf, isEmptyValue, type ReaderResult } from "./reader-result.ts";

/** Reads the product among the data that a page brings along for its own scripts. None of it is ever run. */
export function readState(markup: string, base = ""): ReaderResult {
  const state = findState(markup);
  if (!state) return emptyRawProduct("state", "No supported page state found");
  const product = findBestProduct(state, STATE_SIGNS);
  if (!product) return emptyRawProduct("state", "No product-like object found in page state");
  const fields = productFields(product);
  return {
    source: "state",
    fields,
    media: findPictures(product, base, "state", PICTURES),
    fieldSources: fieldSourcesOf(
      fields,
      (path) => ({ source: "state", path, confidence: 0.8 }),
      (value) => value !== 0 && !isEmptyValue(value),
    ),
    warnings: [],
  };
}

function findState(markup: string): unknown {
  const [nextData = ""] = scriptContents(markup, "id", "__NEXT_DATA__");
  // The Nuxt literal is looked for only if the first parse gives null or undefined, as with JSON
  // that is missing or broken.
  return parseJson(nextData) ?? parseLooseJson(findNuxtLiteral(markup));
}

/** From the first bracket that is assigned to the last one before the script ends. */
function findNuxtLiteral(markup: string): string {
  // The lookahead leaves the bracket out of the match, so `start` points right at it. A state that
  // is built by a function call has no bracket there and counts as absent.
  const assignment = /window\.__NUXT__\s*=\s*(?=\{)/.exec(markup);
  if (!assignment) return "";
  const start = assignment.index + assignment[0].length;
  // The `g` flag is what makes `exec` heed `lastIndex`. Without it the search would begin at the
  // top of the page and could stop at the end of an earlier script.
  const scriptEnd = /\};?\s*<\/script>/gi;
  scriptEnd.lastIndex = start;
  const end = scriptEnd.exec(markup);
  return end ? markup.slice(start, end.index + 1) : "";
}

/**
 * Each key earns the points of every row it fits, so a name and a price make 4, just enough for
 * `findBestProduct`.
 */
const STATE_SIGNS: ProductSigns = [
  [/title|name/i, 2],
  [/price|amount/i, 2],
  [/image|gallery|media|picture/i, 2],
  [/sku|variant|option/i, 2],
  [/description|detail/i, 1],
];

/**
 * Here any whole http address passes as a picture, with or without a file ending; other text must
 * fit `PICTURE_FILE`.
 */
const PICTURES: PictureSearch = {
  isPicture: (text) => PICTURE_FILE.test(text) || /^https?:\/\//i.test(text),
  addressKeys: ["url", "src", "imageUrl", "thumbnail", "large", "original"],
  memberWords: /image|gallery|media|picture|photo/i,
};

function productFields(product: DataRecord) {
  const { price, currency } = priceOf(product);
  return {
    title: withoutPlaceholder(cleanText(firstSet(product.title, product.name, product.productName))),
    description: withoutPlaceholder(cleanText(firstSet(product.description, product.desc, product.detail))),
    sku: cleanText(firstSet(product.sku, product.skuId, product.productId, product.id)),
    brand: nameOf(product.brand),
    category: nameOf(product.category),
    price,
    currency: cleanText(currency),
    variants: [product.variants, product.skus].find(Array.isArray) ?? [],
  };
}

function priceOf(product: DataRecord): { price?: number; currency?: unknown } {
  // Only null and undefined move on to the next name, so a price of 0 stands even beside a
  // `salePrice`.
  const raw = product.price ?? product.salePrice ?? product.currentPrice ?? product.amount;
  if (typeof raw === "string") return parsePrice(raw);
  return {
    price: numberFromPrice(raw),
    currency: firstSet(product.currency, product.priceCurrency),
  };
}

/** What a page shows as long as its product hasn't arrived. */
const PLACEHOLDER = /^(?:order detail|detail|product details?)$/i;

/**
 * The whole text must be a placeholder: "Product Details" becomes empty, while "Product details of
 * a vase" stays.
 */
function withoutPlaceholder(text: string): string {
  return PLACEHOLDER.test(text) ? "" : text;
}

function nameOf(value: unknown): string {
  return cleanText(firstSet(isPlainRecord(value) && value.name, value));
}
