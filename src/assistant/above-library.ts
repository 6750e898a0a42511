import { byId } from "../shell/element.ts";

/** Puts a notice right above the cards, or at the top of a page without them. */
export function placeAboveLibrary(notice: HTMLElement): void {
  const grid = byId("card-grid");
  if (grid) grid.before(notice);
  else document.body.prepend(notice);
}
