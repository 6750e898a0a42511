/*
 * Sorts a drop into folders, which are imported by their path on disk, and loose files, which are
 * passed on as File objects, then calls the matching start function on the window. Items are
 * preferred as the source because they can tell a folder from a file; the plain file list is the
 * fallback. Paths come from the desktop bridge or from the file itself.
 */
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { translate } from "../shell/i18n.ts";

/** The project that new assets join. */
export interface TargetProject {
  id: string;
  name: string;
}

const EAGLE_LIBRARY = /\.library$/i;

/** Starts the import that fits what was dropped: files, folders, or both at once. */
export async function importDroppedItems(dropped: DataTransfer, target: TargetProject | null): Promise<void> {
  // Must stay ahead of any await: the browser lets the drop's items be read only while its event
  // is being handled.
  const { dirPaths, looseFiles } = splitDroppedItems(dropped);
  await startFittingImport(looseFiles, dirPaths, target);
}

export async function startFittingImport(
  files: File[],
  folderPaths: string[],
  target: TargetProject | null,
): Promise<void> {
  // Both kinds are tested first, else a mixed drop would lose its files or its folders. When
  // nothing was dropped, nothing starts.
  if (files.length > 0 && folderPaths.length > 0) await window.startMixedImport?.(files, folderPaths, target);
  else if (folderPaths.length > 0) await window.startFolderImport?.(folderPaths, target);
  else if (files.length > 0) await window.startLocalFileImport?.(files, target);
}

/** Throws when a folder's place on disk can't be found out, as in a browser without the desktop. */
export function splitDroppedItems({ items, files }: Pick<DataTransfer, "items" | "files">): {
  dirPaths: string[];
  looseFiles: File[];
} {
  const dropped = items?.length > 0 ? readItems(items) : readFiles(files);
  // One folder without a path throws here and so stops the whole drop, loose files included.
  const dirPaths = dropped.filter(({ isFolder }) => isFolder).map(({ file }) => requirePath(file));
  return { dirPaths, looseFiles: dropped.filter(({ isFolder }) => !isFolder).map(({ file }) => file) };
}

export function holdsFolder(dropped: Pick<DataTransfer, "items"> | null): boolean {
  return [...(dropped?.items ?? [])].some(isFolderItem);
}

/**
 * Without webkitGetAsEntry, or when it gives no entry, the item counts as a file.
 */
export function isFolderItem(item: DataTransferItem): boolean {
  return item.webkitGetAsEntry?.()?.isDirectory ?? false;
}

/** Empty for a file whose place isn't known. */
function desktopPathForFile(file: File): string {
  try {
    const path = desktopBridge()?.getPathForFile(file);
    // An empty path from the bridge is treated like a missing bridge: the file's own path is tried
    // next.
    if (path) return path;
  } catch {
    // the file may know its path itself
  }
  return (file as File & { path?: string }).path ?? "";
}

interface DroppedFile {
  file: File;
  isFolder: boolean;
}

function readItems(items: DataTransferItemList): DroppedFile[] {
  return [...items].flatMap((item) => {
    // Dragged text and links are items of kind "string" and are left out.
    const file = item.kind === "file" ? item.getAsFile() : null;
    return file ? [{ file, isFolder: isFolderItem(item) }] : [];
  });
}

function readFiles(files: FileList): DroppedFile[] {
  // The path is tested first and the name only if there is none, so "Shop.LIBRARY" is still
  // recognised without the desktop. Requiring its path may then fail in splitDroppedItems.
  return [...files].map((file) => ({ file, isFolder: EAGLE_LIBRARY.test(desktopPathForFile(file) || file.name) }));
}

function requirePath(folder: File): string {
  const path = desktopPathForFile(folder);
  if (!path) throw new Error(translate("importUi.directoryPathUnavailable"));
  return path;
}

declare global {
  // Optional, so a start that isn't installed is skipped by the calls above without an error.
  interface Window {
    startFolderImport?: (folderPaths: string[], target?: TargetProject | null) => Promise<void>;
    startLocalFileImport?: (files: readonly File[], target?: TargetProject | null) => Promise<void>;
    startMixedImport?: (files: readonly File[], folderPaths: string[], target?: TargetProject | null) => Promise<void>;
  }
}
