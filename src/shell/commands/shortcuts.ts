import { type AppContext, standBy } from "../app-context.ts";
import { assetCoverUrl } from "../assets/asset-addresses.ts";
import type { Asset } from "../assets/library-records.ts";
import { byId } from "../element.ts";
import { releaseFocus } from "../overlays/a11y.ts";
import { topLayer } from "../overlays/layers.ts";
import { isShown } from "../overlays/visibility.ts";
import { getShortcutBinding, keyComboFromEvent, type ShortcutId, TEXT_FIELDS } from "./shortcut-registry.ts";
import { closeShortcutsOverlay, openShortcutsOverlay } from "./shortcuts-overlay.ts";

let app: Pick<
  AppContext,
  | "getSelectedIds"
  | "getCurrentModelId"
  | "isRpOpen"
  | "sortedFiltered"
  | "getHoveredAssetId"
  | "closeBatchEdit"
  | "closeRightPanel"
  | "getFolderViewAssetId"
  | "leaveFolderView"
  | "clearSelection"
  | "toggleSelectAll"
  | "openBatchEdit"
  | "fetchModels"
  | "navigateDetail"
  | "setModelRating"
  | "openLightbox"
> = standBy;

/** Controls that take every key for themselves. */
const TAKES_ALL_KEYS = `${TEXT_FIELDS}, video, audio`;
/** Controls that Enter and Space click. A card has taken the key already, unless it leaves it to another one. */
const TAKES_CLICK_KEYS = "button, summary, a[href], [role='button']:not(.asset-card)";

/** What Escape closes, the first of these that is open. */
const escapable: readonly { id: string; close: (overlay: HTMLElement) => void }[] = [
  { id: "batch-edit-overlay", close: () => app.closeBatchEdit() },
  { id: "shortcuts-overlay", close: closeShortcutsOverlay },
  { id: "crash-overlay", close: hide },
  { id: "smart-modal-overlay", close: hide },
  { id: "mwp-overlay", close: hide },
];

/** Turns keys that nobody else has a use for into actions on the library. */
export function initShortcuts(given: typeof app): void {
  app = given;
  document.addEventListener("keydown", handleGlobalKeydown);
}

function handleGlobalKeydown(event: KeyboardEvent): void {
  if (event.defaultPrevented || event.isComposing) return;
  const action = event.key === "Escape" ? closingAction() : libraryAction(event);
  if (!action) return;
  event.preventDefault();
  if (!event.repeat || isArrow(event.key)) action();
}

/** Closes one thing at a time, from the top; the selection goes last. */
function closingAction(): (() => unknown) | null {
  const layer = topLayer();
  for (const { id, close } of escapable) {
    const overlay = byId(id);
    // A dialog that isn't listed here has Escape to itself, with all that lies below it.
    if (overlay && isShown(overlay) && (!layer || overlay.contains(layer))) return () => close(overlay);
  }
  if (layer) return null;
  if (app.isRpOpen()) return app.closeRightPanel;
  if (app.getFolderViewAssetId()) return app.leaveFolderView;
  return app.getSelectedIds().size > 0 ? app.clearSelection : null;
}

function isTaken({ key }: KeyboardEvent): boolean {
  const focused = document.activeElement;
  const isClick = key === "Enter" || key === " ";
  return Boolean(topLayer() || focused?.closest(TAKES_ALL_KEYS) || (isClick && focused?.closest(TAKES_CLICK_KEYS)));
}

/** The first that fits wins. */
function libraryAction(event: KeyboardEvent): (() => unknown) | null {
  if (isTaken(event)) return null;
  const keys = keyComboFromEvent(event);
  const means = (id: ShortcutId) => getShortcutBinding(id) === keys;
  const cards = byId("card-grid");
  // Nothing may happen to assets that can't be seen: the files of one, or another view, may lie over the cards.
  const selected = cards && isShown(cards) ? app.getSelectedIds() : new Set<string>();
  const isSelecting = selected.size > 0;

  if (means("selectAll")) return selectAllAction(cards);
  if (means("importFile")) return () => byId("add-btn")?.click();
  if (means("deleteSelected") || keys === "backspace") {
    return isSelecting ? () => byId("batch-delete-btn")?.click() : null;
  }
  if (means("batchEdit") && isSelecting) return app.openBatchEdit;
  if (means("refreshLibrary")) return () => app.fetchModels();
  if (means("showShortcutsHelp")) return openShortcutsOverlay;

  const onlySelected = selected.size === 1 ? findListed([...selected][0]) : undefined;
  if (/^[1-5]$/.test(keys) && onlySelected) return () => app.setModelRating(onlySelected, Number(keys));

  const hovered = findListed(app.getHoveredAssetId());
  if (means("quickPreview") && hovered) return () => showCover(hovered);

  const step = app.getCurrentModelId() && app.isRpOpen() ? stepOf(keys) : 0;
  return step ? () => app.navigateDetail(step) : null;
}

function selectAllAction(cards: HTMLElement | null): (() => unknown) | null {
  if (cards && isShown(cards)) return app.toggleSelectAll;
  return app.getFolderViewAssetId() ? () => byId("fg-select-all-btn")?.click() : null;
}

function findListed(id: string | null | undefined): Asset | undefined {
  return id ? app.sortedFiltered().find((asset) => asset.id === id) : undefined;
}

function showCover(asset: Asset): void {
  const address = assetCoverUrl(asset);
  if (address) app.openLightbox(address);
}

/** How far an arrow key leads in the list: sideways to the neighbour, up and down by a row of the grid. */
function stepOf(keys: string): number {
  if (keys === "arrowright") return 1;
  if (keys === "arrowleft") return -1;
  if (keys === "arrowdown") return gridColumns();
  return keys === "arrowup" ? -gridColumns() : 0;
}

function gridColumns(): number {
  const tops = [...document.querySelectorAll("#card-grid [data-id]")].map((card) => card.getBoundingClientRect().top);
  const firstOfNextRow = tops.findIndex((top) => top !== tops[0]);
  return Math.max(1, firstOfNextRow < 0 ? tops.length : firstOfNextRow);
}

function isArrow(key: string): boolean {
  return key.startsWith("Arrow");
}

function hide(overlay: HTMLElement): void {
  releaseFocus(overlay);
  overlay.hidden = true;
}
