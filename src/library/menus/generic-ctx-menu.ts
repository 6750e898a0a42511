import { byId, el } from "../../shell/element.ts";
import { icon } from "../../shell/icon-element.ts";
import { closePopup, focusFirstControl, openPopup } from "../../shell/overlays/popup.ts";

export type ContextMenuItem =
  "separator" | { custom: HTMLElement } | { label: string; icon?: HTMLElement; danger?: boolean; onClick: () => void };

const EDGE_PX = 8;
/** What most menus measure; a wider one keeps as far from the edge as it needs. */
const MIN_WIDTH_PX = 200;

/**
 * Shows the page's one context menu where an event took place. Opened by a button or by the keyboard it takes the
 * focus, and gives it back when it closes.
 */
export function showContextMenu(event: MouseEvent, items: readonly ContextMenuItem[], opener?: HTMLElement): void {
  event.preventDefault();
  event.stopPropagation();
  const menu = byId("qv-context-menu");
  if (!menu) return;
  closeContextMenu();
  const focusedBefore = opener ?? (isFromKeyboard(event) ? (document.activeElement as HTMLElement) : null);
  menu.replaceChildren(...items.map(drawItem));
  openPopup(menu, { opener: focusedBefore });
  placeMenu(menu, event);
  if (focusedBefore) focusFirstControl(menu);
}

export function menuEntry(iconName: string, label: string, action: () => unknown) {
  return { label, icon: icon(iconName), onClick: () => void action() };
}

export function closeContextMenu(): void {
  closePopup(byId("qv-context-menu"));
}

function drawItem(item: ContextMenuItem): HTMLElement {
  if (item === "separator") return el("hr");
  if ("custom" in item) return item.custom;
  const { label, icon: picture, danger, onClick } = item;
  const className = danger ? "menu-item danger" : "menu-item";
  const entry = el(
    "button",
    { type: "button", className, role: "menuitem" },
    picture ?? null,
    el("span", { className: "cut" }, label),
  );
  entry.addEventListener("click", () => {
    closeContextMenu();
    onClick();
  });
  return entry;
}

function placeMenu(menu: HTMLElement, { clientX, clientY }: MouseEvent): void {
  menu.style.left = "0"; // where it has room for its full width
  const { width, height } = menu.getBoundingClientRect();
  const left = Math.min(clientX, innerWidth - Math.max(MIN_WIDTH_PX, width));
  const top = Math.min(clientY, innerHeight - height - EDGE_PX);
  menu.style.left = `${Math.max(0, left)}px`;
  menu.style.top = `${Math.max(EDGE_PX, top)}px`;
}

/** The menu key and Shift+F10 send the same event as the pointer, but no button was pressed. */
function isFromKeyboard({ type, button }: MouseEvent): boolean {
  return type === "contextmenu" && button < 0;
}
