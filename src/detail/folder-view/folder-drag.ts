import { dragArchiveEntryOut, dragFromDesktop } from "../../preview/viewer/drag-out.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import type { FolderItem } from "./folder-items.ts";

/** Drags a file to other programs; from a browser, its address. */
export function dragFolderItem(event: DragEvent, { folder }: Asset, { url, name, file }: FolderItem): void {
  if (file?.localName) {
    if (dragFromDesktop(event, { folder, localName: file.localName })) return;
  } else if (file?.archivePath && desktopBridge()?.dragZipSync) {
    dragArchiveEntryOut(event, file.archivePath);
    return;
  }
  event.dataTransfer?.setData("text/uri-list", new URL(url, location.href).href);
  event.dataTransfer?.setData("text/plain", name);
}
