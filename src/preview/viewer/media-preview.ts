import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { currentPreview } from "../current-preview.ts";
import type { SaveTarget } from "../documents/document-options.ts";
import { fetchBytes } from "../fetch-bytes.ts";
import { hideImageArea, removeMediaElement, showMediaElement, showPicture, showPlaceholder } from "../image-area.ts";
import { archiveMatchOf, previewFilePath, previewRoute } from "../preview-address.ts";
import { createNoPreviewHint, renderMedia } from "../render-media.ts";
import { clearViewerObject, resetViewer } from "./viewer.ts";
import { viewerApp } from "./viewer-app.ts";

const PICTURES: ReadonlySet<string> = new Set(["jpg", "jpeg", "png", "gif", "webp", "bmp"]);
/** The server turns these into pictures. */
const PICTURE_ROUTES: ReadonlyMap<string, string> = new Map([
  ["psd", "/api/psd-preview"],
  ["exr", "/api/exr-preview"],
]);

/** Shows a file that isn't a 3D model in the viewer. Of several calls only the last one counts. */
export function showMediaPreview(url: string, extension: string): void {
  resetViewer();
  clearViewerObject();
  setHidden("ctrl-drag", true);
  const format = extension.toLowerCase();
  const route = PICTURE_ROUTES.get(format);
  if (PICTURES.has(format)) void showPictureFile(url, format);
  else if (route) void showPictureFile(previewRoute(route, url), format);
  else if (format === "svg") void showDrawing(url);
  else if (format === "psb") showPsbHint();
  else showMedia(url, format);
}

async function showPictureFile(source: string, format: string): Promise<void> {
  const { signal } = currentPreview();
  try {
    await showPicture(source, () => !signal.aborted, translate("viewer.imagePreviewSuffix", format.toUpperCase()));
  } catch {
    if (!signal.aborted) showNoPreview(format);
  }
}

/** As a picture, a drawing can't do anything but be seen. */
async function showDrawing(url: string): Promise<void> {
  const { signal } = currentPreview();
  try {
    // Archives hand it out without its type, which browsers ask for.
    const drawing = new Blob([await fetchBytes(url, signal)], { type: "image/svg+xml" });
    const picture = el("img", { className: "drawing", alt: "", src: URL.createObjectURL(drawing) });
    await picture.decode().finally(() => URL.revokeObjectURL(picture.src));
    if (!signal.aborted) showMediaElement(el("div", {}, picture), translate("viewer.imagePreviewSuffix", "SVG"));
  } catch {
    if (!signal.aborted) showNoPreview("svg");
  }
}

function showPsbHint(): void {
  removeMediaElement();
  hideImageArea();
  showPlaceholder(translate("viewer.psbNotSupportedHint"));
}

function showMedia(url: string, format: string): void {
  const { signal } = currentPreview();
  const element = el("div");
  showMediaElement(element);
  signal.addEventListener("abort", () => element.remove()); // behind the next preview, a film would be heard on
  const options = { label: byId("viewer-thumb-label"), target: saveTargetOf(url), signal };
  if (!renderMedia({ url, extension: format }, element, options)) element.append(createNoPreviewHint(format));
}

function showNoPreview(format: string): void {
  showMediaElement(el("div", {}, createNoPreviewHint(format)));
}

/** A file inside an archive can't be saved, and neither can one without an asset. */
function saveTargetOf(url: string): SaveTarget | null {
  const modelId = viewerApp.getCurrentModelId();
  return modelId && archiveMatchOf(url) === undefined ? { modelId, relPath: previewFilePath(url) } : null;
}
