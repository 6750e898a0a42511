import type { Dimensions, MeshGeometry } from "./mesh-geometry.ts";

/** Where the figures come from, the most exact source first: a slicer's run, a slicer's notes in the file, the mesh. */
type AnalysisSource = "cli" | "slice_info" | "geometry_3mf" | "geometry_stl";

/** What printing a model takes. Its members are what callers outside of the program read. */
export interface ModelAnalysis {
  source: AnalysisSource;
  weight: {
    grams: number;
    accuracy: string;
    source: AnalysisSource;
    /** Without what is lost between colours. */
    netGrams?: number;
    multiColor?: boolean;
    filamentCount?: number;
    slicer?: string | null;
    /** The shell alone would be more than the model holds. */
    unreliable?: boolean;
    solidVolumeCm3?: number;
    shellRatio?: number;
    paramSource?: string;
  };
  dimensions: Dimensions | null;
  support: {
    needed: boolean;
    level: "none" | "medium" | "high";
    grams: number;
    source: AnalysisSource;
    /** In percent of the surface. */
    overhangRate?: number;
  };
  material: {
    type: string;
    density: number;
    source: string;
    filaments?: { type: string; color: string | null; grams: number; meters: number }[];
  };
  printTime: { seconds: number; human: string; source: AnalysisSource; accuracy?: string };
  triangles: number;
  health?: MeshGeometry["health"];
  plates?: number;
  printer?: string;
  slicer?: string | null;
  /** Whether the slicer's run was an earlier one. */
  cached?: boolean;
}

export function formatTime(seconds: number): string {
  if (!seconds) return "-";
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  return hours > 0 ? `${hours}小时${minutes}分` : `${minutes}分钟`;
}

/** Halves are rounded up. */
export function roundTo(places: number, value: number): number {
  return Math.round(value * 10 ** places) / 10 ** places;
}
