/*
 * Previews G-code by a picture from the server instead of a model.
 */
import { previewRoute } from "../preview-address.ts";
import type { ViewerHandler } from "../viewer/viewer-load.ts";
import { showServerPicture } from "./server-picture.ts";

/** Shows the picture that the slicer put into the file. */
export const gcodeViewerHandler: ViewerHandler = {
  exts: ["gcode", "gco"],
  load(url, _extension, archiveMatch, context, onLoaded, onError) {
    const refusal = "G-code thumbnail preview is not supported for zip-nested files";
    // An Error as the source is thrown inside showServerPicture, so the refusal takes the same way
    // to onError as a failed picture.
    const source = archiveMatch === undefined ? previewRoute("/api/gcode-thumb", url) : new Error(refusal);
    void showServerPicture(source, context, onLoaded, onError);
  },
};
