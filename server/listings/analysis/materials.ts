/** In grams per cubic centimetre. */
export const MATERIAL_DENSITY = {
  PLA: 1.25,
  PETG: 1.27,
  ABS: 1.04,
  ASA: 1.07,
  TPU: 1.21,
  PA: 1.13,
  PC: 1.2,
  PVA: 1.23,
  HIPS: 1.04,
  RESIN: 1.18,
  UNKNOWN: 1.25,
} as const;

export type MaterialType = keyof typeof MATERIAL_DENSITY;

export function densityOf(material: string): number {
  // Looks at own keys only, so a name like "toString" gets the fallback instead of an inherited
  // function. "PLA-CF" gets 1.25 likewise.
  return Object.hasOwn(MATERIAL_DENSITY, material)
    ? MATERIAL_DENSITY[material as MaterialType]
    : MATERIAL_DENSITY.UNKNOWN;
}
