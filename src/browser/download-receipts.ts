/*
 * Puts a row above the embedded web page for an asset that a download has become, with buttons to
 * preview it, open it in a slicer or close the row. The rows are kept in one map by asset id, so a
 * repeated download of the same asset relabels its row instead of adding another. The label is
 * shown at once, while the picture and the slicer button wait for the asset's record from the
 * server. Previewing leads into the library view and leaves a button there that leads back to the
 * tab. The buttons work through the app functions that initDownloadReceipts is given.
 */
import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { assetCoverUrl, assetImageUrl } from "../shell/assets/asset-addresses.ts";
import type { Asset } from "../shell/assets/library-records.ts";
import { byId, el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { requestBrowserLayout } from "../shell/overlays/browser-workspace-visibility.ts";
import { showToast } from "../shell/toast.ts";
import { activateBrowserTab } from "./browser-tabs.ts";
import { activeBrowserTab, findBrowserTab } from "./tab-list.ts";

interface Receipt {
  root: HTMLElement;
  showLabel(text: string): void;
  showAsset(asset: Asset): void;
}

let app: Pick<AppContext, "openDetailById" | "closeRightPanel" | "switchView" | "canOpenInSlicer" | "openSlicerPopup"> =
  standBy;
/** By the asset's id. */
const receipts = new Map<string, Receipt>();

export function initDownloadReceipts(given: typeof app): void {
  app = given;
}

/** Says above the web page which asset a download has become, until the user closes it. */
export async function showDownloadReceipt(assetId: string, filename: string, isReused: boolean): Promise<void> {
  const region = byId("browser-download-receipts");
  if (!region) return;
  const receipt = receipts.get(assetId) ?? createReceipt(assetId);
  // The map lacks the id only while the receipt is new, so this check has to come before the set
  // below. A known row keeps its place, and a new one goes on top.
  if (!receipts.has(assetId)) region.prepend(receipt.root);
  receipts.set(assetId, receipt);
  receipt.showLabel(translate(isReused ? "browserTabs.reusedBadge" : "browserTabs.downloadedBadge", filename));
  // The new layout is requested before the fetch, so a slow or failing answer doesn't hold it up.
  requestBrowserLayout();
  // Without it, the receipt has no picture and offers no slicer.
  const asset = await apiClient.get<Asset>(`/api/models/${encodeURIComponent(assetId)}`).catch(() => null);
  // The user may close the row while the request runs, and then there is nothing left to fill in.
  // A failed request gives null, whose missing id never equals assetId.
  if (asset?.id === assetId && receipt.root.isConnected) receipt.showAsset(asset);
}

function createReceipt(assetId: string): Receipt {
  const cover = el("span", { className: "qb-receipt-cover" }, icon("box", 24));
  const label = el("span", { className: "cut", role: "status" });
  const preview = textButton("browserTabs.viewPreview");
  const slicer = textButton("ctxMenu.slicerLabel");
  slicer.hidden = true;
  const close = el("button", { type: "button", className: "icon-btn", "data-i18n-title": "settingsWindow.closeTitle" });
  close.title = translate("settingsWindow.closeTitle");
  close.setAttribute("aria-label", close.title);
  close.append(icon("x", 14));
  const root = el("div", { className: "qb-receipt", "data-asset-id": assetId }, cover, label, preview, slicer, close);
  // Filled by showAsset, because the slicer needs the whole record and not just the id. Until then
  // a click on the slicer button does nothing.
  let shown: Asset | null = null;
  preview.addEventListener("click", () => void openAsset(assetId, preview));
  slicer.addEventListener("click", () => shown && app.openSlicerPopup(shown, slicer));
  close.addEventListener("click", () => closeReceipt(assetId));
  return { root, showLabel, showAsset };

  function showLabel(text: string): void {
    // The title repeats the text, so that a label too long for its row can still be read in full
    // by hovering.
    label.textContent = label.title = text;
  }

  function showAsset(asset: Asset): void {
    shown = asset;
    slicer.hidden = !app.canOpenInSlicer(asset);
    const address = assetCoverUrl(asset);
    if (address) cover.replaceChildren(createPicture(address, assetImageUrl(asset)));
  }
}

function createPicture(address: string, spareAddress: string | null): HTMLImageElement {
  const image = el("img", { alt: "", src: address });
  // A spare equal to the first address is dropped, since it would only repeat the load that has
  // just failed.
  let spare = spareAddress === address ? null : spareAddress;
  // There are at most two attempts. The first error moves on to the spare and clears it, so a
  // second error finds null and takes the image out.
  image.addEventListener("error", () => {
    if (spare) image.src = spare;
    else image.remove();
    spare = null;
  });
  return image;
}

function closeReceipt(assetId: string): void {
  receipts.get(assetId)?.root.remove();
  receipts.delete(assetId);
  // The close button that had the focus is gone by now. The focus moves to the first button of the
  // topmost remaining row, or to the library button when no row is left.
  const next = document.querySelector<HTMLElement>("#browser-download-receipts .qb-receipt button");
  (next ?? byId("qb-library-btn"))?.focus();
  requestBrowserLayout();
}

async function openAsset(assetId: string, button: HTMLElement): Promise<void> {
  // Read before the wait below, because another tab may be active by the time the detail has
  // opened.
  const tabId = activeBrowserTab()?.id ?? null;
  try {
    if (!(await app.openDetailById(assetId))) return;
    app.switchView("library");
    addReturnToPageButton(tabId, button);
  } catch {
    showToast(translate("browserTabs.assetUnavailable"), "error");
  }
}

/** A way from the asset back to the web page, until another asset is opened. */
function addReturnToPageButton(tabId: string | null, focusTarget: HTMLElement): void {
  const actions = document.querySelector("#detail-header #dh-actions");
  if (!actions || !tabId) return;
  const button = textButton("browserTabs.returnToPage");
  // Kept in a constant because removeEventListener needs the very same function that was added.
  const remove = () => button.remove();
  document.addEventListener("qv:model-opened", remove, { once: true });
  button.addEventListener("click", () => {
    // When the panel doesn't close, the view, the button and its listener all stay as they are.
    if (!app.closeRightPanel()) return;
    remove();
    document.removeEventListener("qv:model-opened", remove);
    app.switchView("__browser__");
    // The tab may have been closed in the meantime. Then the browser view is still shown, but no
    // tab is activated.
    if (findBrowserTab(tabId)) void activateBrowserTab(tabId);
    if (focusTarget.isConnected) focusTarget.focus();
  });
  actions.prepend(button);
  button.focus();
}

function textButton(textKey: "browserTabs.viewPreview" | "browserTabs.returnToPage" | "ctxMenu.slicerLabel") {
  return el("button", { type: "button", className: "btn", "data-i18n": textKey }, translate(textKey));
}
