import { desktopBridge } from "../shell/desktop-bridge.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { topLayer } from "../shell/overlays/layers.ts";
import { showToast } from "../shell/toast.ts";
import { readPathLines } from "./dialog/folder-pane.ts";
import { isImportModalOpen } from "./dialog/import-dialog.ts";
import { isFolderItem, startFittingImport } from "./dropped-items.ts";
import { classifyFolders, describeFailedRecognition, type FolderSourceSummary } from "./folder-sources.ts";

const EDITABLE = "input, textarea, [contenteditable]:not([contenteditable='false'])";
const ABSOLUTE_PATH = /^(?:[a-z]:[\\/]|\\\\|\/)/i;

/** Files and folders that were copied elsewhere are imported by pasting them anywhere into the page. */
export function installPaste(): void {
  document.addEventListener("paste", (event) => {
    const { clipboardData } = event;
    if (!clipboardData || event.defaultPrevented || isTakenElsewhere(event.target)) return;
    const pasted = [...clipboardData.items].flatMap((item) => {
      const file = item.kind === "file" ? item.getAsFile() : null;
      return file ? [{ file, isFolder: isFolderItem(item) }] : [];
    });
    if (pasted.length > 0) {
      event.preventDefault();
      void importPastedFiles(pasted);
    } else if (isImportModalOpen()) {
      const paths = absolutePathLines(clipboardData.getData("text/plain"));
      if (paths.length > 0) event.preventDefault();
      void importPastedPaths(paths);
    }
  });
}

interface PastedFile {
  file: File;
  isFolder: boolean;
}

function isTakenElsewhere(target: EventTarget | null): boolean {
  const layer = topLayer();
  const isOtherDialog = layer !== null && layer !== byId("modal-box");
  return isOtherDialog || (target instanceof Element && target.closest(EDITABLE) !== null);
}

function absolutePathLines(text: string): string[] {
  return readPathLines(text).filter((line) => ABSOLUTE_PATH.test(line));
}

/** Some systems hand over a folder as if it were a file: only its place on disk tells. */
async function importPastedFiles(pasted: readonly PastedFile[]): Promise<void> {
  const paths = pasted.map(({ file }) => pathOf(file));
  const known = paths.filter((path) => path !== "");
  const summary = known.length > 0 ? await classifyFolders(known).catch(() => null) : null;
  const folders = foldersOf(summary);
  const isFolder = ({ isFolder }: PastedFile, index: number) => isFolder || folders.has(paths[index]!);
  const files = pasted.filter((entry, index) => !isFolder(entry, index)).map(({ file }) => file);
  const folderPaths = paths.filter((path, index) => path !== "" && isFolder(pasted[index]!, index));
  if (files.length + folderPaths.length === 0) showToast(translate("importUi.pasteNoReadableFiles"), "error");
  else await startFittingImport(files, folderPaths, null);
}

async function importPastedPaths(paths: string[]): Promise<void> {
  if (paths.length === 0) {
    showToast(translate("importUi.pastePlainTextIgnored"), "error");
    return;
  }
  try {
    const areFolders = foldersOf(await classifyFolders(paths)).size === new Set(paths).size;
    if (areFolders) await startFittingImport([], paths, null);
    else showToast(translate("importUi.pastePathTextUnsupported"), "error");
  } catch (error) {
    showToast(describeFailedRecognition(error), "error");
  }
}

function foldersOf(summary: FolderSourceSummary | null): Set<string> {
  return new Set(summary?.sources.filter(({ kind }) => kind !== "invalid").map(({ path }) => path));
}

function pathOf(file: File): string {
  try {
    return desktopBridge()?.getPathForFile(file) ?? "";
  } catch {
    return "";
  }
}
