/*
 * Checks the issues that validateProductVariantSchema reports for one mixed list, in the order of
 * the variants, with amounts before the SKU.
 */
import { expect, test } from "vitest";
import { validateProductVariantSchema } from "./product-variants.ts";

test("variants are refused for amounts that can't be, and for a SKU that is taken", () => {
  const issues = validateProductVariantSchema([
    { price: "abc", stock: 2.5, sku: " a1 " },
    { price: -1.5, stock: -1.5, sku: "A1" },
    { price: "", stock: null },
    "no variant",
    { price: "0", stock: "3", sku: "a2" },
  ]);
  // A stock of -1.5 is only "negative", since the sign is checked before wholeness.
  expect(issues.map(({ code, field, index }) => [code, field, index])).toEqual([
    ["not_finite", "price", 0],
    ["not_integer", "stock", 0],
    ["negative", "price", 1],
    ["negative", "stock", 1],
    ["duplicate_sku", "sku", 1],
  ]);
  expect(issues.at(-1)).toMatchObject({ duplicateOf: 0, target: { kind: "variant", field: "sku", sku: "A1" } });
});
