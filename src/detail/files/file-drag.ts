import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { dragArchiveEntryOut, dragFileOut } from "../../preview/viewer/drag-out.ts";
import { managedFolder } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { fileDisplayName, filePreviewUrl, isArchiveEntry, isLocalFile } from "../asset-files.ts";

/*
 * Files of an asset that are dragged to other programs. Those inside archives have to be unpacked for that, which
 * begins as soon as the mouse is pressed on one.
 */

const extractedEntryPaths = new Map<string, string>();
const beingExtracted = new Set<string>();

export function dragAssetFile(event: DragEvent, asset: Asset, file: AssetFileEntry, mayUnpackNow = false): void {
  if (isArchiveEntry(file)) dragEntry(event, file.archivePath, mayUnpackNow);
  else if (isLocalFile(file)) {
    const { localName } = file;
    const url = filePreviewUrl(asset, file)!;
    dragFileOut(event, { folder: managedFolder(asset), localName, name: fileDisplayName(file), url });
  }
}

/** Unpacking within the gesture holds up the page; otherwise the user is asked to drag again in a moment. */
export function dragEntry(event: DragEvent, archivePath: string, mayUnpackNow = false): void {
  event.preventDefault();
  const known = extractedEntryPath(archivePath);
  const path = known || mayUnpackNow ? dragArchiveEntryOut(event, archivePath, known) : null;
  if (path) extractedEntryPaths.set(archivePath, path);
  else if (desktopBridge()?.startDragFile) showToast(translate("detail.zipDragRetryToast"));
}

/** Where a file from an archive lies; null while it is still being unpacked, which this begins if need be. */
function extractedEntryPath(archivePath: string): string | null {
  const path = extractedEntryPaths.get(archivePath);
  if (!path) void preExtractEntry(archivePath);
  return path ?? null;
}

export async function preExtractEntry(archivePath: string): Promise<void> {
  if (extractedEntryPaths.has(archivePath) || beingExtracted.has(archivePath)) return;
  beingExtracted.add(archivePath);
  try {
    const route = `/api/zip-entry/extract?path=${encodeURIComponent(archivePath)}`;
    const response = await fetch(route, { method: "POST" });
    const { tempPath } = response.ok ? await response.json() : {};
    if (tempPath) extractedEntryPaths.set(archivePath, tempPath);
  } catch {
    // Dragging tries again.
  } finally {
    beingExtracted.delete(archivePath);
  }
}
