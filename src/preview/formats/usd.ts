/*
 * Reads USD files from their own address and gives their meshes to the viewer as separate parts,
 * unless the load is no longer current.
 */
import { ApiError } from "../../shell/api.ts";
import { type MeshFormat, readMeshes } from "../read-meshes.ts";
import type { ViewerHandler } from "../viewer/viewer-load.ts";

/** Every mesh of a USD stage is a part of its own. */
export const usdViewerHandler: ViewerHandler = {
  exts: ["usd", "usda", "usdc", "usdz"],
  async load(url, extension, _archiveMatch, context, onLoaded, onError) {
    try {
      const file = await readMeshes(url, extension as MeshFormat, context.signal);
      if (!context.isCurrentGen()) return;
      // Thrown inside the try, so it is logged and reported like a failed read.
      if (file.meshes.length === 0) throw new Error("No mesh data found in USD file");
      context.loadPartsIntoViewer(file, onLoaded);
    } catch (error) {
      if (!context.isCurrentGen()) return;
      // Of a server's error only the status is passed on; other errors stay as they are.
      const failure = error instanceof ApiError ? new Error(`USD fetch failed: ${error.status}`) : error;
      console.warn("USD load error", failure);
      onError(failure);
    }
  },
};
