import { el } from "../../shell/element.ts";
import { showMediaElement } from "../image-area.ts";
import { previewRoute } from "../preview-address.ts";
import type { ViewerLoad } from "../viewer/viewer-load.ts";
import { showInPlaceOfModel } from "./in-place-of-model.ts";

/** Shows the drawing that the server makes of a file. */
export function showSvgPreviewFrame(route: string): ViewerLoad {
  return (url, _extension, archiveMatch, context, onLoaded, onError) => {
    const show = async () => {
      const response = await fetch(previewRoute(route, url, archiveMatch), { signal: context.signal });
      if (!response.ok) throw new Error(`SVG preview fetch failed: ${response.status}`);
      const drawing = await response.text();
      if (!context.isCurrentGen()) return false;
      showMediaElement(el("div", {}, createLockedFrame(drawing)));
      return true;
    };
    return showInPlaceOfModel(show, context, onLoaded, onError);
  };
}

/** Shows it whole, however large it says that it is. */
const FIT = "<style>svg { position: absolute; inset: 0; width: 100%; height: 100% }</style>";

/** The drawing comes from a stranger's file: its document may do nothing but be seen. */
function createLockedFrame(drawing: string): HTMLIFrameElement {
  const frame = el("iframe", { srcdoc: FIT + drawing });
  frame.setAttribute("sandbox", "");
  return frame;
}
