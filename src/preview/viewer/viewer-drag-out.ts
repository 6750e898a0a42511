import { isOfferedHere } from "../../shell/desktop-bridge.ts";
import { byId } from "../../shell/element.ts";
import { currentPreview } from "../current-preview.ts";
import { previewFilePath } from "../preview-address.ts";
import { dragArchiveEntryOut, dragFileOut } from "./drag-out.ts";
import { viewerApp } from "./viewer-app.ts";

/** Offers a button from which the shown model can be dragged into a slicer. */
export function setupViewerDragOut(url: string): void {
  const button = byId("ctrl-drag");
  if (!button) return;
  button.hidden = !isOfferedHere("startDrag");
  button.draggable = true;
  button.ondragstart = (event) => dragPreviewOut(event, url);
}

function dragPreviewOut(event: DragEvent, url: string): void {
  const preview = currentPreview();
  if (preview.archiveMatch !== undefined) {
    preview.archiveTempPath = dragArchiveEntryOut(event, previewFilePath(url), preview.archiveTempPath);
    return;
  }
  const folders = url
    .replace(/^.*?\/downloads\//, "")
    .split("/")
    .map(decodeURIComponent);
  const localName = folders.pop()!;
  dragFileOut(event, { folder: folders.join("/"), localName, name: nameOf(localName), url });
}

/** The user knows the file by the name that its asset has for it. */
function nameOf(localName: string): string {
  const asset = viewerApp.getModels().find(({ id }) => id === viewerApp.getCurrentModelId());
  return asset?.files?.find((file) => file.localName === localName)?.name ?? localName;
}
