/** The axis that points up in a file. */
export type UpAxis = "y" | "z";

const Y_UP_FORMATS: ReadonlySet<string> = new Set(["gltf", "glb", "fbx", "dae", "usd", "usda", "usdc", "usdz"]);

export function upAxisOf(extension: string): UpAxis {
  return Y_UP_FORMATS.has(extension) ? "y" : "z";
}
