import { existsSync } from "node:fs";
import { extname } from "node:path";
import { runAnalysisJob } from "../listing-jobs.ts";
import { sliceAndGetWeight } from "../slicing/orca-bridge.ts";
import type { SlicerInfo } from "../slicing/slicer-detection.ts";
import { estimateFromGeometry } from "./geometry-estimate.ts";
import { MATERIAL_DENSITY } from "./materials.ts";
import { formatTime, type ModelAnalysis } from "./model-analysis.ts";
import { type CustomParams, getSliceParams } from "./slice-params.ts";
import { analyzeSliced } from "./sliced-analysis.ts";

interface AnalysisOptions extends CustomParams {
  /** Whether the slicer may be run for it, which takes up to two minutes. */
  useCli?: boolean;
  slicer?: SlicerInfo;
}

const GEOMETRY_SOURCES: ReadonlyMap<string, "geometry_3mf" | "geometry_stl"> = new Map([
  [".3mf", "geometry_3mf"],
  [".stl", "geometry_stl"],
]);

/**
 * What printing a model takes, from the most exact source that there is. Null when the file is missing, is neither STL
 * nor 3MF, or has nothing to print.
 */
export async function analyzeModel(filePath: string, options: AnalysisOptions = {}): Promise<ModelAnalysis | null> {
  if (!existsSync(filePath)) return null;
  const sliced = options.useCli && options.slicer?.path ? await analyzeWithSlicer(filePath, options.slicer) : null;
  if (sliced) return sliced;
  const source = GEOMETRY_SOURCES.get(extname(filePath).toLowerCase());
  if (!source) return null;
  const facts = await runAnalysisJob("readPrintFacts", filePath);
  if (facts.sliced) return analyzeSliced(facts.sliced, facts.geometry);
  return facts.geometry && estimateFromGeometry(facts.geometry, source, getSliceParams(options));
}

/** Null when the slicer has nothing to say: the file itself may have. */
async function analyzeWithSlicer(filePath: string, slicer: SlicerInfo): Promise<ModelAnalysis | null> {
  try {
    const result = await sliceAndGetWeight(filePath, { slicer });
    if (!result || result.grams <= 0) return null;
    const { geometry } = await runAnalysisJob("readPrintFacts", filePath);
    const { grams, seconds, supportUsed } = result;
    const source = "cli";
    const accuracy = "±1%";
    return {
      weight: { grams, accuracy, slicer: result.slicer, source },
      dimensions: geometry?.dimensions ?? null,
      support: { needed: supportUsed, level: supportUsed ? "medium" : "none", grams: 0, source },
      material: { type: "PLA", density: MATERIAL_DENSITY.PLA, source: "default" },
      printTime: { seconds, human: formatTime(seconds), accuracy, source },
      triangles: geometry?.triangles ?? 0,
      cached: result.cached ?? false,
      source,
    };
  } catch (error) {
    console.warn("[model-analyzer] Tier 0 CLI切片失败，降级:", (error as Error).message);
    return null;
  }
}
