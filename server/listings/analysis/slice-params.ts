import { type BambuProfile, type InstalledProfile, loadBambuProfile } from "./bambu-profiles.ts";
import { MATERIAL_DENSITY } from "./materials.ts";

/** How a model is printed, as far as its weight depends on it. */
export interface SliceParams {
  /** Of the shell, in millimetres. */
  wallThickness: number;
  /** Which part of the inside is filled. */
  infillRatio: number;
  density: number;
  materialType: string;
  source: "custom" | "bambu" | "default";
}

/** A wall or an infill makes them the caller's own; the material alone doesn't. */
export type CustomParams = Partial<Omit<SliceParams, "source">>;

export const DEFAULT_PARAMS: SliceParams = {
  wallThickness: 0.84, // two lines of 0.42 mm
  infillRatio: 0.15,
  density: MATERIAL_DENSITY.PLA,
  materialType: "PLA",
  source: "default",
};

/** Read once: a slicer that is installed later counts from the next start on. */
let profile: BambuProfile | undefined;

export function getSliceParams(custom: CustomParams = {}): SliceParams {
  if (custom.wallThickness || custom.infillRatio) {
    return {
      wallThickness: custom.wallThickness || DEFAULT_PARAMS.wallThickness,
      infillRatio: custom.infillRatio || DEFAULT_PARAMS.infillRatio,
      density: custom.density || DEFAULT_PARAMS.density,
      materialType: custom.materialType || DEFAULT_PARAMS.materialType,
      source: "custom",
    };
  }
  profile ??= loadBambuProfile();
  return profile.source === "bambu" ? toParams(profile) : DEFAULT_PARAMS;
}

function toParams({ wallThickness, sparseInfillDensity, material, source }: InstalledProfile): SliceParams {
  return {
    wallThickness,
    infillRatio: sparseInfillDensity,
    density: material.density,
    materialType: material.type,
    source,
  };
}
