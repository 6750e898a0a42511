/*
 * Takes prepared shop pages through the whole collector, from telling the site to the finished
 * product pack, and compares a short form of the outcome with the expected product. collect builds
 * the snapshot from SHOP_ANSWERS, which stands in for the network. After the comparison, the same
 * test checks for the foreign picture and the manuals, whose presence depends on whether anything
 * could be read.
 */
import { expect, test } from "vitest";
import { FOREIGN_PICTURE, SHOP_ANSWERS, SHOP_MANUALS, SHOP_PRODUCTS } from "../../../testing/shop-pages.ts";
import { buildMissingItems } from "../collection/missing-items.ts";
import { normalizeToProductPack } from "../collection/product-pack.ts";
import { buildRawProduct } from "../collection/raw-product.ts";
import type { PageSnapshot } from "../page-snapshot.ts";
import { buildShopifyProductJsonUrl } from "../readers/store-product-reader.ts";
import { buildEbayDescriptionUrl } from "./ebay/item-address.ts";
import { collectByAdapter } from "./site-adapters.ts";
import { detectSite } from "./site-registry.ts";

/**
 * Shared by two rows, one with the page and one with the store's data alone. The currency is left
 * out here because just the row with the page expects one.
 */
const MUG = {
  title: "Tasse Café 杯",
  price: 19.99,
  description: "A mug for small kitchens.",
  variants: ["Red 19.99", "Blue 24.5"],
  cover: "mug-red.png",
  missing: [],
};

// toEqual treats a missing key like one that is undefined, so a row that leaves out the price,
// currency or description expects the pack to have none.
test.each([
  { shop: "store that hands out its data", url: SHOP_PRODUCTS.mug, product: { ...MUG, currency: "EUR", pictures: 5 } },
  { shop: "store's data alone", url: SHOP_PRODUCTS.mug, withoutPage: true, product: { ...MUG, pictures: 5 } },
  {
    shop: "German shop",
    url: SHOP_PRODUCTS.lamp,
    product: {
      title: "Tischleuchte Fächer",
      price: 1299,
      currency: "EUR",
      description: "Gedruckt aus 1,2 kg Holzfilament, mit Schalter",
      variants: [],
      cover: "leuchte-1.png",
      pictures: 6,
      missing: ["missingLogistics"],
    },
  },
  {
    shop: "page that its script draws",
    url: SHOP_PRODUCTS.filament,
    product: {
      title: "Ocean Filament",
      price: 24.5,
      currency: "USD",
      description: "One kilogram of PLA, 1.75 mm.",
      variants: ["1 kg 24.5", "3 kg 68"],
      cover: "spool-1.png",
      pictures: 4,
      missing: ["missingLogistics"],
    },
  },
  {
    shop: "eBay item",
    url: SHOP_PRODUCTS.vase,
    product: {
      title: "Spiral Vase",
      price: 12.99,
      currency: "USD",
      description: "Printed in one piece, watertight.",
      variants: ["Red / S 12.99", "Blue / S 14.5"],
      cover: "vase-1/s-l1600.png",
      pictures: 6,
      missing: ["missingLogistics"],
    },
  },
  {
    shop: "eBay item with older data",
    url: SHOP_PRODUCTS.hook,
    product: {
      title: "Wall Hook",
      price: 12.5,
      currency: "EUR",
      variants: ["Oak 12.5", "Birch 13"],
      cover: "hook-1/s-l1600.png",
      pictures: 5,
      missing: ["missingDescription", "missingLogistics"],
    },
  },
  {
    shop: "eBay page that asks for a person",
    url: SHOP_PRODUCTS.challenge,
    product: {
      title: "eBay listing 100000000003",
      variants: [],
      pictures: 0,
      missing: ["missingDescription", "missingMainImage", "missingGallery", "missingPrice", "missingLogistics"],
    },
  },
])("collects the product of a $shop", ({ url, withoutPage, product }) => {
  // Media and variants are taken out with empty lists as defaults, so a pack without them can be
  // counted like any other.
  const { media = [], variants = [], ...pack } = collect(url, withoutPage);
  const pictures = media.filter(({ kind }) => kind === "image");
  const covers = pictures.filter(({ role }) => role === "main_image");
  // A product must have exactly one main picture, and none when the row names no cover.
  expect(covers).toHaveLength(product.cover ? 1 : 0);
  // Variants are shortened to texts such as "Red 19.99". The cover is compared by the end of its
  // address without the query: for "mug-red.png" that is the last 11 characters, so the host and
  // folders don't matter. buildMissingItems gets the media back, as it was taken out of the pack
  // above.
  expect({
    title: pack.title,
    price: pack.price,
    currency: pack.currency,
    description: pack.description,
    variants: (variants as { title: string; price: number }[]).map(({ title, price }) => `${title} ${price}`),
    cover: product.cover && covers[0]?.url?.split("?")[0]?.slice(-product.cover.length),
    pictures: pictures.length,
    missing: buildMissingItems({ media, ...pack }).map(({ key }) => key),
  }).toEqual(product);

  // The page that asks for a person yields no pictures, so neither the foreign picture nor a
  // manual may turn up there. In the other rows the foreign picture has to be among them, even
  // when the store's data is all there is. Manuals are expected just where the page was given.
  const isRead = pictures.length > 0;
  expect(pictures.some((picture) => picture.url === FOREIGN_PICTURE)).toBe(isRead);
  expect(media.some((item) => SHOP_MANUALS.includes(item.url ?? ""))).toBe(isRead && !withoutPage);
});

/** What the collector makes of a page after all that it fetches of its own accord. */
function collect(url: string, withoutPage = false) {
  // The answers are looked up by the address without its query, so a product address with
  // parameters still finds its page.
  const html = withoutPage ? "" : SHOP_ANSWERS[url.replace(/\?.*/, "")];
  const dataAddress = buildShopifyProductJsonUrl(url);
  // A shop without product data gives null here, and the && below then passes null on instead of a
  // payload with nothing in it.
  const data = JSON.parse(SHOP_ANSWERS[dataAddress] ?? "null");
  const description = SHOP_ANSWERS[buildEbayDescriptionUrl(url)];
  const snapshot: PageSnapshot = {
    url,
    html,
    platformPayloads: {
      shopifyProductJson: data && { url: dataAddress, data },
      ebayDescriptionHtml: description ? { url: "", html: description, error: "" } : undefined,
    },
  };
  // The site is told from the address and the markup that the snapshot holds, and the same result
  // goes to the adapter, the raw product and the pack, so the three can't disagree about it.
  const site = detectSite(url, html);
  return normalizeToProductPack(buildRawProduct(collectByAdapter(snapshot, site), site, snapshot), site, snapshot);
}
