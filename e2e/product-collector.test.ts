import { afterAll, beforeAll, expect, test } from "vitest";
import { openOutsideWorld } from "../testing/outside-world.ts";
import { SHOP_PRODUCTS } from "../testing/shop-pages.ts";
import { playShops } from "../testing/stand-in-shops.ts";
import { openBuiltInPlugins } from "./built-in-plugins.ts";

interface Product {
  name: string;
  cover: string | null;
  files: { mediaId: string }[];
  properties: { price: number; variants?: unknown[]; media: { id: string; url: string }[] };
}

const outside = await openOutsideWorld();
playShops(outside);
let program: Awaited<ReturnType<typeof openBuiltInPlugins>>;
beforeAll(async () => {
  program = await openBuiltInPlugins(["productpack-collector"]);
});
afterAll(() => program?.close());

/**
 * The buttons are found by these words, and the missing text that a row expects is in the same
 * language.
 */
const ENGLISH = { language: "en", open: "Collect", collect: "Collect as ProductPack" };
const CHINESE = { language: "zh", open: "采集", collect: "采集成商品包" };

/** The files are those that exist and that the collector may load, by the ends of their addresses. */
const products = [
  {
    shop: "mug",
    texts: ENGLISH,
    name: "Tasse Café 杯",
    price: 19.99,
    variants: 2,
    files: ["mug-red.png", "mug-desk.png", "mug-blue.png"],
    missing: "Nothing obviously missing",
  },
  {
    shop: "lamp",
    texts: ENGLISH,
    name: "Tischleuchte Fächer",
    price: 1299,
    variants: 0,
    files: ["leuchte-1.png", "leuchte-2.png", "leuchte-3.png", "leuchte-4.png", "montage.pdf"],
    missing: "Missing logistics fields",
  },
  {
    shop: "filament",
    texts: ENGLISH,
    name: "Ocean Filament",
    price: 24.5,
    variants: 2,
    files: ["spool-1.png", "spool-2.png", "settings.pdf"],
    missing: "Missing logistics fields",
  },
  {
    shop: "vase",
    texts: CHINESE,
    name: "Spiral Vase",
    price: 12.99,
    variants: 2,
    files: ["vase-1/s-l1600.png", "vase-2/s-l1600.png", "vase-red/s-l1600.png", "vase.pdf"],
    missing: "缺物流字段",
  },
  {
    shop: "hook",
    texts: CHINESE,
    name: "Wall Hook",
    price: 12.5,
    variants: 2,
    files: ["hook-1/s-l1600.png", "hook-oak/s-l1600.png", "hook.pdf"],
    missing: "缺描述、缺物流字段",
  },
] as const;

test.each(products)("$name is collected from its shop", async ({ shop, texts, name, missing, ...expected }) => {
  const { page } = program;
  await page.locator("#lang-select").evaluate((select: HTMLSelectElement, language) => {
    select.value = language;
    // A value set by script fires no event, so the page has to be told.
    select.dispatchEvent(new Event("change"));
  }, texts.language);
  await page.locator("#browse-btn").click();
  await page.getByRole("button", { name: texts.open, exact: true }).click();
  const drawer = page.getByRole("dialog");
  await drawer.getByRole("textbox").fill(SHOP_PRODUCTS[shop]);
  await page.keyboard.press("Enter");
  await drawer.getByText(name, { exact: true }).waitFor();
  await drawer.getByText(missing, { exact: true }).waitFor();
  // Two quick clicks must still make one product; the empty rest in more confirms it.
  await drawer.getByRole("button", { name: texts.collect }).dblclick();

  // The asset may be listed before its cover is there; until then, or while the list is empty, the
  // poll goes on.
  await expect.poll(async () => (await listProducts(name))[0]?.cover).toBeTruthy();
  const [{ files, properties }, ...more] = (await listProducts(name)) as [Product, ...Product[]];
  // A file knows its medium by id, so its address is looked up in the media list. An id without a
  // match gives undefined and fails the comparison below.
  const addresses = files.map(({ mediaId }) => properties.media.find(({ id }) => id === mediaId)?.url);
  expect(properties.price).toBe(expected.price);
  expect(properties.variants ?? []).toHaveLength(expected.variants);
  // The vase's pictures share the name s-l1600.png, so the folder before it tells them apart.
  // Order and number of the files count too.
  expect(addresses).toEqual(expected.files.map((end) => expect.stringContaining(`/${end}`)));
  expect(more).toEqual([]);
  await page.keyboard.press("Escape");
});

async function listProducts(name: string): Promise<Product[]> {
  const { models } = await program.ask<{ models: Product[] }>("/api/models");
  return models.filter((model) => model.name === name);
}
