/*
 * Checks the normal form of product records: the defaults, what survives a second pass, how a
 * change is laid over a stored record, and how single fields are read. The cases go through one
 * helper with a fixed time, so whole records can be compared.
 */
import { expect, test } from "vitest";
import { normalizeProductPackProperties } from "./product-record.ts";

const now = "2026-01-02T03:04:05.006Z";
const normalize = (input: unknown, options = {}) => normalizeProductPackProperties(input, { now, ...options });

test("a product of which nothing is known has what every product has, and nothing empty", () => {
  // Empty fields such as tags "" or logistics null are dropped, so each input gives the same
  // record as undefined does.
  for (const input of [undefined, [], "text", { tags: "", attributes: {}, media: [], price: "", logistics: null }]) {
    expect(normalize(input)).toEqual({
      schema: "com.plivora.productpack",
      version: "1.0.0",
      title: "Untitled Product Package",
      platform: "manual",
      platformIntent: ["manual"],
      sourcePlatform: "manual",
      capturedAt: now,
      updatedAt: now,
      source: { plugin: "manual", version: "1.0.0", capturedBy: "plivora" },
    });
  }
});

test("a record in its normal form stays as it is, with the fields that nobody knows", () => {
  const first = normalize({
    bullets: ["bright"],
    title: " Lamp ",
    copyText: "A lamp",
    tags: "red，Red; red\n",
    price: "12.50",
    platform: "etsy",
    platformIntent: ["generic"],
    weight: "250",
    logistics: { shipsFrom: "Wien", colour: "lost" },
    attributes: { size: { width: 3 }, none: null, "": 1 },
    variants: [{ name: "Red", inventory_quantity: "3", featured_image: { src: "r.png" }, barcode: 7 }, { label: "" }],
    media: ["photo.jpg", { url: "https://shop.example/b.png", role: "hero" }],
  });
  // The tags split at the full-width comma, the semicolon and the line feed; the repeated "red"
  // and the empty rest go, while "Red" stays because case counts.
  expect(first).toMatchObject({
    title: "Lamp",
    description: "A lamp",
    tags: ["red", "Red"],
    price: 12.5,
    platformIntent: ["generic", "etsy"],
    logistics: { weightG: 250, shipsFrom: "Wien" },
    weight: 250,
    shipsFrom: "Wien",
    variants: [{ title: "Red", stock: 3, image: "r.png", barcode: 7 }],
    media: [
      { id: "media_1", role: "main_image", kind: "image", path: "photo.jpg", name: "photo.jpg" },
      { id: "media_2", role: "main_image", kind: "image", path: "https://shop.example/b.png", name: "media_2" },
    ],
  });
  // The logistics are built from their five known fields, unlike the record itself, which keeps
  // unknown ones such as bullets.
  expect(first.logistics).not.toHaveProperty("colour");
  // Only empty values are removed: the key "" stays because it holds 1, and none goes because it
  // is null.
  expect(first.attributes).toEqual({ size: { width: 3 }, "": 1 });
  expect(normalize(first)).toEqual(first);
  // The input is spread first, and setting a key again doesn't move it, so given fields keep their
  // places ahead of added ones.
  expect(Object.keys(first).slice(0, 3)).toEqual(["bullets", "title", "copyText"]);
});

test("a change replaces whole fields, but only those attributes that it names, and never who captured it", () => {
  const stored = {
    tags: ["old"],
    attributes: { colour: "red", size: "M" },
    source: { plugin: "collector", captureMethod: "page" },
  };
  const metadata = { tags: ["new"], attributes: { size: "L" }, source: { plugin: "x", captureMethod: "manual" } };
  expect(normalize(stored, { metadata })).toMatchObject({
    tags: ["new"],
    attributes: { colour: "red", size: "L" },
    source: { plugin: "collector", captureMethod: "manual", capturedBy: "plivora" },
  });
});

/**
 * Number reads "12,50" as NaN, so that price is absent, but it turns a single space into 0. An
 * empty sourceUrl option wins over the stored address, while an undefined one leaves it.
 */
const fields = [
  { given: { price: "12,50" }, field: "price", becomes: undefined },
  { given: { price: " " }, field: "price", becomes: 0 },
  { given: { stock: 0 }, field: "stock", becomes: 0 },
  { given: { title: { en: "Lamp" } }, field: "title", becomes: '{"en":"Lamp"}' },
  { given: { sourceUrl: "https://a.example/" }, field: "sourceUrl", becomes: "https://a.example/" },
  { given: { sourceUrl: "https://a.example/" }, options: { sourceUrl: "" }, field: "sourceUrl", becomes: undefined },
  { given: { platformIntent: ["ebay", "etsy"] }, field: "platform", becomes: "ebay" },
];
for (const { given, options, field, becomes } of fields) {
  test(`${JSON.stringify(given)} with ${JSON.stringify(options ?? {})} has the ${field} ${becomes}`, () => {
    expect(normalize(given, options)[field]).toBe(becomes);
  });
}
