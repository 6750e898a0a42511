/*
 * Turns data of unknown shape into a reader result by finding its most product-like record and
 * trying many shops' names for each field. `readProductObject` leads: it picks the record, has
 * `productFields` read it, and collects pictures from the same record. Prices take a path of their
 * own, in which wrappers are peeled off before the amount is parsed and the currency chosen. Empty
 * fields stay in `fields` but get no entry in `fieldSources`.
 */
import { isPlainRecord } from "../../../common/exact-record.ts";
import { type DataRecord, firstSet, uniqueBy } from "../text/decoded-data.ts";
import { cleanText } from "../text/markup.ts";
import { numberFromPrice } from "../text/price.ts";
import { parsePrice } from "../text/price-text.ts";
import { findPictures, PICTURE_FILE, type PictureSearch } from "./data-pictures.ts";
import { findBestProduct } from "./product-search.ts";
import { emptyRawProduct, fieldSourcesOf, isEmptyValue, type MediaItem, type ReaderResult } from "./reader-result.ts";
import { numberOf, stockStatusOf, tagsOf } from "./shop-values.ts";

const MOST_VARIANTS = 250;
const MOST_ATTRIBUTES = 120;

/**
 * Reads the product that lies anywhere within data of which nothing else is known: what a page has fetched, or what its
 * scripts keep. `rootPath` says where the data was found.
 */
export function readProductObject(
  value: unknown,
  base = "",
  source = "object",
  rootPath = "",
  confidence = 0.75,
): ReaderResult {
  const product = findBestProduct(value);
  if (!product) return emptyRawProduct(source, `No product object found in ${rootPath || source}`);
  const fields = productFields(product);
  // With `rootPath` "__STATE__" the price is noted as "__STATE__.price". The path names the field
  // of the result, not the key it was read from.
  const pathOf = (name: string) => (rootPath ? `${rootPath}.${name}` : name);
  return {
    source,
    fields,
    media: collectImagesFromValue(product, base, source),
    fieldSources: fieldSourcesOf(fields, (name) => ({ source, path: pathOf(name), confidence })),
    warnings: [],
  };
}

export function collectImagesFromValue(value: unknown, base = "", source = "object"): MediaItem[] {
  // The same picture often stands under several names, such as `cover` and `images`; the first one
  // found stays.
  return uniqueBy(findPictures(value, base, source, PICTURES), (picture) => picture.url);
}

const PICTURES: PictureSearch = {
  // A whole address without a picture ending needs one of these words anywhere after the scheme,
  // so a link to a product page isn't taken for a picture. The `s` flag lets the dot cross line
  // breaks.
  isPicture: (text) => PICTURE_FILE.test(text) || /^https?:\/\/.*(?:image|img|photo|cdn)/is.test(text),
  addressKeys: ["url", "src", "imageUrl", "image_url", "contentUrl", "thumbnail", "large", "original"],
  memberWords: /image|gallery|media|picture|photo|thumbnail|cover/i,
};

/**
 * Names are tried in the order written. For `brand` a record's name comes first, then `vendor`,
 * and only then `brand` itself, so a vendor outdoes a brand given as plain text. `stock` uses
 * `??`, which keeps a stock of 0.
 */
function productFields(product: DataRecord) {
  const { price, currency } = parseProductPrice(product);
  return {
    title: cleanText(firstFilled(product.title, product.name, product.productName, product.itemTitle, product.subject)),
    description: cleanText(
      firstFilled(
        product.description,
        product.desc,
        product.detail,
        product.body_html,
        product.bodyHtml,
        product.shortDescription,
      ),
    ),
    sku: cleanText(
      firstSet(product.sku, product.skuId, product.productId, product.productID, product.id, product.handle),
    ),
    brand: cleanText(firstSet(nameOf(product.brand), product.vendor, product.brand, product.manufacturer)),
    category: cleanText(
      firstSet(
        nameOf(product.category),
        product.product_type,
        product.productType,
        product.categoryName,
        product.category,
      ),
    ),
    shopName: cleanText(firstSet(product.shopName, nameOf(product.shop), nameOf(product.seller), product.storeName)),
    price,
    currency: cleanText(firstSet(currency, product.currency, product.priceCurrency)),
    stock: numberOf(product.stock ?? product.quantity ?? product.inventory_quantity),
    stockStatus: cleanText(firstSet(product.availability, product.stockStatus, stockStatusOf(product.available))),
    variants: variantsOf(firstSet(product.variants, product.skus, product.skuList, product.skuInfo)),
    attributes: attributesOf(
      firstSet(product.attributes, product.itemSpecifics, product.specifications, product.options),
    ),
    tags: tagsOf(product.tags),
  };
}

export function parseProductPrice(product: DataRecord): { price?: number; currency?: unknown } {
  // `firstFilled` keeps a price of 0, but passes over "", null and {}: with `price` "" and
  // `salePrice` 8 the result is 8.
  const raw = firstFilled(
    product.price,
    product.salePrice,
    product.currentPrice,
    product.amount,
    product.price_min,
    product.minPrice,
    product.finalPrice,
  );
  // `raw` is kept beside the bare amount, because the currency may stand in the wrapper: { amount:
  // { value: 12 }, currencyCode: "USD" } gives 12 here and USD below.
  const amount = unwrapAmount(raw);
  const { price, currency } =
    typeof amount === "string"
      ? parsePrice(amount)
      : {
          price: numberFromPrice(amount),
          currency: firstSet(product.currency, product.priceCurrency, product.currencyCode),
        };
  // What stands beside the amount decides: "$" can be the dollar of many countries.
  return {
    price,
    currency: isPlainRecord(raw) ? firstSet(raw.currency, raw.currencyCode, raw.priceCurrency) : currency,
  };
}

/** A price can be wrapped more than once: { price: { amount: { value: 12 } } }. */
function unwrapAmount(raw: unknown): unknown {
  let value = raw;
  // A loop rather than recursion, so deep nesting can't overflow the stack. A list gives its first
  // member, so [10, 20] is 10; a record with none of these names gives undefined, which ends the
  // loop.
  while (typeof value === "object" && value !== null) {
    value = isPlainRecord(value)
      ? (value.amount ?? value.value ?? value.price ?? value.currentPrice)
      : (value as unknown[])[0];
  }
  return value;
}

function variantsOf(value: unknown): unknown[] {
  // Variants may be a list or a record keyed by id, and `Object.values` reads both. Text and
  // numbers among them are dropped before the limit is applied, so they take no place.
  const members = typeof value === "object" && value !== null ? Object.values(value) : [];
  return members.filter((member) => typeof member === "object" && member !== null).slice(0, MOST_VARIANTS);
}

export function attributesOf(value: unknown): DataRecord {
  // The record is handed back itself, not a copy: changing the result would change the data that
  // was read.
  if (isPlainRecord(value)) return value;
  if (!Array.isArray(value)) return {};
  // The list is cut before it is filtered, so unusable entries among the first 120 do take up
  // places.
  const pairs = value
    .slice(0, MOST_ATTRIBUTES)
    .filter(isPlainRecord)
    .map(({ name, key, label, title, value, text, nameValue }) => [
      cleanText(firstSet(name, key, label, title)),
      cleanText(firstSet(value, text, nameValue)),
    ]);
  // A pair needs both label and text. When a label comes twice the later pair wins: Color red,
  // then Color blue, gives blue.
  return Object.fromEntries(pairs.filter(([label, text]) => label && text));
}

/**
 * Anything but a record gives undefined, so that the caller's next candidate gets its turn.
 */
function nameOf(value: unknown): unknown {
  return isPlainRecord(value) ? value.name : undefined;
}

/**
 * Differs from `firstSet` in that zero counts as a value, which prices need. Gives undefined if
 * all are empty.
 */
function firstFilled(...values: unknown[]): unknown {
  return values.find((value) => !isEmptyValue(value));
}
