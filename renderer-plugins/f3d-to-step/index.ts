import { type ConversionApi, offerConversion } from "../shared/conversion.ts";

/** Makes a STEP file of an asset's Fusion 360 archive. */
export function activate(api: ConversionApi): void {
  offerConversion(api, {
    icon: "📐",
    from: ".f3d",
    route: "/api/cad-convert/f3d-to-step",
    texts: "f3dToStep",
    nothingToConvert: "noF3dFile",
  });
}

export function deactivate(): void {}
