/*
 * Checks how network answers and page states become one product, and that the path in each source
 * and warning leads back to the entry it came from.
 */
import { expect, test } from "vitest";
import { readNetworkCaptures, readPageBridge } from "./capture-readers.ts";
import { emptyRawProduct } from "./reader-result.ts";

test("the answers that a page has received are read together", () => {
  const product = { name: "Cup", price: "12,50", images: ["/a.jpg"] };
  // The first entry has no body, so its text is tried; the second holds the product two levels
  // deep; the third is no record at all and must not stop the reading.
  const networkCaptures = [
    { body: null, textSnippet: "<p>Cup</p>" },
    { body: { data: { product } }, textSnippet: "" },
    JSON.parse("null"), // put there by the page
  ];
  // The index counts from zero in the full list, so the product's path says 1 although it is the
  // only one found.
  const found = readNetworkCaptures({ url: "https://shop.example/cup", networkCaptures });
  expect(found).toMatchObject({
    fields: { title: "Cup", price: 12.5 },
    media: [{ url: "https://shop.example/a.jpg" }],
    fieldSources: { title: { source: "network-capture", path: "networkCaptures[1].title", confidence: 0.9 } },
    warnings: ["No product object found in networkCaptures[0]", "No product object found in networkCaptures[2]"],
  });
});

test("what a page's scripts keep is read by its name", () => {
  // The second state has no name, and so its warning says window.
  const states = [{ name: "detailData", value: { title: "Cup", price: 5 } }, { value: 1 }];
  expect(readPageBridge({ pageBridge: { states } })).toMatchObject({
    fields: { title: "Cup", price: 5 },
    fieldSources: { price: { source: "page-bridge", path: "detailData.price", confidence: 0.88 } },
    warnings: ["No product object found in window"],
  });
});

test("a page without either says nothing, not even that something is missing", () => {
  expect(readNetworkCaptures({})).toEqual(emptyRawProduct("network-capture"));
  expect(readPageBridge({ pageBridge: {} })).toEqual(emptyRawProduct("page-bridge"));
});
