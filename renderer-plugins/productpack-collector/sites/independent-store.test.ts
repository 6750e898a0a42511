/*
 * Checks how an independent store's page becomes a product: which pictures stay and in what order,
 * what variants add, which source wins and how the kind of shop is told. Each test hands collect
 * just the parts of a snapshot that it needs. The expected orders of pictures follow from the
 * points that the adapter gives for words and endings in their descriptions and addresses.
 */
import { expect, test } from "vitest";
import type { PageSnapshot } from "../page-snapshot.ts";
import { collectIndependentStore } from "./independent-store.ts";

const SITE = { siteId: "independent-store", siteName: "", pageType: "product", confidence: 1 } as const;

function collect(snapshot: PageSnapshot) {
  // The snapshot is spread last, so a test can put its own address in place of this one.
  return collectIndependentStore({ url: "https://www.vases.example/products/a", ...snapshot }, SITE);
}

function image(name: string): string {
  return `<img src="https://files.example/${name}">`;
}

test("pictures that don't show the product are left out, and the likeliest come first", () => {
  const { media } = collect({
    html: ["placeholder.png", "logo.png", "b.bmp", "placeholder-2.gif", "c.svg", "hand.png"].map(image).join(""),
  });
  // The logo and the SVG drawing go before any scoring. With 3 points for the words in its role,
  // hand.png gets 3 + 2 + 1 = 6, placeholder.png 4 + 3 - 5 + 2 = 4 and b.bmp 3. placeholder-2.gif
  // has 3 - 5 = -2, which is below the least score of -1. The placeholder keeps its main role
  // although another picture outranks it.
  const names = media.map(({ url, role }) => [url?.split("/").at(-1), role]);
  expect(names).toEqual([
    ["hand.png", "gallery_image"],
    ["placeholder.png", "main_image"],
    ["b.bmp", "gallery_image"],
  ]);
});

test("the first picture is the main one when none says so", () => {
  // The logo stands first but is left out, so chart.png moves up and has to be given the main
  // role.
  const { media } = collect({ html: image("logo.png") + image("chart.png") + image("b.png") });
  expect(media.map(({ role }) => role)).toEqual(["main_image", "gallery_image"]);
});

test("variants bring their pictures behind the chosen ones, and the first weight", () => {
  // The weightG of 0 is passed over for the grams of the same variant, and "1,250" is read as
  // 1250. The 900 of the second variant comes too late.
  const variants = [
    { title: "Red", image: "https://files.example/red.png", weightG: 0, grams: "1,250" },
    { title: "Blue", featured_image: { src: "https://files.example/blue.png" }, grams: 900 },
  ];
  // Ten more than the 80 that are kept. The two variant pictures aren't counted in that limit,
  // which makes 82.
  const images = Array.from({ length: 90 }, (_, index) => `https://files.example/${index}.png`);
  const state = { name: "meta.product", value: { name: "Vase", price: 5, variants, images } };
  const { media, fields, fieldSources } = collect({ pageBridge: { states: [state] } });
  expect(media).toHaveLength(82);
  expect(media.slice(80)).toMatchObject([
    { url: variants[0]!.image, role: "variant_image", alt: "Red" },
    { url: variants[1]!.featured_image!.src, role: "variant_image", alt: "Blue" },
  ]);
  expect(fields.logistics).toEqual({ weightG: 1250 });
  expect(fieldSources.logistics?.path).toBe("independent-store.variants.weightG");
});

test("what the store says of its product outdoes what the page's scripts hold", () => {
  // The script's price is in cents too, but nothing there says so. Taken from here, it would come
  // out as 1999 instead of 19.99.
  const variant = { name: "Vase - Red", price: 1999, sku: "R" };
  const cart = { items: [{ title: "Bowl", price: 900, sku: "B", image: "https://files.example/bowl.png" }] };
  const data = { title: "Vase", price: 1999, images: ["//files.example/vase.png"], variants: [{ price: 1999 }] };
  const { fields, fieldSources, media } = collect({
    networkCaptures: [{ body: cart }],
    pageBridge: { states: [{ name: "meta.product", value: { vendor: "Turn", variants: [variant] } }] },
    platformPayloads: { shopifyProductJson: { url: "https://vases.example/products/a.js", data } },
  });
  expect(fields).toMatchObject({ title: "Vase", price: 19.99 });
  expect(fieldSources.price?.source).toBe("platform-json");
  // The bowl from the cart loses title and price to the store's data, yet its picture stays,
  // behind the store's own.
  expect(media.map(({ url, role }) => [url, role])).toEqual([
    ["https://files.example/vase.png", "main_image"],
    ["https://files.example/bowl.png", "gallery_image"],
  ]);
});

// The third row shows that Shopify is tested before WooCommerce, the fourth that even an empty
// data record is enough without any markup.
test.each([
  [{ html: "WooCommerce" }, "woocommerce"],
  [{ html: "<a class=stencil>" }, "bigcommerce"],
  [{ html: "Shopify or WooCommerce" }, "shopify"],
  [{ platformPayloads: { shopifyProductJson: { url: "", data: {} } } }, "shopify"],
  [{}, "independent"],
])("a shop with %j is of the kind %s", (snapshot, kind) => {
  const { fields } = collect(snapshot);
  expect(fields.attributes).toEqual({ ecommerceType: kind });
  expect(fields.tags).toEqual(["independent-store"]);
});
