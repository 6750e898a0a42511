/*
 * Checks the estimates of weight, time and cost against worked numbers, and what unusable input
 * leads to.
 */
import { expect, test } from "vitest";
import { estimateMaterialCost, estimatePrint } from "./material-estimate.ts";

test("a cube of 10 mm takes half a gram and two minutes at the usual infill", () => {
  // 1000 mm³ × (0.3 + 0.7 × 0.15) = 405 mm³, which at 1.24 g/cm³ weighs 0.5022 g and at 15 g an
  // hour takes 120.5 s.
  const usual = { infill: 15, grams: expect.closeTo(0.5022), seconds: expect.closeTo(120.5, 1) };
  for (const infill of [15, "15", "", "-5", "much"]) expect(estimatePrint(1000, "PLA", infill)).toEqual(usual);
  // An unknown material counts as PLA, and the infill stops at 100, so the full cubic centimetre
  // is printed.
  expect(estimatePrint(1000, "Wood", 250)).toMatchObject({ infill: 100, grams: expect.closeTo(1.24) });
  for (const volume of [0, null, Number.NaN, Number.POSITIVE_INFINITY]) {
    expect(estimatePrint(volume, "PLA", 15)).toBeNull();
  }
});

/**
 * 500 g for 20 make 40 a kilogram. The mode `kg` ignores the net weight, so a 0 matters only for a
 * spool.
 */
const costs = [
  { mode: "kg", price: "20", net: "0", cost: 20, perKg: 20 },
  { mode: "spool", price: "20", net: "1000", cost: 20, perKg: 20 },
  { mode: "spool", price: "20", net: "500", cost: 40, perKg: 40 },
  { mode: "spool", price: "20", net: "0", cost: null },
  { mode: "kg", price: " ", net: "1000", cost: null },
  { mode: "kg", price: "-1", net: "1000", cost: null },
];
for (const { mode, price, net, cost, perKg } of costs) {
  test(`a kilogram at ${JSON.stringify(price)} per ${mode} of ${net} g costs ${cost ?? "nobody knows what"}`, () => {
    expect(estimateMaterialCost(1000, mode, price, net)).toEqual(cost === null ? null : { cost, perKg });
  });
}
