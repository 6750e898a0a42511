import { isShown } from "./visibility.ts";

/**
 * Who gets a key: the top layer, else the focused control, else the page's shortcuts. Whoever uses one calls
 * `preventDefault`, and everybody else leaves a key alone whose `defaultPrevented` is set.
 *
 * A layer is a dialog or anything else that covers the page: its element has `aria-modal="true"`.
 */
export function topLayer(): HTMLElement | null {
  const shown = [...document.querySelectorAll<HTMLElement>('[aria-modal="true"]')].filter(isShown);
  return shown.reduce<HTMLElement | null>((top, layer) => (top && rankOf(top) > rankOf(layer) ? top : layer), null);
}

/** Of two layers, the one with the higher z-index covers the other; with equal ones, the later in the document. */
function rankOf(layer: HTMLElement): number {
  const backdrop = layer.closest(".overlay") ?? layer;
  return Number.parseInt(getComputedStyle(backdrop).zIndex, 10) || 0;
}
