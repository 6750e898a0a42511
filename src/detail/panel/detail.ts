import { revealAssetCard } from "../../library/grid/render-library.ts";
import { hideImageArea, removeMediaElement, showPicture, showPlaceholder } from "../../preview/image-area.ts";
import { clearViewerObject, resetViewer } from "../../preview/viewer/viewer.ts";
import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { assetCoverUrl } from "../../shell/assets/asset-addresses.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { createTabs } from "../../shell/tabs.ts";
import { showToast } from "../../shell/toast.ts";
import { isLocalFile, mainModelFile } from "../asset-files.ts";
import { detailModuleKind } from "../asset-kind.ts";
import { cancelFileThumbnails } from "../files/file-thumbnails.ts";
import { saveNotesNow } from "../info/asset-notes.ts";
import { addTypedTags } from "../info/tag-editor.ts";
import { readAsset } from "../read-asset.ts";
import { connectDetail, findDetailAsset, holdDetailAsset, preferSlicerFile } from "../shown-asset.ts";
import { initAssetTrash } from "./asset-trash.ts";
import { registerBuiltinDetailAdapters } from "./builtin-adapters.ts";
import { canLeaveDetailAdapter, destroyDetailAdapter, renderDetailAdapter } from "./detail-adapters.ts";
import { bindDetailHeader, renderDetailHeader } from "./detail-header.ts";
import { bindDetailSections, renderDetailSections } from "./detail-sections.ts";
import { bindPanelSize, leaveFullscreen } from "./panel-size.ts";

type DetailPanelApp = Pick<
  AppContext,
  | "getModels"
  | "getCurrentModelId"
  | "setCurrentModelId"
  | "fetchModels"
  | "renderLibrary"
  | "renderSidebar"
  | "getCollections"
  | "trackHistory"
  | "sortedFiltered"
  | "getSelectedIds"
>;

let app: DetailPanelApp = standBy;
const openings = createLateAnswerGuard();
const detailTabs = createTabs(["preview", "files", "info", "production"]);

export function initDetail(given: DetailPanelApp): void {
  app = given;
  connectDetail(given);
  registerBuiltinDetailAdapters();
  detailTabs.bind();
  bindPanelSize();
  bindDetailHeader(given, closeRightPanel);
  bindDetailSections(given);
  initAssetTrash(given);
}

/** Shows an asset that the library has loaded, or the one that is open already. */
export function openDetail(id: string): boolean {
  const asset = findDetailAsset(id);
  if (!asset || !mayLeaveFor(id)) return false;
  openings.forget();
  showAssetDetail(asset);
  return true;
}

/** Shows an asset wherever it stands; rejects when it can't be read. */
export async function openDetailById(id: string): Promise<boolean> {
  if (!mayLeaveFor(id) || !id) return false;
  openings.forget();
  const counts = openings.ask();
  const asset = findDetailAsset(id) ?? (await readAsset(id));
  if (!counts() || asset?.id !== id) return false;
  showAssetDetail(asset);
  return true;
}

/** False when what is shown there refuses to be left. */
export function closeRightPanel(): boolean {
  if (!canLeaveDetailAdapter()) return false;
  saveNotesNow();
  addTypedTags();
  const hadFocus = byId("right-panel")?.contains(document.activeElement);
  byId("app-body")?.classList.remove("rp-open");
  leaveFullscreen();
  app.setCurrentModelId(null);
  holdDetailAsset(null);
  openings.forget();
  cancelFileThumbnails();
  destroyDetailAdapter();
  resetViewer();
  clearViewerObject();
  hideImageArea();
  removeMediaElement();
  for (const card of document.querySelectorAll<HTMLElement>(".selected-preview")) {
    card.classList.remove("selected-preview");
    if (hadFocus) card.focus({ preventScroll: true }); // the user goes on from where they came
  }
  return true;
}

/** Opens the asset that stands so many places further in the list. */
export function navigateDetail(step: number): void {
  const assets = app.sortedFiltered();
  const index = assets.findIndex(({ id }) => id === app.getCurrentModelId());
  const target = index < 0 ? undefined : assets[index + step];
  const isAmongCards = document.activeElement?.closest("#card-grid");
  if (!target || !openDetail(target.id)) return;
  const card = revealAssetCard(target.id);
  if (isAmongCards) card?.focus({ preventScroll: true }); // else it would scroll away with the card that has it
}

function showAssetDetail(asset: Asset): void {
  saveNotesNow();
  if (asset.id !== app.getCurrentModelId()) addTypedTags(); // else it is only drawn anew, perhaps amid a word
  holdDetailAsset(asset);
  app.setCurrentModelId(asset.id);
  window.__qvAppContext ??= { view: "library", selectedModelId: null };
  window.__qvAppContext.selectedModelId = asset.id;
  announce("qv:model-opened", { id: asset.id, assetType: asset.assetType });

  showPanel();
  app.trackHistory(asset.id);
  app.renderSidebar();
  const kind = detailModuleKind(asset);
  showKind(kind);
  detailTabs.select("preview");
  renderDetailHeader(asset);
  announce("qv:detail-model-changed", { model: asset });
  const model = kind === "3d_model" ? mainModelFile(asset.files) : undefined;
  preferSlicerFile(model && isLocalFile(model) ? model.localName : null);
  renderDetailSections(asset);
  clearViewer(asset);
  const context = {
    api: apiClient,
    showToast,
    openDetail,
    fetchModels: app.fetchModels,
    renderLibrary: app.renderLibrary,
    getCurrentAssetId: app.getCurrentModelId,
    desktopBridge: desktopBridge(),
  };
  renderDetailAdapter(byId("viewer-panel")!, asset, context).catch((error) => {
    console.error("[preview] render failed", error);
    showToast(translate("detail.previewLoadFailed"), "error");
  });
}

/** Until an adapter has drawn something, the cover stands for the asset. */
function clearViewer(asset: Asset): void {
  for (const id of ["material-estimate-section", "part-select-overlay"]) setHidden(id, true);
  resetViewer();
  clearViewerObject();
  removeMediaElement();
  const cover = assetCoverUrl(asset);
  const showNothing = () => {
    hideImageArea();
    showPlaceholder();
  };
  if (cover) showPicture(cover).catch(showNothing);
  else showNothing();
  if (!asset.cover && cover?.includes("/api/zip-entry")) void takeCoverFromArchive(asset.id);
}

/** A picture inside an archive is slow to read; a copy of it serves from then on. */
async function takeCoverFromArchive(id: string): Promise<void> {
  try {
    const path = `/api/models/${encodeURIComponent(id)}/cover-from-zip`;
    const { cover, already } = await apiClient.post<{ cover?: string; already?: boolean }>(path, {});
    if (cover && !already) await app.fetchModels();
  } catch {
    // The asset is shown with the picture in the archive, as before.
  }
}

function mayLeaveFor(id: string): boolean {
  return id === app.getCurrentModelId() || canLeaveDetailAdapter();
}

function showPanel(): void {
  byId("app-body")?.classList.add("rp-open");
  byId("selection-summary-view")?.classList.remove("active");
  byId("file-detail-view")?.classList.remove("active");
  setHidden("detail-view", false);
}

/** The styles lay the panel out by the kind of asset. */
function showKind(kind: string): void {
  const classes = byId("detail-view")?.classList;
  if (!classes) return;
  for (const name of [...classes]) if (name.startsWith("mod-active-")) classes.remove(name);
  classes.add(kind === "3d_model" ? "mod-active-3d" : `mod-active-${kind.replaceAll("_", "-")}`);
  classes.toggle("product-detail-active", kind === "product");
}

function announce(name: string, detail: unknown): void {
  document.dispatchEvent(new CustomEvent(name, { detail }));
}

declare global {
  interface Window {
    openDetail?: typeof openDetail;
    closeRightPanel?: typeof closeRightPanel;
  }
}
window.openDetail = openDetail;
window.closeRightPanel = closeRightPanel;
