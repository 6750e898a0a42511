/*
 * Tests the readers that work on markup alone: what the page shows, its preview tags and its
 * JSON-LD. Small pages check fields, pictures, sources and warnings exactly. The last tests feed
 * in very large or broken pages, to hold the size of the result and the work of reading within
 * bounds.
 */
import { expect, test } from "vitest";
import { parseLooseJson } from "../text/decoded-data.ts";
import { readAttachments } from "./attachments.ts";
import { readDom } from "./dom-reader.ts";
import { readJsonLd } from "./json-ld-reader.ts";
import { readOpenGraph } from "./open-graph-reader.ts";

const SHOP = "https://shop.example/cups/1";

test("what a page shows is read", () => {
  // Each piece has a purpose: the h1 competes with the title, a.jpg occurs twice, the paragraph
  // stands before the block that is named as a description, and the table has a third cell, a
  // label too long by one character, an odd name and a repeated label.
  const page = `
    <title>Shop</title><h1 class="t">Cup <b>blue</b></h1>
    <img src="a.jpg" srcset="a.jpg 1x, b.jpg 2x" title="A cup"><img data-src="/c.jpg">
    <p>Free shipping and a short detail</p>
    <div class="product-description">A cup that holds a lot of tea.</div>
    <span class="price">1.299,00 €</span>
    <table>
      <tr><th>Size</th><td>L</td><td>XL</td></tr>
      <tr><td>${"x".repeat(80)}</td><td>too long</td></tr>
      <tr><td>__proto__</td><td>odd</td></tr>
      <tr><td>Size</td><td>M</td></tr>
    </table>`;
  const { fields, media, fieldSources } = readDom(page, SHOP);
  // The paragraph wins because it comes first, contains the word detail and has more than 20
  // characters.
  expect(fields).toMatchObject({ title: "Cup blue", description: "Free shipping and a short detail", price: 1299 });
  // Compared as entries, which shows the order and proves that __proto__ has become a member of
  // its own. Size keeps its first place with its last value, M.
  expect(Object.entries(fields.attributes as object)).toEqual([
    ["Size", "M"],
    ["__proto__", "odd"],
  ]);
  expect(media).toEqual([
    { url: "https://shop.example/cups/a.jpg", alt: "A cup", source: "dom" },
    { url: "https://shop.example/cups/b.jpg", alt: "A cup", source: "dom" },
    { url: "https://shop.example/c.jpg", alt: "", source: "dom" },
  ]);
  expect(fieldSources).toMatchObject({ title: { confidence: 0.65 }, price: { path: "price", confidence: 0.45 } });
  expect(fieldSources).not.toHaveProperty("currency");
});

test("an empty page has nothing, not even its own address", () => {
  const nothing = { media: [], fieldSources: {}, warnings: [] };
  // No price is listed, and toEqual would also accept one that is present but undefined.
  const fields = { title: "", description: "", attributes: {} };
  expect(readDom("")).toEqual({ source: "dom", fields, ...nothing });
  expect(readOpenGraph("")).toEqual({ source: "opengraph", fields: { title: "", description: "" }, ...nothing });
});

test("what a page tells those who preview it is read", () => {
  // There is no og:url here, so the page's own address is expected as the source address.
  const page = `<meta property="og:title" content="Cup &amp; saucer"><meta property="og:image" content="/a.jpg">`;
  expect(readOpenGraph(page, SHOP)).toMatchObject({
    fields: { title: "Cup & saucer", sourceUrl: SHOP },
    media: [{ url: "https://shop.example/a.jpg", source: "opengraph" }],
    fieldSources: { sourceUrl: { source: "opengraph", path: "sourceUrl", confidence: 0.7 } },
  });
});

/**
 * Objects are written as JSON, but strings go in as they are, which allows a broken block. The
 * plain script between the blocks must not be mistaken for one of them.
 */
const jsonLd = (...blocks: (string | object)[]) =>
  blocks
    .map((block) => (typeof block === "string" ? block : JSON.stringify(block)))
    .map((block) => `<script type="application/ld+json"> ${block} </script>`)
    .join("<script>var data = '<b>';</script>");

test("what a page holds for search engines is read from the first block that has a product", () => {
  // Has no sku, so the mpn stands in for it and the number 7 becomes text. The brand is a record
  // whose name counts, and the 5 among the images is no address and must vanish.
  const product = {
    "@type": ["Thing", "Product"],
    name: "<b>Cup</b>",
    mpn: 7,
    brand: { name: "Acme" },
    image: ["a.jpg", { contentUrl: "b.jpg" }, 5],
    offers: [{ price: "1.299,00", priceCurrency: "EUR", availability: "https://schema.org/InStock" }],
  };
  // The first block can't be parsed and the second holds no product, so the reader has to get to
  // the third and look inside its graph.
  const page = jsonLd("{broken", { "@type": "WebSite", name: "Shop" }, { "@graph": [{ name: "Shop" }, product] });
  expect(readJsonLd(page, SHOP)).toEqual({
    source: "jsonld",
    fields: {
      title: "Cup",
      description: "",
      sku: "7",
      brand: "Acme",
      price: 1299,
      currency: "EUR",
      stockStatus: "https://schema.org/InStock",
      category: "",
    },
    media: [
      { url: "https://shop.example/cups/a.jpg", source: "jsonld" },
      { url: "https://shop.example/cups/b.jpg", source: "jsonld" },
    ],
    fieldSources: expect.objectContaining({ price: { source: "jsonld", path: "price", confidence: 0.95 } }),
    warnings: [],
  });
  expect(readJsonLd("<p>Cup</p>").warnings).toEqual(["No schema.org Product JSON-LD found"]);
});

// A zero is a price, and an empty price is not replaced by the low one. Both 1,299.00 and 1 299,00
// mean 1299, whichever sign separates the decimals.
test.each([
  [{ price: "1,299.00" }, 1299],
  [{ price: "1 299,00" }, 1299],
  [{ price: 0 }, 0],
  [{ lowPrice: "10.00", highPrice: "20.00" }, 10],
  [{ price: "", lowPrice: 10 }, undefined],
  [{ price: "USD 12" }, undefined],
])("an offer of %j costs %s", (offers, price) => {
  const { fields, fieldSources } = readJsonLd(jsonLd({ offers }));
  expect(fields.price).toBe(price);
  // A price of 0 does get a source here, unlike in the reader of the visible page; only a missing
  // price has none.
  expect("price" in fieldSources).toBe(price !== undefined);
});

test("what a page has repeated for each of its pictures stays short", () => {
  // Repeated for each of the 200 pictures, this text would come to 20 million characters. The
  // whole list has to stay below 400,000, although the base address is just as long.
  const long = "x".repeat(100_000);
  const copies = Array.from({ length: 200 }, (_, number) => `${number}.jpg`);
  // The list turns into text with commas between its names, which makes it a srcset of 200
  // pictures without sizes.
  const { media } = readDom(`<img alt="${long}" srcset="${copies}">`, `${SHOP}/${long}/`);
  expect(media).toHaveLength(200);
  expect(JSON.stringify(media).length).toBeLessThan(4 * long.length);
});

// A reader that looks through the rest of the page again from each of these would take hours.
test.each([
  ["tags that never end", '<div class="price" '],
  ["elements that are never closed", '<div class="price">'],
  ["scripts that are never closed", "<script>"],
  ["closing tags that never end", '<p class="price"></p '],
  ["quotes that never end", `<img a="`],
  ["texts that never end", "{a:'\\"],
  ["blanks", `<p class="price">USD${" ".repeat(1000)}</p>`],
])("a page full of %s is read in one go", (_, piece) => {
  // Gives each page about a million characters: the 8 of the script tag are repeated 125,000
  // times, the 1024 of the piece with blanks 976 times, as repeat drops the fraction.
  const page = piece.repeat(1_000_000 / piece.length);
  // The results don't matter here, only that each reader gets to the end.
  for (const read of [readDom, readJsonLd, readOpenGraph, readAttachments]) read(page, SHOP);
  // None of these pages is data, so the loose parser has to give up on each, and just as quickly.
  expect(parseLooseJson(page)).toBeUndefined();
});
