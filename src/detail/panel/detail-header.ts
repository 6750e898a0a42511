import { openBookmark } from "../../browser/browser-tabs.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { viewable3dExtensions } from "../../shell/format-registry.ts";
import { translate } from "../../shell/i18n.ts";
import type { Asset } from "../../shell/library-records.ts";
import { showToast } from "../../shell/toast.ts";
import { fileExtension, isDotUnderscoreName } from "../files/asset-files.ts";
import { canOpenInSlicer, openSlicerPopup } from "../slicer/slicer-popup.ts";
import { askToTrash } from "./asset-trash.ts";
import {
  findDetailAsset,
  getPreferredSlicerFile,
  holdDetailAsset,
  onFileAdded,
  preferSlicerFile,
} from "./shown-asset.ts";

type HeaderApp = Pick<AppContext, "getCurrentModelId" | "fetchModels">;

let app: HeaderApp = standBy;
onFileAdded(updateSlicerButton);

export function bindDetailHeader(given: HeaderApp, closePanel: () => boolean): void {
  app = given;
  onClick("back-btn", () => closePanel());
  onClick("open-source-btn", openSource);
  onClick("open-folder-btn", () => void openFolder());
  onClick("open-slicer-btn", (button) => {
    const asset = shownAsset();
    if (asset) openSlicerPopup(asset, button, getPreferredSlicerFile() ?? undefined);
  });
  onClick("delete-model-btn", () => void trashShownAsset(closePanel));
}

/** Offers what can be done with an asset; its kind decides about slicer and analysis. */
export function renderDetailHeader(asset: Asset, kind: string): void {
  const name = byId("detail-name");
  if (name) {
    name.textContent = asset.name;
    name.title = asset.name;
    name.dir = "auto";
  }
  const local = (asset.files ?? []).filter((file) => file.downloaded && file.localName);
  show("open-source-btn", Boolean(asset.sourceUrl));
  renderExportButton(asset.assetType === "product" || local.length > 0);
  show("open-folder-btn", local.length > 0 || Boolean(asset.folder));
  const model = local.find(
    (file) => !isDotUnderscoreName(file.localName!) && viewable3dExtensions.has(fileExtension(file)),
  );
  preferSlicerFile(kind === "3d_model" ? (model?.localName ?? null) : null);
  updateSlicerButton(asset);
  // Other models are analysed by a tool that the assistant brings.
  const hasStl = local.some((file) => fileExtension(file) === "stl");
  show("analyze-btn", kind === "3d_model" && hasStl);
}

export function updateSlicerButton(asset: Asset): void {
  if (asset.id === app.getCurrentModelId()) show("open-slicer-btn", canOpenInSlicer(asset));
}

function renderExportButton(canExport: boolean): void {
  const button = byId<HTMLButtonElement>("detail-export-btn");
  if (!button) return;
  const key = canExport ? "export.toComputer" : "export.noFiles";
  button.disabled = !canExport;
  button.dataset.i18nTitle = key;
  button.title = translate(key);
  button.setAttribute("aria-label", button.title);
}

function openSource(): void {
  const address = shownAsset()?.sourceUrl;
  if (address) openBookmark(address);
}

/** The server shows the folder in the system's file manager. */
async function openFolder(): Promise<void> {
  const asset = shownAsset();
  if (!asset) return;
  const file = (asset.files ?? []).find(({ downloaded, localName }) => downloaded && localName);
  const query = new URLSearchParams();
  if (asset.folder) query.set("folder", asset.folder);
  if (file?.localName) query.set("file", file.localName);
  const text = query.toString();
  try {
    await apiClient.get(`/api/open-folder${text && `?${text}`}`);
  } catch {
    // There is nothing to add to what the file manager shows, or doesn't.
  }
}

async function trashShownAsset(closePanel: () => boolean): Promise<void> {
  const asset = shownAsset();
  if (!asset) return;
  try {
    if (!(await askToTrash(asset.id, asset.name))) return;
  } catch (error) {
    showToast(errorMessage(error), "error");
    return;
  }
  if (app.getCurrentModelId() === asset.id) {
    holdDetailAsset(null);
    closePanel();
  }
  await app.fetchModels();
}

function shownAsset(): Asset | null {
  return findDetailAsset(app.getCurrentModelId());
}

function onClick(id: string, act: (button: HTMLElement) => void): void {
  const button = byId(id);
  button?.addEventListener("click", () => act(button));
}

function show(id: string, isShown: boolean): void {
  const element = byId(id);
  if (element) element.hidden = !isShown;
}
