import { type ConversionApi, offerConversion } from "../shared/conversion.ts";

/** Makes a GLB file of an asset's Blender project. */
export function activate(api: ConversionApi): void {
  offerConversion(api, {
    icon: "🧊",
    from: ".blend",
    route: "/api/cad-convert/blend-to-glb",
    texts: "blendToGlb",
    nothingToConvert: "noBlendFile",
  });
}

export function deactivate(): void {}
