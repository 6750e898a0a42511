/** What a print takes of a mesh's volume, and what that costs. */

/** In g/cm³. */
const MATERIAL_DENSITIES: Readonly<Record<string, number>> = Object.freeze({
  PLA: 1.24,
  PETG: 1.23,
  ABS: 1.05,
  ASA: 1.07,
  TPU: 1.21,
  PA: 1.14,
  "PA-CF": 1.28,
  "PLA-CF": 1.31,
});
const DEFAULT_INFILL = 15;
/** The part of the volume that walls, floors and roofs take whatever the infill. */
const SHELL_SHARE = 0.3;
const PRINTED_GRAMS_PER_HOUR = 15;

interface PrintEstimate {
  /** In percent, as it was reckoned with. */
  infill: number;
  grams: number;
  seconds: number;
}

interface MaterialCost {
  perKg: number;
  cost: number;
}

/** In mm³; the direction in which the triangles turn doesn't matter. */
export function meshVolume(positions: ArrayLike<number>, indices: ArrayLike<number>): number {
  let sixfold = 0;
  for (let corner = 0; corner + 2 < indices.length; corner += 3) {
    const a = indices[corner]! * 3;
    const b = indices[corner + 1]! * 3;
    const c = indices[corner + 2]! * 3;
    const bX = positions[b]!;
    const bY = positions[b + 1]!;
    const bZ = positions[b + 2]!;
    const cX = positions[c]!;
    const cY = positions[c + 1]!;
    const cZ = positions[c + 2]!;
    sixfold +=
      positions[a]! * (bY * cZ - bZ * cY) +
      positions[a + 1]! * (bZ * cX - bX * cZ) +
      positions[a + 2]! * (bX * cY - bY * cX);
  }
  return Math.abs(sixfold / 6);
}

export function estimatePrint(volumeMm3: unknown, material: string, infill: unknown): PrintEstimate | null {
  const volume = readAmount(volumeMm3);
  if (!volume) return null;
  const usedInfill = Math.min(readAmount(infill) ?? DEFAULT_INFILL, 100);
  const printedMm3 = volume * (SHELL_SHARE + ((1 - SHELL_SHARE) * usedInfill) / 100);
  const density = Object.hasOwn(MATERIAL_DENSITIES, material) ? MATERIAL_DENSITIES[material]! : MATERIAL_DENSITIES.PLA!;
  const grams = (printedMm3 / 1000) * density;
  return { infill: usedInfill, grams, seconds: (grams / PRINTED_GRAMS_PER_HOUR) * 3600 };
}

/** The price is that of a kilogram, or in the mode `spool` that of the net weight of a spool. */
export function estimateMaterialCost(
  grams: unknown,
  mode: string,
  price: unknown,
  netGrams: unknown,
): MaterialCost | null {
  const amount = readAmount(grams);
  const paid = readAmount(price);
  const soldGrams = mode === "spool" ? readAmount(netGrams) : 1000;
  if (amount === null || paid === null || !soldGrams) return null;
  const perKg = (paid / soldGrams) * 1000;
  const cost = (amount / soldGrams) * paid;
  return Number.isFinite(perKg) && Number.isFinite(cost) ? { perKg, cost } : null;
}

/** A finite number that isn't negative, also as a text; null for anything else. */
export function readAmount(value: unknown): number | null {
  const isNumeric = typeof value === "number" || (typeof value === "string" && value.trim() !== "");
  const amount = isNumeric ? Number(value) : Number.NaN;
  return Number.isFinite(amount) && amount >= 0 ? amount : null;
}
