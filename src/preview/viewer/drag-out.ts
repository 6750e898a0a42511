import { desktopBridge } from "../../shell/desktop-bridge.ts";

/*
 * Files dragged out of the page, into a slicer or a folder. The desktop does it with the real file; a browser can only
 * be told what to download. All of this belongs into a `dragstart`.
 */

/** Drags a file of the library's own. */
export function dragFileOut(
  event: DragEvent,
  file: { folder?: string | null; localName: string; name: string; url: string },
): void {
  if (!dragFromDesktop(event, file)) offerDownload(event, file);
}

/** Lets the drag carry an address, from which the place where it ends gets the file. */
export function offerDownload(event: DragEvent, { name, url }: { name: string; url: string }): void {
  const address = new URL(url, location.href).href;
  event.dataTransfer?.setData("DownloadURL", `application/octet-stream:${name}:${address}`);
}

/** False where the desktop can't drag files: the page's own drag goes on, and has to carry something. */
export function dragFromDesktop(event: DragEvent, file: { folder?: string | null; localName: string }): boolean {
  const bridge = desktopBridge();
  if (!bridge?.startDrag) return false;
  event.preventDefault();
  bridge.startDrag(file.folder ?? "", file.localName);
  return true;
}

/**
 * Drags a file inside an archive, which only the desktop can do. It is unpacked for that, unless it was already. Answers
 * where it lies then, for the next time; null when nothing is dragged.
 */
export function dragArchiveEntryOut(event: DragEvent, archivePath: string, tempPath?: string | null): string | null {
  event.preventDefault();
  const bridge = desktopBridge();
  if (!bridge?.dragZipSync) return null;
  if (!tempPath) return bridge.dragZipSync(archivePath);
  bridge.startDragFile(tempPath);
  return tempPath;
}
