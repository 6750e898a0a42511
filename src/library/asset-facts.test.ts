import { expect, test } from "vitest";
import { dimensionsText } from "./asset-facts.ts";

const cube = { x: 10, y: 10, z: 10 };
const bar = { x: 20, y: 30, z: 40 };
const sizes = [
  { what: "that came in", found: { dimensions: cube, volumeCm3: 1 }, text: "10×10×10 mm · 1.0 cm³" },
  {
    what: "that was measured anew",
    measured: { dimensions: bar, volumeCm3: 24 },
    found: { dimensions: cube, volumeCm3: 1 },
    text: "20×30×40 mm · 24 cm³",
  },
  { what: "of a product", measured: { dimensions: bar }, found: { dimensions: "20 x 30 cm" }, text: null },
];
for (const { what, measured, found, text } of sizes) {
  test(`a card shows the size of a model ${what} as ${text}`, () => {
    expect(dimensionsText({ id: "a", name: "A", tags: [], files: [], ...measured, properties: found })).toBe(text);
  });
}
