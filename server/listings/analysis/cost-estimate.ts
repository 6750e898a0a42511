import { type ModelAnalysis, roundTo } from "./model-analysis.ts";

/** In the listing's currency. */
export interface PriceOptions {
  /** Of filament. */
  costPerGram?: number;
  /** How many times the cost the price is, before shipping. */
  profitMargin?: number;
  shippingCost?: number;
}

export interface CostEstimate {
  /** In grams, like the next two. */
  weight: number;
  support: number;
  totalWeight: number;
  materialCost: number;
  electricityCost: number;
  totalCost: number;
  shippingCost: number;
  profitMargin: number;
  suggestedPrice: number;
  profit: number;
}

const ELECTRICITY_PER_HOUR = 0.3;
/** Rather too dear than too cheap, where the weight is a mere guess. */
const SAFETY_FACTOR = 1.2;
const LOWEST_PRICE = 9.9;

/** What one print costs, and for how much to sell it; null when its weight isn't known. */
export function calculateCost(
  { weight: analysed, support, printTime }: ModelAnalysis,
  { costPerGram = 0.08, profitMargin = 3.5, shippingCost = 5 }: PriceOptions = {},
): CostEstimate | null {
  if (!analysed.grams) return null;
  const weight = (analysed.netGrams || analysed.grams) * (analysed.unreliable ? SAFETY_FACTOR : 1);
  const totalWeight = weight + support.grams;
  const materialCost = totalWeight * costPerGram;
  const electricityCost = (printTime.seconds / 3600) * ELECTRICITY_PER_HOUR;
  const totalCost = materialCost + electricityCost;
  const suggestedPrice = roundToNine(totalCost * profitMargin + shippingCost);
  return {
    weight,
    support: support.grams,
    totalWeight,
    materialCost: roundTo(2, materialCost),
    electricityCost: roundTo(2, electricityCost),
    totalCost: roundTo(2, totalCost),
    shippingCost,
    profitMargin,
    suggestedPrice,
    profit: roundTo(2, suggestedPrice - totalCost - shippingCost),
  };
}

/** The price in the same ten that ends in 9.9. */
function roundToNine(price: number): number {
  return price < LOWEST_PRICE ? LOWEST_PRICE : Math.floor(price / 10) * 10 + LOWEST_PRICE;
}
