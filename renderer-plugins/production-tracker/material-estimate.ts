export const DEFAULT_COST_PER_GRAM = 0.07;

const SHELL_SHARE = 0.3;
const INFILL = 0.15;
const PLA_GRAMS_PER_CM3 = 1.24;

/** What a print of this volume weighs; null when the volume isn't known. */
export function gramsOf(volumeCm3: number | null): number | null {
  return volumeCm3 ? volumeCm3 * (SHELL_SHARE + (1 - SHELL_SHARE) * INFILL) * PLA_GRAMS_PER_CM3 : null;
}

/** Null without a price or a cost. */
export function profitOf(price: number, cost: number | null): number | null {
  return price && cost !== null ? price - cost : null;
}
