/*
 * Runs products through the real channel rules and compares score, status, issues and picture
 * count. Most tests go through `check`, which normalizes a loose product and fills up the context,
 * so they cover the normalizing and the reading of pictures and variants along with the rules. The
 * expected numbers follow from the weights and the order of the rules, so a change to either shows
 * up here.
 */
import { expect, test } from "vitest";
import { normalizeProductPackProperties } from "../../../common/product/product-record.ts";
import { validateProductPackAll, validateProductPackForPlatform } from "./channel-readiness.ts";
import type { ReadinessContext } from "./readiness-context.ts";

/**
 * With no files and no linked assets there are no pictures, unless a test lays its own context
 * over this one.
 */
const nothing: ReadinessContext = { assetId: "lamp", files: [], linkedAssets: [] };
const pictures = (count: number) => Array.from({ length: count }, (_, index) => ({ name: `${index}.png` }));
const check = (platform: string, product: object, context: Partial<ReadinessContext> = {}) =>
  validateProductPackForPlatform(platform, normalizeProductPackProperties(product), { ...nothing, ...context });

/**
 * Has just what the strictest rules ask: three tags for Etsy, a material, dimensions and an
 * origin. The zeros for price, stock and weight are deliberate, as a rule that took 0 for missing
 * would fail here. The description comes from `copy`.
 */
const lamp = {
  title: "Lamp",
  copy: "A lamp",
  brand: "Plivora",
  category: "Lamps",
  tags: "a,b,c",
  price: 0,
  currency: "EUR",
  sku: "L1",
  stock: 0,
  condition: "new",
  attributes: { material: "PLA" },
  logistics: { weightG: 0, dimensions: "1 x 1", shipsFrom: "Wien" },
};

test("a product that has everything is ready for every channel", () => {
  // Five pictures, because Etsy and Temu ask for that many.
  const results = validateProductPackAll(normalizeProductPackProperties(lamp), { ...nothing, files: pictures(5) });
  const ready = { readiness: 100, status: "ready", imageCount: 5 };
  // The order is that of the rule table. The slice leaves room for channels that are registered
  // after these eight.
  expect(results.map(({ platform }) => platform).slice(0, 8)).toEqual([
    "generic",
    "shopify",
    "etsy",
    "ebay",
    "amazon",
    "tiktok",
    "shopee",
    "temu",
  ]);
  for (const result of results) expect(result).toMatchObject(ready);
});

/**
 * Generic weights add up to 82, so without the SKU it is 76 / 82, or 93. Shopify has 94 and loses
 * 4 for the currency: 90 / 94, or 96. Etsy loses 12 of 100 for the fifth picture, Amazon 12 and 7
 * for brand and logistics. A missing currency or SKU is a mere warning in the first two, hence
 * "needs_work".
 */
const scores = [
  { channel: "generic", lacks: ["sku"], images: 1, readiness: 93, status: "needs_work" },
  { channel: "shopify", lacks: ["currency"], images: 1, readiness: 96, status: "needs_work" },
  { channel: " Etsy ", lacks: [], images: 4, readiness: 88, status: "blocked" },
  { channel: "amazon", lacks: ["brand", "logistics"], images: 4, readiness: 81, status: "blocked" },
];
for (const { channel, lacks, images, ...result } of scores) {
  test(`${channel} gives ${result.readiness} to a product with ${images} pictures and without ${lacks}`, () => {
    const product = Object.fromEntries(Object.entries(lamp).filter(([field]) => !lacks.includes(field)));
    expect(check(channel, product, { files: pictures(images) })).toMatchObject(result);
  });
}

test("an empty product lacks everything, and an unknown channel asks what the general one does", () => {
  // The seven errors are the required rules of the general channel, and the one warning is the
  // SKU. The title is among them although normalizing may put a placeholder there, since a
  // placeholder doesn't count.
  const { errors, ...result } = check("MyStore", {});
  expect(result).toMatchObject({
    platform: "generic",
    readiness: 0,
    status: "blocked",
    issueCounts: { error: 7, warning: 1, suggestion: 0 },
    requestedPlatform: "mystore",
    validationPlatform: "generic",
    fallback: true,
    fallbackReason: "unknown_channel",
  });
  expect(errors.map(({ target }) => `${target.kind} ${target.field}`)).toEqual([
    "field title",
    "field description",
    "media main_image",
    "media image_count",
    "field price",
    "field currency",
    "field weightG",
  ]);
});

test("a picture counts once, with the role that the product gives it, and only when it is there", () => {
  // The first entry finds the product's own file by its local name. The second is a picture of the
  // same name that belongs to the linked asset, so it counts separately. No file matches the
  // third, and the .stl file is no picture: that makes two.
  const media = [
    { assetId: "lamp", localName: "x_photo.png", role: "size_chart" },
    { assetId: "bulb", name: "photo.png", role: "main_image" },
    { assetId: "bulb", name: "gone.png" },
  ];
  const files = [{ name: "photo.png", localName: "x_photo.png" }, { name: "lamp.stl" }];
  const linkedAssets = [{ id: "bulb", files: [{ name: "photo.png" }] }];
  const hasMainImage = (context: Partial<ReadinessContext>) =>
    !check("generic", { media }, context).errors.some(({ field }) => field === "main_image");
  expect(check("generic", { media }, { files, linkedAssets }).imageCount).toBe(2);
  expect(hasMainImage({ files, linkedAssets })).toBe(true);
  // Without the linked asset the bulb's picture isn't there, and its role of main image goes with
  // it. The one that is left is a size chart.
  expect(hasMainImage({ files })).toBe(false);
});

test("each variant is checked, and its issues lead to it", () => {
  // "A1" and "a1" clash because SKUs are compared without regard to case, and both variants get
  // the issue. The third has neither title nor SKU and is named by its position, counted from 1,
  // while the field paths count from 0.
  const variants = [
    { sku: "A1", price: -1, stock: 2.5 },
    { title: "Red", sku: "a1", price: 1, stock: 1, image: "red.png" },
    { price: "free", barcode: 1 },
  ];
  // Gives the first variant its picture by SKU. The second names one itself, so the third alone is
  // told to add one.
  const media = [{ role: "variant_image", variantSku: "A1" }];
  const { errors, warnings, suggestions } = check("generic", { ...lamp, variants, media }, { files: pictures(1) });
  expect(errors.map(({ field, message }) => `${field}: ${message}`)).toEqual([
    "variants.0.price_range: Use a non-negative price for A1",
    "variants.0.stock_range: Use a non-negative whole-number stock for A1",
    "variants.0.sku_unique: Use a unique SKU for A1",
    "variants.1.sku_unique: Use a unique SKU for Red",
    "variants.2.price: Add a price for Variant 3",
  ]);
  expect(errors[3]).toMatchObject({
    fixAction: "variant",
    target: { kind: "variant", field: "sku", index: 1, sku: "a1" },
  });
  expect([...warnings, ...suggestions].map(({ field }) => field)).toEqual([
    "variants.2.sku",
    "variants.2.stock",
    "variants.2.image",
  ]);
});

test("of many issues those that are wanted are listed, and all are counted", () => {
  // A variant with nothing but a SKU lacks a price (error), a stock (warning) and a picture
  // (suggestion). With the seven errors and one warning of the empty product itself, that makes
  // 127, 121 and 120.
  const variants = Array.from({ length: 120 }, (_, index) => ({ sku: `${index}` }));
  const first = check("generic", { variants }, { issueLimitPerLevel: 50 });
  expect([first.errors.length, first.warnings.length]).toEqual([50, 50]);
  expect(first.issueCounts).toEqual({ error: 127, warning: 121, suggestion: 120 });
  const issueWindow = { level: "error", offset: 50, limit: 50 } as const;
  const next = check("generic", { variants }, { issueWindow });
  // The product's seven errors come first, so the error at offset 50 is that of variant 43.
  expect(next.errors.map(({ field }) => field)).toEqual(
    Array.from({ length: 50 }, (_, index) => `variants.${index + 43}.price`),
  );
  expect([next.warnings, next.suggestions]).toEqual([[], []]);
});
