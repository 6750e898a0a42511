import { giveFocusBack } from "./a11y.ts";
import { isShown } from "./visibility.ts";

interface PopupOptions {
  /** Gets the focus back. A click on it leaves the popup alone: whether that opens or closes it is its own matter. */
  opener?: HTMLElement | null;
  /** Called at once, and again whenever the window or what lies below the popup has moved. */
  place?: () => void;
  /** Called once, whatever closed the popup. */
  onClose?: () => void;
}

const CONTROLS = "button:not(:disabled), input:not(:disabled)";
const ARROWS: Readonly<Record<string, { along: "lines" | "line"; step: 1 | -1 }>> = {
  ArrowDown: { along: "lines", step: 1 },
  ArrowUp: { along: "lines", step: -1 },
  ArrowRight: { along: "line", step: 1 },
  ArrowLeft: { along: "line", step: -1 },
};

/** The open popups, each with what closes it. */
const closers = new Map<HTMLElement, () => void>();

/** Shows a menu or popover until Escape is pressed, something else is clicked or the focus goes elsewhere. */
export function openPopup(popup: HTMLElement, { opener, place, onClose }: PopupOptions = {}): void {
  closePopup(popup);
  closers.set(popup, close);
  popup.hidden = false;
  markExpanded(true);
  place?.();

  const listening = new AbortController();
  const { signal } = listening;
  const first = { signal, capture: true }; // nothing lies above an open popup, so it comes before all others
  document.addEventListener("click", closeFromOutside, first);
  document.addEventListener("contextmenu", closeFromOutside, first);
  document.addEventListener("keydown", useKey, first);
  document.addEventListener("scroll", ({ target }) => isOutside(target) && place?.(), { ...first, passive: true });
  window.addEventListener("resize", () => place?.(), { signal });
  for (const element of [popup, opener]) element?.addEventListener("focusout", leave, { signal });

  function close() {
    const hadFocus = popup.contains(document.activeElement);
    listening.abort();
    closers.delete(popup);
    popup.hidden = true;
    markExpanded(false);
    if (hadFocus && opener) giveFocusBack(opener, { preventScroll: true });
    onClose?.();
  }

  function closeFromOutside({ target }: Event) {
    if (isOutside(target) && !opener?.contains(target as Node)) close();
  }

  function leave({ relatedTarget }: FocusEvent) {
    if (relatedTarget && isOutside(relatedTarget) && !opener?.contains(relatedTarget as Node)) close();
  }

  function isOutside(target: EventTarget | null) {
    return !popup.contains(target as Node | null);
  }

  function useKey(event: KeyboardEvent) {
    const isInside = popup.contains(document.activeElement);
    if (event.key === "Escape") close();
    else if (!isInside || !moveFocus(popup, event.key)) {
      if (isInside && event.key !== "Tab") event.stopPropagation(); // Enter and Space click by themselves
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }

  function markExpanded(isExpanded: boolean) {
    if (opener?.hasAttribute("aria-haspopup")) opener.setAttribute("aria-expanded", String(isExpanded));
  }
}

export function isPopupOpen(): boolean {
  return closers.size > 0;
}

export function closePopup(popup: HTMLElement | null): void {
  if (popup) closers.get(popup)?.();
}

export function focusFirstControl(popup: HTMLElement): void {
  linesOf(popup)[0]?.[0]?.focus({ preventScroll: true });
}

/** Up and down go from line to line, left and right along a line of several controls; the ends meet. */
function moveFocus(popup: HTMLElement, key: string): boolean {
  const arrow = ARROWS[key];
  if (!arrow) return false;
  const focused = document.activeElement as HTMLElement;
  const lines = linesOf(popup);
  const line = lines.find((controls) => controls.includes(focused)) ?? [];
  const stops = arrow.along === "line" ? line : lines.map((controls) => (controls === line ? focused : controls[0]!));
  stops.at((stops.indexOf(focused) + arrow.step) % stops.length)?.focus();
  return true;
}

/** Every control stands alone, but for those in a row of colours. */
function linesOf(popup: HTMLElement): HTMLElement[][] {
  const lines = new Map<Element, HTMLElement[]>();
  for (const control of [...popup.querySelectorAll<HTMLElement>(CONTROLS)].filter(isShown)) {
    const place = control.closest(".swatches") ?? control;
    lines.set(place, [...(lines.get(place) ?? []), control]);
  }
  return [...lines.values()];
}
