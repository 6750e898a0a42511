import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { splitThreeMf } from "../../preview/viewer/threemf-split.ts";
import { managedFolder } from "../../shell/assets/asset-addresses.ts";
import { fileTypeIconName } from "../../shell/assets/asset-icons.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { formatBytes } from "../../shell/display-values.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import {
  fileDisplayName,
  fileDisplayPath,
  fileExtension,
  isArchiveEntry,
  isDotUnderscoreName,
  isLocalFile,
  type LocalFile,
} from "../asset-files.ts";
import { onFileAdded } from "../shown-asset.ts";
import { dragAssetFile, preExtractEntry } from "./file-drag.ts";
import { previewAssetFile } from "./file-preview.ts";
import { downloadRemoteFile } from "./remote-download.ts";

onFileAdded(renderFiles);

/** Lists the files of an asset, with what can be done with each. */
export function renderFiles(asset: Asset): void {
  const files = (asset.files ?? []).filter((file) => !isDotUnderscoreName(fileDisplayPath(file)));
  const rows = files.map((file) => createFileRow(asset, file));
  byId("file-list")?.replaceChildren(
    ...(rows.length > 0 ? rows : [el("p", { className: "hint" }, translate("detail.noFiles"))]),
  );
}

function createFileRow(asset: Asset, file: AssetFileEntry): HTMLElement {
  const name = fileDisplayName(file);
  const isHere = isLocalFile(file) || isArchiveEntry(file);
  const action = createAction(asset, file);
  const row = el(
    "div",
    { className: "file-row", draggable: isHere },
    icon(fileTypeIconName(name)),
    el("button", { type: "button", className: "cut", dir: "auto", title: name }, name),
    el("span", { className: isArchiveEntry(file) ? "meta num zip-inner" : "meta num" }, describeFile(file)),
    action,
  );
  row.addEventListener("click", ({ target }) => {
    if ((target as Element).closest(".action")) return;
    selectRow(row);
    previewAssetFile(asset, file);
  });
  row.addEventListener("contextmenu", (event) => {
    event.preventDefault();
    openFileMenu(asset, file, () => action?.click());
  });
  if (isArchiveEntry(file)) row.addEventListener("mousedown", () => void preExtractEntry(file.archivePath));
  if (isHere) row.addEventListener("dragstart", (event) => dragRow(event, asset, file));
  return row;
}

function describeFile(file: AssetFileEntry): string {
  if (isLocalFile(file)) return formatBytes(file.size);
  if (isArchiveEntry(file)) return [formatBytes(file.size), "ZIP"].filter(Boolean).join(" · ");
  return translate("detail.notDownloaded");
}

function createAction(asset: Asset, file: AssetFileEntry): HTMLButtonElement | null {
  if (!file.downloaded && file.url) {
    const button = el("button", { type: "button", className: "btn btn-small action" }, translate("detail.downloadBtn"));
    button.addEventListener("click", () => void downloadRemoteFile(asset.id, file, button));
    return button;
  }
  if (!canSplit(file)) return null;
  const title = translate("detail.split3mfTitle");
  const button = el("button", { type: "button", className: "icon-btn action", title }, icon("box"));
  button.addEventListener("click", () => void askAndSplit(asset, file.localName, button));
  return button;
}

function canSplit(file: AssetFileEntry): file is LocalFile {
  return isLocalFile(file) && fileExtension(file) === "3mf";
}

async function askAndSplit(asset: Asset, localName: string, button: HTMLButtonElement): Promise<void> {
  if (!(await confirmDialog(translate("confirmSplit3mf"), { title: translate("splitPartsTitle") }))) return;
  button.disabled = true;
  button.replaceChildren(icon("hourglass"));
  const folder = managedFolder(asset);
  await splitThreeMf(asset.id, folder ? `${folder}/${localName}` : localName);
  button.disabled = false;
  button.replaceChildren(icon("box"));
}

function selectRow(row: HTMLElement): void {
  for (const other of row.parentElement?.querySelectorAll(".selected") ?? []) other.classList.remove("selected");
  row.classList.add("selected");
}

function dragRow(event: DragEvent, asset: Asset, file: AssetFileEntry): void {
  if (isLocalFile(file)) console.info("[Drag] local file:", file.localName, "folder:", managedFolder(asset));
  dragAssetFile(event, asset, file);
}

let forgetLastMenu = () => {};

/** The desktop's own menu; a browser has none for files. */
function openFileMenu(asset: Asset, file: AssetFileEntry, split: () => void): void {
  const bridge = desktopBridge();
  if (!bridge?.popupFileMenu) return;
  forgetLastMenu();
  forgetLastMenu = bridge.onSplit3mf(split);
  void bridge.popupFileMenu({
    archivePath: isArchiveEntry(file) ? file.archivePath : undefined,
    localName: isLocalFile(file) ? file.localName : null,
    folder: managedFolder(asset),
    is3mf: canSplit(file),
    modelId: asset.id,
  });
}
