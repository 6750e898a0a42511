/*
 * Checks which variants getVariants makes of the data in a page's scripts, in the present form and
 * the older one. The models are written into the page as JSON text, so finding the key, cutting
 * out the record and parsing it are tested along the way. Further cases cover the limits and data
 * that is broken or of the wrong kind.
 */
import { expect, test } from "vitest";
import { getVariants } from "./item-variants.ts";

/**
 * Item 9 of the first menu has no entry in menuItemMap, and no item leads to variation 9, so
 * neither shows in the result. Ids come as numbers in one menu and as text in the other, and both
 * must find their item.
 */
const PRESENT = {
  selectMenus: [
    { displayLabel: "Colour", menuItemValueIds: [0, 1, 9] },
    { name: "Size", menuItemValueIds: ["2"] },
  ],
  menuItemMap: {
    0: { valueName: "Red", matchingVariationIds: [7], thumbnail: { URL: "//i.ebayimg.com/r/s-l64.jpg" } },
    1: { displayName: "Blue", matchingVariationIds: [8] },
    2: { valueName: "S", matchingVariationIds: [7, 8] },
  },
  variationsMap: {
    7: { binModel: { price: { value: 0, currency: "usd" } }, quantityAvailable: "2 left" },
    8: { price: { displayPrice: "EUR 1.299,00" }, stock: 0 },
    9: { price: { value: 5 } },
  },
};
/**
 * The quantity of null must give no stock at all, not a stock of 0.
 */
const OLDER = {
  menuItemMap: { 0: { valueName: "Oak" } },
  itemVariationsMap: { 5: { traitValuesMap: { Wood: 0 }, price: "12,50", quantityAvailable: null } },
};

test("what can be chosen is put together for each variant", () => {
  // The price of 0 must survive. Variant 8 names its currency just within the displayed price,
  // from which the number alone is read, so no currency is expected.
  expect(getVariants(`{"MSKU":${JSON.stringify(PRESENT)}}`, "")).toEqual([
    {
      sku: "7",
      title: "Red / S",
      attributes: { Colour: "Red", Size: "S" },
      price: 0,
      currency: "USD",
      stock: 2,
      media: [{ url: "https://i.ebayimg.com/r/s-l1600.jpg", source: "adapter", role: "variant_image", kind: "image" }],
    },
    { sku: "8", title: "Blue / S", attributes: { Colour: "Blue", Size: "S" }, price: 1299, stock: 0 },
  ]);
});

test("a page that has both forms is read from the older one", () => {
  // The older model stands behind the present one, which shows that the place in the page doesn't
  // decide.
  const page = `{"MSKU":${JSON.stringify(PRESENT)}}; {'itmVarModel':${JSON.stringify(OLDER)}}`;
  expect(getVariants(page, "")).toEqual([{ sku: "5", title: "Oak", attributes: { Wood: "Oak" }, price: 12.5 }]);
});

test("no more than 250 variants are kept", () => {
  // With variationsMap empty, the 300 drafts come from the menu items alone, so the limit is
  // tested on variants without an offer.
  const ids = Array.from({ length: 300 }, (_, index) => index);
  const model = {
    selectMenus: [{ menuItemValueIds: ids }],
    menuItemMap: ids.map((id) => ({ name: `No. ${id}`, matchingVariationIds: [id] })),
    variationsMap: {},
  };
  expect(getVariants(`"MSKU":${JSON.stringify({ ...model, menuItemMap: { ...model.menuItemMap } })}`, "")).toHaveLength(
    250,
  );
});

test("choices that a page names over and over are not read as often", () => {
  // Read in full, 50,000 menus with 4 choices of 100,000 ids each would take 20 billion steps.
  // With 20 menus and repeated choices dropped, 2 million are left.
  const ids = Array.from({ length: 100_000 }, (_, index) => index);
  const menu = { name: "Colour", menuItemValueIds: [0, 0, 0, 0] };
  const model = {
    selectMenus: Array(50_000).fill(menu),
    menuItemMap: { 0: { name: "Red", matchingVariationIds: ids } },
    variationsMap: {},
  };
  expect(getVariants(`"MSKU":${JSON.stringify(model)}`, "")).toHaveLength(250);
});

test.each([
  ["data that never ends", `"MSKU":{"variationsMap":{`],
  ["code", `"MSKU":{variationsMap:steal()}`],
  ["lists where records belong", `"MSKU":{"variationsMap":[],"menuItemMap":[],"selectMenus":{}}`],
  [
    "other kinds of values",
    `"MSKU":{"variationsMap":{"1":2},"menuItemMap":{"0":null},"selectMenus":[3,{"menuItemValueIds":0}]}`,
  ],
])("%s give no variants", (_what, page) => {
  expect(getVariants(page, "")).toEqual([]);
});
