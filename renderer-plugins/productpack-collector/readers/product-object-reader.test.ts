/*
 * Checks how a product is picked out of data of unknown shape and how differing names, wrapped
 * prices and nested pictures are read from it. Nearly all of it goes through `readProductObject`,
 * with plain objects as input; one test calls the search for pictures directly.
 */
import { expect, test } from "vitest";
import { collectImagesFromValue, readProductObject } from "./product-object-reader.ts";

test("the record that looks most like a product is read, and of equals the first", () => {
  // The page scores 4 for title and price. Vase and Bowl score 6 each, as `images` adds 2, and a
  // later record must score more to replace an earlier one.
  const page = { title: "Shop", price: 0 };
  const products = [
    { name: "Vase", price: 5, images: [] },
    { name: "Bowl", price: 6, images: [] },
  ];
  expect(readProductObject({ page, products }).fields.title).toBe("Vase");
});

test("data without a product says where it was looked for", () => {
  const warnings = ["No product object found in networkCaptures[0]"];
  // Text and null hold no record at all; the last value holds one that scores only 3.
  for (const value of ["plain text", null, { title: "About", description: "", id: 1 }]) {
    expect(readProductObject(value, "", "network-capture", "networkCaptures[0]")).toMatchObject({
      fields: {},
      warnings,
    });
  }
});

// A plain "€12,50" brings its own currency. Within a wrapped price only a currency named beside
// the amount counts, so "$12" stays in CHF, the currency of the product.
test.each([
  { price: "€12,50", amount: 12.5, currency: "EUR" },
  { price: "12,50", amount: 12.5, currency: "CHF" },
  { price: 12, amount: 12, currency: "CHF" },
  { price: { amount: "$12" }, amount: 12, currency: "CHF" },
  { price: { amount: { value: 12 }, currencyCode: "USD" }, amount: 12, currency: "USD" },
  { price: [10, 20], amount: 10, currency: "CHF" },
  { price: { hidden: true }, amount: undefined, currency: "CHF" },
])("the price $price is $amount $currency", ({ price, amount, currency }) => {
  const { fields } = readProductObject({ name: "Vase", price, currency: "CHF" });
  expect([fields.price, fields.currency]).toEqual([amount, currency]);
});

test("shops' many names for the same things are understood", () => {
  // The `skuId` of 0 is passed over for `id`. Of the two attributes named Color the later wins,
  // and the one without a value is dropped.
  const { fields, fieldSources } = readProductObject(
    {
      productName: "<i>Vase</i>",
      bodyHtml: "<p>Tall</p><script>steal()</script>",
      skuId: 0,
      id: 31,
      brand: { name: "Turn" },
      category: { id: 4 },
      seller: { name: "Anna" },
      price: 0,
      quantity: "1,200",
      available: true,
      skuInfo: { a: { size: "S" }, b: "none", c: ["L"] },
      itemSpecifics: [{ name: "Color", value: "red" }, { label: "Color", text: "blue" }, { name: "Empty" }, null],
      tags: "home, , <b>vases</b>",
    },
    "",
    "page-bridge",
    "__STATE__",
    0.88,
  );
  expect(fields).toMatchObject({
    title: "Vase",
    description: "Tall",
    sku: "31",
    brand: "Turn",
    category: "",
    shopName: "Anna",
    price: 0,
    stock: 1200,
    stockStatus: "in_stock",
    variants: [{ size: "S" }, ["L"]],
    attributes: { Color: "blue" },
    tags: ["home", "vases"],
  });
  // A price of zero has a source here, unlike in the page state reader, which passes its own test
  // for values.
  expect(fieldSources.price).toEqual({ source: "page-bridge", path: "__STATE__.price", confidence: 0.88 });
  expect(fieldSources).not.toHaveProperty("category");
});

test("pictures are found under names that speak of them, each once", () => {
  const vase = {
    url: "/vases/1",
    cover: { src: "a.png", thumbnail: "a-small.webp?w=1" },
    gallery: [{ large: "https://cdn.example/b" }, "c.JPG#x", "notes.txt", "data:image/png;base64,AA"],
    images: "a.png",
    variants: [{ image: "variant.png" }],
  };
  const addresses = collectImagesFromValue(vase, "https://shop.example/x/").map(({ url }) => url);
  expect(addresses).toEqual([
    "https://shop.example/x/a.png",
    "https://shop.example/x/a-small.webp?w=1",
    "https://cdn.example/b",
    "https://shop.example/x/c.JPG#x",
  ]);
});

test("data that is nested deeper than functions can call themselves is read like any other", () => {
  // Deep enough to overflow the stack if the search for the product, the price or the pictures
  // called itself once per level.
  const depth = 100_000;
  const nest = (key: string) => JSON.parse(`${`{"${key}":`.repeat(depth)}"a.png"${"}".repeat(depth)}`);
  const { fields, media } = readProductObject({ name: "Vase", price: nest("price"), image: nest("thumbnail") });
  expect(fields.title).toBe("Vase");
  expect(media).toHaveLength(1);
});
