/*
 * Checks calculateCost with models whose figures are set by hand. The fixture weighing takes the
 * shape of a real estimate and overrides weight, supports and time, so each expected price follows
 * from a few round numbers.
 */
import { expect, test } from "vitest";
import { calculateCost } from "./cost-estimate.ts";
import { estimateFromGeometry } from "./geometry-estimate.ts";
import type { ModelAnalysis } from "./model-analysis.ts";
import { DEFAULT_PARAMS } from "./slice-params.ts";

const geometry = {
  volumeCm3: 0,
  surfaceAreaMm2: 0,
  dimensions: { x: 0, y: 0, z: 0, mm: true },
  triangles: 1,
  health: { watertight: true, openEdges: 0, nonManifoldEdges: 0, degenerateTriangles: 0 },
} as const;

/** A model of that weight, which prints for 200 minutes. */
function weighing(grams: number, more: Partial<ModelAnalysis["weight"]> = {}, supportGrams = 0): ModelAnalysis {
  const analysis = estimateFromGeometry(geometry, "geometry_stl", DEFAULT_PARAMS);
  return {
    ...analysis,
    weight: { ...analysis.weight, grams, ...more },
    support: { ...analysis.support, grams: supportGrams },
    printTime: { ...analysis.printTime, seconds: 12_000 },
  };
}

test("a price covers filament, electricity and shipping", () => {
  // Filament is 50 × 0.08 = 4 and electricity 12,000 s / 3600 × 0.3 = 1. The price of 5 × 3.5 + 5
  // = 22.5 becomes 29.9.
  expect(calculateCost(weighing(50))).toEqual({
    weight: 50,
    support: 0,
    totalWeight: 50,
    materialCost: 4,
    electricityCost: 1,
    totalCost: 5,
    shippingCost: 5,
    profitMargin: 3.5,
    suggestedPrice: 29.9,
    profit: 19.9,
  });
  expect(calculateCost(weighing(100), { costPerGram: 0, profitMargin: 0 })).toMatchObject({
    materialCost: 0,
    suggestedPrice: 9.9,
    profit: 3.9,
  });
});

test("what is weighed is the net weight with supports, and rather more of a mere guess", () => {
  expect(calculateCost(weighing(60, { netGrams: 50 }, 8))).toMatchObject({ weight: 50, support: 8, totalWeight: 58 });
  // A guess of 10 g is raised by the safety factor of 1.2.
  expect(calculateCost(weighing(10, { unreliable: true }))?.weight).toBe(12);
  expect(calculateCost(weighing(0))).toBeNull();
});

test("prices end in 9.9 within their ten", () => {
  const priceOf = (shippingCost: number) =>
    calculateCost(weighing(50), { shippingCost, profitMargin: 0 })!.suggestedPrice;
  // With no margin, the shipping cost alone is the price before rounding. So 29.95 falls to 29.9,
  // while 30 opens the next ten.
  expect([9, 9.9, 12, 29.95, 30, 100].map(priceOf)).toEqual([9.9, 9.9, 19.9, 29.9, 39.9, 109.9]);
});
