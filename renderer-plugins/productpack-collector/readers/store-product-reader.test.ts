/*
 * Pins how a store's product data is addressed and read. Page addresses go through the address
 * builder, bare product records through the reader, and a snapshot with a failed or odd payload
 * through the wrapper around that reader. No network is needed, since the records stand in the
 * tests themselves.
 */
import { expect, test } from "vitest";
import {
  buildShopifyProductJsonUrl,
  readShopifyProductJson,
  readShopifyProductJsonFromSnapshot,
} from "./store-product-reader.ts";

// "50%-off" is no valid percent-encoding, so the handle is taken as written and its "%" becomes
// "%25". "caf%C3%A9" is decoded before it is encoded, so it doesn't turn into "caf%25C3%25A9".
test.each([
  ["/en-gb/products/mug?variant=1#top", "/en-gb/products/mug.js"],
  ["/collections/cups/products/mug", "/products/mug.js"],
  ["/Products/mug.js", "/products/mug.js"],
  ["/products/café-杯", "/products/caf%C3%A9-%E6%9D%AF.js"],
  ["/products/caf%C3%A9", "/products/caf%C3%A9.js"],
  ["/products/a%2Fb", "/products/a%2Fb.js"],
  ["/products/50%-off", "/products/50%25-off.js"],
  ["/products/", ""],
  ["/pages/about", ""],
])("%s has its product's data at %j", (page, data) => {
  const store = "https://store.example:8443";
  // An empty expectation stays empty here instead of becoming the bare store address.
  expect(buildShopifyProductJsonUrl(store + page)).toBe(data && store + data);
});

test("what is no address has no product data", () => {
  expect(buildShopifyProductJsonUrl("products/mug")).toBe("");
});

// Whole amounts are cents, so 1999 and "1999" both give 19.99, while the point in "1,299.00" keeps
// it at 1299. "soon" is no number, so the first readable variant price, 700, gives 7. Rows without
// priceMax expect undefined.
test.each([
  { product: { price_min: 1999, price: 2500 }, price: 19.99 },
  { product: { price: "1999" }, price: 19.99 },
  { product: { price: "1,299.00" }, price: 1299 },
  { product: { price: 19.5 }, price: 19.5 },
  { product: { price: "" }, price: undefined },
  { product: { variants: [{ price: "25.00" }, { price: "30.00" }] }, price: 25, priceMax: 30 },
  { product: { price: "soon", variants: [{}, { price: 700 }] }, price: 7, priceMax: 7 },
])("a store's $product costs $price", ({ product, price, priceMax }) => {
  const { fields } = readShopifyProductJson(product);
  expect([fields.price, fields.priceMax]).toEqual([price, priceMax]);
});

// A weight of 0 gives way to the grams, "1,250" read as 1250. The variant's id, 7, serves as the
// sku ahead of the handle "mug".
test("a store's variants, options and pictures are read", () => {
  const { fields, media, fieldSources } = readShopifyProductJson(
    {
      handle: "mug",
      image: { src: "/red.png", alt: "<b>Red</b>" },
      images: ["//cdn.example/red.png", null, { url: "blue.png" }],
      options: ["Size", { name: "Color", values: ["red", "blue"] }, { name: "Lid", values: null }],
      variants: [{ id: 7, weight: 0, grams: "1,250", available: false, featured_image: { src: "/seven.png" } }],
    },
    "https://store.example/products/mug",
  );
  expect(fields).toMatchObject({ sku: "7", stockStatus: "out_of_stock" });
  expect(fields.attributes).toEqual({ Size: "", Color: "red, blue", Lid: "" });
  expect(fields.variants).toMatchObject([{ id: 7, sku: "7", weightG: 1250, available: false, image: "/seven.png" }]);
  // The null among the images vanishes, and a relative address is resolved against the product
  // page.
  expect(media.map(({ url, role, alt }) => [url, role, alt])).toEqual([
    ["https://store.example/red.png", "main_image", "Red"],
    ["https://cdn.example/red.png", "", ""],
    ["https://store.example/products/blue.png", "", ""],
    ["https://store.example/seven.png", "variant_image", ""],
  ]);
  expect(fieldSources.sku).toEqual({ source: "platform-json", path: "shopify.sku", confidence: 0.96 });
  expect(fieldSources.title).toBeUndefined();
});

// Only an error gives a warning: data that is text and not a record yields an empty product
// silently.
test.each([
  [{ url: "", error: "HTTP 404" }, ["Shopify product JSON failed: HTTP 404"]],
  [{ url: "", data: "<html>" }, []],
  [null, []],
])("data that a store didn't hand out (%j) gives the warnings %j", (shopifyProductJson, warnings) => {
  const result = readShopifyProductJsonFromSnapshot({ platformPayloads: { shopifyProductJson } });
  expect(result).toMatchObject({ fields: {}, media: [], warnings });
});
