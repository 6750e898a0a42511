/*
 * Tests the way from reader results to a finished product pack: merging several readings, building
 * the raw product, normalizing it with its media and variants, and listing what is missing. The
 * expected values are written out in full, so they also show which input is converted, which is
 * dropped and which default steps in.
 */
import { expect, test } from "vitest";
import { validateProductVariantSchema } from "../../../common/product/product-variants.ts";
import { mergeReadResults } from "../readers/merge.ts";
import { emptyRawProduct, type ReaderResult } from "../readers/reader-result.ts";
import { buildMissingItems } from "./missing-items.ts";
import { normalizeToProductPack } from "./product-pack.ts";
import { buildRawProduct } from "./raw-product.ts";

/**
 * Makes the result of one reader. With a confidence, each field gets an entry in `fieldSources`;
 * without one there are no entries, and the merge has to fall back on its own defaults.
 */
const reading = (source: string | undefined, fields: ReaderResult["fields"], confidence?: number): ReaderResult => ({
  ...emptyRawProduct(),
  source,
  fields,
  fieldSources: confidence
    ? Object.fromEntries(Object.keys(fields).map((name) => [name, { source: source!, confidence }]))
    : {},
});

// The title of "jsonld" wins with a confidence of 0.1 against 0.65, so the source counts before
// the confidence. SKU "2" replaces "1" as the later of two equals, and "3" loses because its
// reading names no source. Price 0 is a value and stays, while the empty list and the empty record
// replace nothing.
test("each field comes from the most trusted source, and of equals from the later one", () => {
  const merged = mergeReadResults([
    reading("jsonld", { title: "Cup", price: 0, stock: 5 }, 0.1),
    reading("dom", { title: "Shop: Cup", sku: "1" }, 0.65),
    null,
    reading("dom", { sku: "2", stock: [], attributes: {} }, 0.65),
    reading(undefined, { sku: "3", brand: "Acme", price: 12 }),
  ]);
  expect(merged.fields).toEqual({ title: "Cup", price: 0, stock: 5, sku: "2", brand: "Acme" });
  expect(merged.fieldSources.brand).toEqual({ source: "unknown", confidence: 0.5 });
  expect(merged).not.toHaveProperty("source");
});

// An address that comes twice keeps its first description; a picture without an address and an
// empty warning are dropped.
test("pictures and warnings are merged once", () => {
  const first = { ...reading("dom", {}), media: [{ url: "a", alt: "1" }, {}], warnings: ["w", ""] };
  const second = { ...reading("state", {}), media: [{ url: "a", alt: "2" }, { url: "b" }], warnings: ["v", "w"] };
  expect(mergeReadResults([first, second])).toMatchObject({
    media: [{ url: "a", alt: "1" }, { url: "b" }],
    warnings: ["w", "v"],
  });
});

// Lists nested 10,000 deep must neither throw nor take the other fields with them: only `variants`
// is lost.
test("a field that is nested to do harm is left out", () => {
  const variants = JSON.parse(`${"[".repeat(10_000)}${"]".repeat(10_000)}`);
  expect(mergeReadResults([reading("state", { title: "Cup", variants: [variants] })]).fields).toEqual({ title: "Cup" });
});

const SITE = { siteId: "etsy", siteName: "Etsy", pageType: "product", confidence: 0.9 } as const;

// The title comes from the page because no field has one. The price "12.5" becomes a number, the
// stock "many" is dropped, and the tag "etsy" appears once although the site adds it again. The
// second address ends in a slash and so yields no file name, which leaves "media_2" as the name.
test("a collected product holds what was found, and nothing else", () => {
  const collected = {
    ...emptyRawProduct(),
    fields: {
      description: "",
      price: "12.5",
      stock: "many",
      attributes: { Size: "L", Colour: "", More: { odd: null } },
      tags: ["cup", "etsy", "", "cup"],
    },
    media: [{ url: "https://shop.example/p/a.jpg?x=1" }, { url: "https://shop.example/", alt: "Cup", width: 5 }],
    attachments: [{ url: "film.mp4", role: "video", source: "attachment-reader" }],
  };
  const snapshot = { url: "https://shop.example/cup", title: "A cup" };
  const raw = buildRawProduct(collected, SITE, snapshot);
  // The snapshot carries no HTML, hence `htmlCaptured` is false.
  expect(raw).toMatchObject({ sourceUrl: snapshot.url, sourcePlatform: "etsy", evidence: { htmlCaptured: false } });
  expect(normalizeToProductPack(raw, SITE, snapshot)).toEqual({
    version: "1.0.0",
    title: "A cup",
    platform: "etsy",
    platformIntent: ["generic"],
    sourceUrl: snapshot.url,
    sourcePlatform: "etsy",
    price: 12.5,
    attributes: { Size: "L" },
    media: [
      {
        id: "media_1",
        role: "main_image",
        kind: "image",
        name: "a.jpg",
        source: "etsy",
        ...bothAddresses("https://shop.example/p/a.jpg?x=1"),
      },
      {
        id: "media_2",
        role: "gallery_image",
        kind: "image",
        name: "media_2",
        alt: "Cup",
        source: "etsy",
        ...bothAddresses("https://shop.example/"),
      },
      {
        id: "media_3",
        role: "video",
        kind: "video",
        name: "media_3",
        source: "attachment-reader",
        ...bothAddresses("film.mp4"),
      },
    ],
    tags: ["cup", "etsy", "productpack-collected"],
    source: {
      plugin: "productpack-collector",
      version: "0.1.0",
      capturedBy: "plivora",
      captureMethod: "visible_page",
      extractor: "productpack-collector/etsy",
    },
  });
});

// "m1" equals "M1" but for its case, so the second variant stays without its SKU. Half a piece in
// stock, a price in words and negative numbers are left out. The fourth variant has nothing left
// after that and disappears, as does the list, which isn't a record.
test("variants come in a form that the library takes, with all that it can keep of them", () => {
  const variants = [
    { name: "Red", sku: "M1", price: { amount: "44,50", currencyCode: "EUR" }, stock: "3", barcode: 7 },
    { name: "Blue", sku: "m1", price: "$12.50", inventory_quantity: 2.5, attributes: [{ name: "Size", value: "L" }] },
    { name: "Green", price: { text: "on request" }, stock: "many", image: { src: "green.png", alt: "Green" } },
    { price: -1, stock: -1 },
    ["Black"],
  ];
  const pack = normalizeToProductPack({ fields: { variants } }, SITE);
  expect(pack.variants).toEqual([
    { title: "Red", sku: "M1", price: 44.5, stock: 3, barcode: 7 },
    { title: "Blue", price: 12.5, attributes: { Size: "L" } },
    { title: "Green", image: "green.png" },
  ]);
  expect(validateProductVariantSchema(pack.variants)).toEqual([]);
});

/**
 * Used further up, but inside a test's callback, which runs after the whole file has been
 * evaluated.
 */
const bothAddresses = (url: string) => ({ url, path: url });

test("what a product lacks is listed in order", () => {
  const keysOf = (pack: object) => buildMissingItems(pack).map(({ key }) => key);
  expect(keysOf({})).toEqual([
    "missingTitle",
    "missingDescription",
    "missingMainImage",
    "missingGallery",
    "missingPrice",
    "missingSku",
    "missingLogistics",
  ]);
  const media = ["main_image", "gallery_image", "gallery_image"].map((role) => ({ role }));
  // Price 0 isn't a missing price. Two gallery pictures are one short of three, and the text is
  // given the number found.
  const almostWhole = { title: "Cup", description: "Holds tea", sku: "1", price: 0, logistics: { weightG: 5 }, media };
  expect(buildMissingItems(almostWhole)).toEqual([{ key: "missingGallery", args: [2] }]);
  // The third gallery picture fills the gallery, whereas a weight of 0 counts as no logistics.
  expect(keysOf({ ...almostWhole, media: [...media, media[1]], logistics: { weightG: 0 } })).toEqual([
    "missingLogistics",
  ]);
});
