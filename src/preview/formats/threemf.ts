/*
 * Tries up to three server routes for a 3MF file, each only after the one before has failed. Two
 * things end the descent early: the load is no longer current, or the first request met a passing
 * failure, which is reported at once. Other failures of the two mesh requests are swallowed, so
 * onError then hears only about the picture.
 */
import { ApiError } from "../../shell/api.ts";
import { previewFilePath, previewRoute } from "../preview-address.ts";
import { readMeshes } from "../read-meshes.ts";
import type { ViewerHandler, ViewerLoadContext } from "../viewer/viewer-load.ts";
import { showMeshes } from "./generic-mesh.ts";
import { showServerPicture } from "./server-picture.ts";

/** The file may be fine: the server was busy or was interrupted, so nothing lesser is shown in its place. */
const PASSING_FAILURES: ReadonlySet<string | undefined> = new Set([
  "THREEMF_BUSY",
  "THREEMF_TIMEOUT",
  "THREEMF_CANCELLED",
  "THREEMF_CLOSED",
  "THREEMF_INPUT_CHANGED",
  "THREEMF_WORKER_FAILED",
]);

/** Shows the parts; else all of them as one body; else the picture that the slicer put into the file. */
export const threeMfViewerHandler: ViewerHandler = {
  exts: ["3mf"],
  async load(url, _extension, archiveMatch, context, onLoaded, onError) {
    const route = (name: string) => previewRoute(name, url, archiveMatch);
    try {
      const file = await readMeshes(route("/api/3mf-parts"), "parts", context.signal);
      // What this throws is caught below as well and leads on to the single body.
      if (context.isCurrentGen()) context.loadPartsIntoViewer(file, onLoaded);
      return;
    } catch (error) {
      if (!context.isCurrentGen()) return;
      // Errors of another type, or with a code that isn't listed, go on to the next attempt.
      if (error instanceof ApiError && PASSING_FAILURES.has(error.code)) return onError(error);
    }
    try {
      const file = await readMeshes(route("/api/3mf-stl"), "stl", context.signal);
      // showMeshes throws when no mesh has triangles, so an empty body leads to the picture too.
      if (context.isCurrentGen()) showMeshes(file, context, onLoaded);
    } catch {
      if (!context.isCurrentGen()) return;
      // The measures of a model mustn't stand beside a mere picture.
      context.hideDimensions();
      await showThreeMfThumbnail(url, archiveMatch, context, onLoaded, onError);
    }
  },
};

async function showThreeMfThumbnail(
  url: string,
  archiveMatch: string | undefined,
  context: ViewerLoadContext,
  onLoaded: () => void,
  onError: (error: unknown) => void,
): Promise<void> {
  // `my folder/a&b.3mf` gives a folder and a file, `a.3mf` a file alone; further segments are
  // ignored.
  const [first = "", second] = previewFilePath(url, archiveMatch).split("/");
  const names: Record<string, string> = second === undefined ? { file: first } : { folder: first, file: second };
  // Inside an archive this is false, and the refusal takes its place below.
  const picture = archiveMatch === undefined && `/api/3mf-thumb?${new URLSearchParams(names)}`;
  const refusal = "No embedded thumbnail available for ZIP-entry 3MF";
  await showServerPicture(picture || new Error(refusal), context, onLoaded, onError);
}
