/*
 * Runs productPackDisplayName over a table of file names and the names expected for them, one test
 * for each entry.
 */
import { expect, test } from "vitest";
import { productPackDisplayName } from "./import-records.ts";

/**
 * In the last entry, 228 characters and the 12 of ".productpack" make up the limit of 240.
 */
const names = {
  "Lamp design.productpack": "Lamp design.productpack",
  "api-key-ring.productpack": "api-key-ring.productpack",
  "C:\\shop\\what?\u0007.productpack": "what_.productpack",
  "lamp?token=abc.productpack": "Product package",
  "lamp_sig_0123456789ab.productpack": "Product package",
  "/": "import.productpack",
  [`${"灯".repeat(300)}.productpack`]: `${"灯".repeat(228)}.productpack`,
};
for (const [filename, name] of Object.entries(names)) {
  test(`the package ${filename.slice(0, 40)} is recorded as ${name.slice(0, 40)}`, () => {
    expect(productPackDisplayName(filename)).toBe(name);
  });
}
