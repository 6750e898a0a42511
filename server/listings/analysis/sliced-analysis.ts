/*
 * Builds an analysis from a slicer's notes, adding up the weight and time of all plates. The mesh
 * adds only dimensions and triangles and may be missing, which leaves null and 0. Supports are a
 * fixed share of the noted weight, as the notes only tell whether there are some.
 */
import { densityOf } from "./materials.ts";
import type { MeshGeometry } from "./mesh-geometry.ts";
import { formatTime, type ModelAnalysis, roundTo } from "./model-analysis.ts";
import type { Filament, SliceMetadata } from "./slice-info.ts";

/** Which part of the whole weight supports have, and what each further colour adds to the net weight. */
const SUPPORT_SHARE = 0.15;
/**
 * Three filaments that weigh 70 g together thus give 70 / 1.4 = 50 g net.
 */
const LOSS_PER_COLOUR = 0.2;

/** What printing a model takes, by a slicer's notes in its file. */
export function analyzeSliced(sliced: SliceMetadata, geometry: MeshGeometry | null): ModelAnalysis {
  const source = "slice_info";
  const { plates } = sliced;
  const filaments = plates.flatMap((plate) => plate.filaments);
  const grams = plates.reduce((sum, { weight }) => sum + weight, 0);
  const seconds = plates.reduce((sum, { prediction }) => sum + prediction, 0);
  const needed = plates.some(({ supportUsed }) => supportUsed);
  const multiColor = filaments.length > 1;
  // Without filaments the type is "UNKNOWN", which has a density in the table too.
  const type = mostUsed(filaments)?.type ?? "UNKNOWN";
  return {
    weight: {
      grams: roundTo(1, grams),
      netGrams: roundTo(1, multiColor ? grams / (1 + LOSS_PER_COLOUR * (filaments.length - 1)) : grams),
      accuracy: multiColor ? "±20%（含AMS废料）" : "±1%",
      multiColor,
      filamentCount: filaments.length,
      source,
    },
    dimensions: geometry?.dimensions ?? null,
    support: {
      needed,
      level: needed ? "medium" : "none",
      grams: needed ? roundTo(1, grams * SUPPORT_SHARE) : 0,
      source,
    },
    material: {
      type,
      density: densityOf(type),
      filaments: filaments.map(({ type, color, used_g, used_m }) => ({ type, color, grams: used_g, meters: used_m })),
      source,
    },
    printTime: { seconds, human: formatTime(seconds), source },
    triangles: geometry?.triangles ?? 0,
    plates: plates.length,
    printer: sliced.printer,
    slicer: sliced.slicer,
    source,
  };
}

/** Of several that are used equally much, the last. */
function mostUsed(filaments: readonly Filament[]): Filament | undefined {
  // The strict comparison lets a later equal one replace the earlier. The starting value makes an
  // empty list give undefined, where reduce would otherwise throw.
  return filaments.reduce<Filament | undefined>(
    (most, filament) => (most && most.used_g > filament.used_g ? most : filament),
    undefined,
  );
}
