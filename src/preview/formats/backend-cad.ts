/*
 * Makes handlers for files that the server converts: a load asks one route for the parts and hands
 * them to the viewer. A result or failure that arrives when the load is no longer current is
 * dropped.
 */
import { previewRoute } from "../preview-address.ts";
import { readMeshes } from "../read-meshes.ts";
import type { ViewerHandler } from "../viewer/viewer-load.ts";

/** Files that the server turns into meshes. */
export const amfViewerHandler = backendMeshViewerHandler("/api/amf-mesh", ["amf"]);
export const cadViewerHandler = backendMeshViewerHandler("/api/cad-mesh", [
  "step",
  "stp",
  "igs",
  "iges",
  "fcstd",
  "3dm",
]);

function backendMeshViewerHandler(route: string, exts: readonly string[]): ViewerHandler {
  return {
    exts,
    async load(url, _extension, archiveMatch, context, onLoaded, onError) {
      try {
        const file = await readMeshes(previewRoute(route, url, archiveMatch), "parts", context.signal);
        if (context.isCurrentGen()) context.loadPartsIntoViewer(file, onLoaded);
      } catch (error) {
        if (!context.isCurrentGen()) return;
        // The first extension stands for its whole group, so a failed igs file is logged as "STEP
        // load error".
        console.warn(`${exts[0]!.toUpperCase()} load error`, error);
        onError(error);
      }
    },
  };
}
