/*
 * Guesses weight, supports and printing time from a mesh, without slicing it. The surface gives a
 * shell, part of the remaining volume gives the infill, and both together give grams, from which
 * the time follows. Supports are worked out separately and aren't added to the model's weight.
 */
import type { MeshGeometry } from "./mesh-geometry.ts";
import { formatTime, type ModelAnalysis, roundTo } from "./model-analysis.ts";
import type { SliceParams } from "./slice-params.ts";

const GRAMS_PER_HOUR = 15;
/** Which part of the surface hangs over in an ordinary model, and which part of the footprint carries its top. */
const OVERHANGING_SHARE = 0.3;
const TOP_SHARE = 0.25;
const SUPPORT_DENSITY = 0.15;
const NEEDS_SUPPORT_ABOVE = 0.05;
const NEEDS_MUCH_SUPPORT_ABOVE = 0.15;

/** What printing a model takes, guessed from its mesh: a filled shell with some infill in it. */
export function estimateFromGeometry(
  geometry: MeshGeometry,
  source: "geometry_3mf" | "geometry_stl",
  params: SliceParams,
): ModelAnalysis {
  const { volumeCm3, surfaceAreaMm2, dimensions, triangles, health } = geometry;
  const shellCm3 = (surfaceAreaMm2 * params.wallThickness) / 1000;
  // Where the shell exceeds the whole volume, the infill is held at 0, as a negative one would
  // lower the weight.
  const infillCm3 = Math.max(0, volumeCm3 - shellCm3) * params.infillRatio;
  const grams = (shellCm3 + infillCm3) * params.density;
  const shellRatio = volumeCm3 > 0 ? shellCm3 / volumeCm3 : 0;
  const unreliable = shellRatio > 1;
  // Uses the unrounded grams: 3.0885 g give 741 s, where the rounded 3.1 g would give 744.
  const seconds = Math.round((grams / GRAMS_PER_HOUR) * 3600);
  return {
    weight: {
      grams: roundTo(1, grams),
      accuracy: accuracyOf(unreliable, params),
      unreliable,
      solidVolumeCm3: roundTo(2, volumeCm3),
      shellRatio: roundTo(2, shellRatio),
      paramSource: params.source,
      source,
    },
    dimensions,
    support: { ...estimateSupport(geometry, params), source },
    material: { type: params.materialType, density: params.density, source: params.source },
    printTime: { seconds, human: formatTime(seconds), accuracy: "±50%", source },
    triangles,
    health,
    source,
  };
}

/**
 * A shell that can't fit outweighs everything else, even settings from an installed slicer.
 */
function accuracyOf(unreliable: boolean, { source }: SliceParams): string {
  if (unreliable) return "±60%";
  return source === "bambu" ? "±15%" : "±40%";
}

function estimateSupport({ surfaceAreaMm2, dimensions }: MeshGeometry, { density }: SliceParams) {
  const topMm2 = dimensions.x * dimensions.y * TOP_SHARE;
  // A box of 10 × 20 × 30 mm has 2200 mm² of surface: 660 hang over, less 50 for the top, which
  // leaves 610, a rate of 0.277.
  const overhangMm2 = Math.max(0, OVERHANGING_SHARE * surfaceAreaMm2 - topMm2);
  const rate = surfaceAreaMm2 > 0 ? overhangMm2 / surfaceAreaMm2 : 0;
  const needed = rate > NEEDS_SUPPORT_ABOVE;
  return {
    needed,
    level: rate > NEEDS_MUCH_SUPPORT_ABOVE ? "high" : needed ? "medium" : "none",
    grams: needed ? roundTo(1, (overhangMm2 * SUPPORT_DENSITY * density) / 100) : 0,
    overhangRate: roundTo(1, rate * 100),
  } as const;
}
