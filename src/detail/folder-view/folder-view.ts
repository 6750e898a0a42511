import { revealAssetCard } from "../../library/grid/render-library.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId, el } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { libraryStore } from "../../shell/store.ts";
import { showToast } from "../../shell/toast.ts";
import { ownPictureNames } from "../asset-files.ts";
import { closeFilePanel, showFilePreview } from "./file-preview.ts";
import { createFolderCard } from "./folder-card.ts";
import { dragFolderItem } from "./folder-drag.ts";
import { type FolderItem, folderItemsOf, isUsableFolderFile } from "./folder-items.ts";
import { markOnly, toggleFolderSelectAll, toggleMark } from "./folder-marks.ts";
import { queueMiniPreviews } from "./mini-previews.ts";

interface OpenFolder {
  asset: Asset;
  items: ReadonlyMap<HTMLElement, FolderItem>;
  /** What the library listed then. */
  query: string;
  /** Ends the drawing of the cards' models. */
  closing: AbortController;
}

let app: Pick<AppContext, "getModels" | "getFilterState" | "getCurrentModelId" | "closeRightPanel" | "renderLibrary"> =
  standBy;
let folder: OpenFolder | null = null;

export function initFolderView(given: typeof app): void {
  app = given;
  byId("fg-back")?.addEventListener("click", leaveFolderView);
  byId("fg-select-all-btn")?.addEventListener("click", toggleFolderSelectAll);
  const grid = byId("fg-grid");
  if (grid) bindCards(grid);
  document.addEventListener("qv:model-opened", closeFilePanel); // the panel belongs to an asset now
  // Whoever asks for other assets wants to see their cards.
  libraryStore.on("filters:changed", () => {
    if (folder && folder.query !== listedQuery()) leaveFolderView();
  });
}

export function getFolderViewAssetId(): string | null {
  return folder?.asset.id ?? null;
}

/** Shows the files of a loaded asset in the place of the library's cards. */
export function openFolderView(id: string): void {
  const asset = app.getModels().find((one) => one.id === id);
  const grid = byId("fg-grid");
  const scroller = byId("fg-grid-wrap");
  if (!asset || !grid || !scroller) return;
  folder?.closing.abort();
  app.closeRightPanel();
  closeFilePanel();
  const items = new Map(folderItemsOf(asset).map((item) => [createFolderCard(item), item]));
  folder = { asset, items, query: listedQuery(), closing: new AbortController() };
  reportItems(asset, items.size);
  grid.replaceChildren(
    ...(items.size > 0 ? items.keys() : [el("p", { className: "hint" }, translate("detail.noFiles"))]),
  );
  showHead(asset);
  markOnly();
  byId("folder-grid-view")?.classList.add("active");
  scroller.scrollTop = 0;
  (grid.querySelector<HTMLElement>(".file-card") ?? byId("fg-back"))?.focus();
  queueMiniPreviews(items, scroller, folder.closing.signal);
}

/** Back to the library's cards. */
export function leaveFolderView(): void {
  if (!folder) return;
  const { asset, closing } = folder;
  folder = null;
  closing.abort();
  closeFilePanel();
  const view = byId("folder-grid-view");
  const hadFocus = view?.contains(document.activeElement);
  view?.classList.remove("active");
  byId("fg-grid")?.replaceChildren();
  if (!app.getCurrentModelId()) app.closeRightPanel(); // it showed a file
  app.renderLibrary();
  if (hadFocus) revealAssetCard(asset.id)?.focus();
}

function reportItems({ files = [] }: Asset, items: number): void {
  const inArchives = files.filter((file) => file.archivePath).length;
  const local = files.filter((file) => file.localName).length;
  console.info("[FolderView]", { items, files: files.length, inArchives, local });
}

/** How far the list was read, and how it is laid out, doesn't matter. */
function listedQuery(): string {
  const { page: _page, viewMode: _viewMode, ...query } = app.getFilterState();
  return JSON.stringify(query);
}

function showHead(asset: Asset): void {
  const files = (asset.files ?? []).filter((file) => file.downloaded && isUsableFolderFile(file));
  const pictures = ownPictureNames(asset).length + (asset.cover ? 1 : 0);
  const title = byId("fg-title");
  title?.replaceChildren(asset.name);
  title?.setAttribute("title", asset.name);
  byId("library-result-count")?.replaceChildren(translate("libraryCommand.resultCount", 1));
  byId("stat-files")?.replaceChildren(translate("libraryCommand.fileCount", files.length + pictures));
}

/** One set of listeners serves all cards. */
function bindCards(grid: HTMLElement): void {
  grid.addEventListener("click", (event) => {
    const { card, item } = partsOf(event);
    if (!folder || !card || !item) return;
    if (event.ctrlKey || event.metaKey) {
      toggleMark(card);
      return;
    }
    markOnly(card);
    showFilePreview(folder.asset, item);
  });
  grid.addEventListener("keydown", (event) => {
    const { card } = partsOf(event);
    if (!card || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    const { ctrlKey, metaKey } = event;
    card.dispatchEvent(new MouseEvent("click", { bubbles: true, ctrlKey, metaKey }));
  });
  grid.addEventListener("dragstart", (event) => {
    const { item } = partsOf(event);
    if (folder && item) dragFolderItem(event, folder.asset, item);
  });
  grid.addEventListener("contextmenu", (event) => {
    const { item } = partsOf(event);
    if (!folder || !item) return;
    event.preventDefault();
    void copyPath(folder.asset, item);
  });
}

function partsOf(event: Event): { card?: HTMLElement | null; item?: FolderItem } {
  const card = (event.target as Element).closest<HTMLElement>(".file-card");
  return { card, item: card ? folder?.items.get(card) : undefined };
}

/** The path within the data folder; of what has none, the address. */
async function copyPath({ folder }: Asset, { url, file }: FolderItem): Promise<void> {
  const path = file?.localName ? ["downloads", folder, file.localName].filter(Boolean).join("/") : url;
  try {
    await navigator.clipboard.writeText(path);
    showToast(translate("folderView.pathCopied"), "success");
  } catch {
    // The browser doesn't allow it.
  }
}

declare global {
  interface Window {
    _openFolderView?: typeof openFolderView;
    closeFolderView?: typeof leaveFolderView;
  }
}
window._openFolderView = openFolderView;
window.closeFolderView = leaveFolderView;
