import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { matchesShortcut } from "../../shell/commands/shortcut-registry.ts";
import { byId } from "../../shell/element.ts";
import { isPopupOpen } from "../../shell/overlays/popup.ts";
import { decideInboxAsset, type InboxDecision } from "../inbox/inbox-decision.ts";
import { downloadMissingFile } from "../library-actions.ts";
import { carryAsset, reorderAssets } from "../listing/custom-order.ts";
import { isListedHere } from "../listing/listed-assets.ts";
import { openAsset } from "../open-asset.ts";
import { purgeFromTrash, restoreFromTrash } from "../trash.ts";
import type { CardAction } from "./asset-card.ts";
import { bindCardDrag } from "./card-drag.ts";
import { bindHoverPreview, getHoveredAssetId, hideHoverPreview } from "./hover-preview.ts";

const LIVE_CARD = ".asset-card:not(.trashed)";
/** With Alt the arrow keys carry a card to the next place, where the order is the user's own. */
const CARRY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };
/** A second press that ends further away than that is no double click. */
const DOUBLE_CLICK_PX = 5;

export type CardGestureContext = Pick<
  AppContext,
  | "sortedFiltered"
  | "getSelectedIds"
  | "getCurrentModelId"
  | "getLastClickedId"
  | "setLastClickedId"
  | "getModels"
  | "setModels"
  | "getSortBy"
  | "getActiveView"
  | "getSearchOverride"
  | "isRpOpen"
  | "renderLibrary"
  | "fetchModels"
  | "openDetailById"
  | "openFolderView"
  | "openSlicerPopup"
  | "deleteModel"
  | "toggleSelection"
  | "openCardContextMenu"
>;

/** Everything that can be done to a card with pointer and keyboard; one set of listeners serves all cards. */
export function bindCardGestures(cards: HTMLElement, app: CardGestureContext): void {
  /** The card that was clicked last, until something else is pressed. */
  let clickedId: string | null = null;
  /** Where the second press of a double click began. */
  let pressedAt = { x: 0, y: 0 };
  /** Done when the card that was clicked last is open; null when that click opened none. */
  let opening: Promise<void> | null = null;
  const cardActions: Record<CardAction, (asset: Asset, button: HTMLElement, event: MouseEvent) => unknown> = {
    select: ({ id }) => {
      app.setLastClickedId(id); // else the next range would begin at a card that was opened long ago
      app.toggleSelection(id);
    },
    delete: ({ id, name }) => app.deleteModel(id, name),
    download: downloadMissingFile,
    slicer: (asset, button) => app.openSlicerPopup(asset, button),
    more: ({ id }, button, event) => openMenuBelow(id, button, event),
    accept: ({ id }) => decide(id, "archive"),
    ignore: ({ id }) => decide(id, "ignore"),
    restore: ({ id }) => restoreFromTrash(id),
    purge: ({ id, name }) => purgeFromTrash(id, name),
  };

  cards.addEventListener("click", (event) => {
    const { button, card, asset } = partsOf(event);
    if (!card || !asset) return;
    if (button) cardActions[button.dataset.action as CardAction](asset, button, event);
    else if (card.matches(LIVE_CARD)) clickCard(asset.id, event);
  });
  cards.addEventListener("keydown", (event) => {
    const card = event.target as HTMLElement;
    if (!card.matches(LIVE_CARD) || (event.key !== "Enter" && event.key !== " ")) return;
    if (isForHoveredCard(event, card)) return;
    event.preventDefault();
    const { shiftKey, ctrlKey, metaKey } = event;
    card.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, shiftKey, ctrlKey, metaKey }));
    if (event.key === "Enter") void opening?.then(() => enterDetails(card.dataset.id));
  });
  cards.addEventListener("keydown", (event) => {
    const card = event.target as HTMLElement;
    const step = event.altKey && card.matches(LIVE_CARD) && hasCustomOrder() ? CARRY_STEPS[event.key] : undefined;
    if (!step) return;
    event.preventDefault(); // the browser would leave the page
    const showFocus = () => cards.querySelector(":focus")?.scrollIntoView({ block: "nearest" });
    void carryAsset(card.dataset.id!, step, app).then(showFocus);
  });
  for (const type of ["mousedown", "click", "dblclick"] as const) {
    document.addEventListener(type, continueDoubleClick, { capture: true });
  }
  cards.addEventListener("contextmenu", (event) => {
    const { card, asset } = partsOf(event);
    if (asset && card?.matches(LIVE_CARD)) app.openCardContextMenu(event, asset.id);
  });

  // Over an open menu the preview would hide its entries.
  const mayShow = () => !app.isRpOpen() && !isPopupOpen();
  bindHoverPreview({ cards, cardSelector: LIVE_CARD, findAsset, mayShow });
  bindCardDrag({
    cards,
    hasCustomOrder,
    onDroppedOn: (draggedId, targetId) => void reorderAssets(draggedId, targetId, app),
  });
  document.addEventListener("qv:model-opened", () => markOpenCard(cards, app.getCurrentModelId()));

  function hasCustomOrder(): boolean {
    return app.getSortBy() === "order_asc" && !isListedHere(app);
  }

  /**
   * The first click may open the panel, and the cards move away from under the pointer. The second one belongs to the
   * same card all the same, and whatever it hits by then doesn't learn of it.
   */
  function continueDoubleClick(event: MouseEvent): void {
    if (event.detail < 2) clickedId = null;
    if (clickedId === null) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const { type, detail, clientX, clientY } = event;
    if (type === "mousedown") pressedAt = { x: clientX, y: clientY };
    if (type !== "click" || detail > 2) return;
    if (Math.hypot(clientX - pressedAt.x, clientY - pressedAt.y) > DOUBLE_CLICK_PX) return; // the card was pulled away
    clickCard(clickedId, event);
    // The browser's own "dblclick" doesn't come when what was hit has left the page.
    if (!event.ctrlKey && !event.shiftKey) app.openFolderView(clickedId);
  }

  function clickCard(id: string, { shiftKey, ctrlKey, metaKey }: MouseEvent): void {
    clickedId = id;
    opening = null;
    hideHoverPreview();
    const selected = app.getSelectedIds();
    const range = shiftKey ? idsBetween(app.sortedFiltered(), app.getLastClickedId(), id) : null;
    if (range) {
      for (const member of range) selected.add(member);
      app.renderLibrary();
      return;
    }
    app.setLastClickedId(id);
    if (ctrlKey || metaKey || selected.size > 0) app.toggleSelection(id);
    else opening = openCard(id);
  }

  /** By keyboard, the details lie behind all the cards that follow. Closing them leads back to the card. */
  function enterDetails(id: string | undefined): void {
    if (app.getCurrentModelId() === id) byId("detail-view")?.focus();
  }

  async function openCard(id: string): Promise<void> {
    markOpenCard(cards, id);
    await openAsset(id, app);
    markOpenCard(cards, app.getCurrentModelId()); // the panel may have kept what it shows
  }

  async function decide(id: string, decision: InboxDecision): Promise<void> {
    if ((await decideInboxAsset(id, decision)) !== "refused") await app.fetchModels();
  }

  function openMenuBelow(id: string, button: HTMLElement, event: MouseEvent): void {
    event.stopPropagation(); // further up, a click closes the open menu
    const { left, bottom } = button.getBoundingClientRect();
    app.openCardContextMenu(new MouseEvent("click", { clientX: left, clientY: bottom }), id, button);
  }

  /** The innermost control that was hit, its card, and the asset. */
  function partsOf(event: Event) {
    const target = event.target as Element;
    const card = target.closest<HTMLElement>(".asset-card");
    const asset = card && findAsset(card.dataset.id ?? "");
    return { button: target.closest<HTMLElement>("[data-action]"), card, asset };
  }

  function findAsset(id: string): Asset | undefined {
    return app.sortedFiltered().find((asset) => asset.id === id);
  }
}

/** Whether the key previews the card under the pointer, which isn't the one that has the focus. */
function isForHoveredCard(event: KeyboardEvent, focused: HTMLElement): boolean {
  const hoveredId = getHoveredAssetId();
  return hoveredId !== null && hoveredId !== focused.dataset.id && matchesShortcut(event, "quickPreview");
}

/** Both ends and all that is listed between them; null when the range has no beginning in the list. */
function idsBetween(assets: readonly Asset[], anchorId: string | null, id: string): string[] | null {
  const ids = assets.map((asset) => asset.id);
  const anchor = anchorId === null ? -1 : ids.indexOf(anchorId);
  const place = ids.indexOf(id);
  return anchor < 0 || place < 0 ? null : ids.slice(Math.min(anchor, place), Math.max(anchor, place) + 1);
}

function markOpenCard(cards: HTMLElement, id: string | null): void {
  for (const card of cards.querySelectorAll<HTMLElement>(".asset-card")) {
    card.classList.toggle("selected-preview", card.dataset.id === id);
  }
}
