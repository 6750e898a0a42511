import { openSite } from "../../browser/site-links.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { managedFolder } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { isOfferedHere } from "../../shell/desktop-bridge.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { detailModuleKind } from "../asset-kind.ts";
import { findDetailAsset, getPreferredSlicerFile, holdDetailAsset } from "../shown-asset.ts";
import { canOpenInSlicer, openSlicerPopup } from "../slicer/slicer-popup.ts";
import { askToTrash } from "./asset-trash.ts";

type HeaderApp = Pick<AppContext, "getCurrentModelId" | "fetchModels">;

let app: HeaderApp = standBy;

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

export function renderDetailHeader({ name, sourceUrl }: Asset): void {
  const title = byId("detail-name");
  if (title) {
    title.textContent = name;
    title.title = name;
    title.dir = "auto";
  }
  setHidden("open-source-btn", !sourceUrl || !isOfferedHere("browserWorkspace"));
}

/** Offers what can be done with the files of an asset that are here. */
export function renderFileActions(asset: Asset): void {
  const local = (asset.files ?? []).filter((file) => file.downloaded && file.localName);
  renderExportButton(asset.assetType === "product" || local.length > 0);
  // The server opens no folder outside the library.
  setHidden("open-folder-btn", local.length === 0 && managedFolder(asset) === null);
  setHidden("open-slicer-btn", !canOpenInSlicer(asset));
  setHidden("analyze-btn", detailModuleKind(asset) !== "3d_model" || local.length === 0);
}

function renderExportButton(canExport: boolean): void {
  const button = byId<HTMLButtonElement>("detail-export-btn");
  if (!button) return;
  const key = canExport ? "export.toComputer" : "export.noFiles";
  button.disabled = !canExport;
  button.hidden = !isOfferedHere("chooseExportDirectory");
  button.dataset.i18nTitle = key;
  button.title = translate(key);
  button.setAttribute("aria-label", button.title);
}

function openSource(): void {
  const address = shownAsset()?.sourceUrl;
  if (address) openSite(address);
}

/** The server shows the folder in the system's file manager. */
async function openFolder(): Promise<void> {
  const asset = shownAsset();
  if (!asset) return;
  const file = (asset.files ?? []).find(({ downloaded, localName }) => downloaded && localName);
  const folder = managedFolder(asset);
  const query = new URLSearchParams();
  if (folder) query.set("folder", folder);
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
