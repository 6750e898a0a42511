import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { bindRubberBand } from "../../shell/lists/rubber-band.ts";
import { grouped } from "../../texts/wording.ts";

/*
 * The cards of the folder view that are marked. Nothing acts on them yet; they are counted above the grid.
 */

export function toggleMark(card: HTMLElement): void {
  setMarked(card, !isMarked(card));
  updateFolderSelectionCount();
}

export function markOnly(...cards: HTMLElement[]): void {
  const marked = new Set(cards);
  for (const card of allCards()) setMarked(card, marked.has(card));
  updateFolderSelectionCount();
}

export function toggleFolderSelectAll(): void {
  const cards = allCards();
  markOnly(...(cards.every(isMarked) ? [] : cards));
}

/** Lets a frame drawn between the cards mark what it touches. */
export function initFolderRubberBand(): void {
  const area = byId("fg-grid-wrap");
  if (!area) return;
  bindRubberBand({
    area,
    itemSelector: ".file-card",
    minSizePx: 6,
    onCaught: (caught, keepsOthers) => markOnly(...caught, ...(keepsOthers ? allCards().filter(isMarked) : [])),
  });
}

function updateFolderSelectionCount(): void {
  const cards = allCards();
  const count = cards.filter(isMarked).length;
  setHidden("fg-sel-count", count === 0);
  byId("fg-sel-n")?.replaceChildren(grouped(count));
  const button = byId("fg-select-all-btn");
  if (!button) return;
  const label = count > 0 && count === cards.length ? "folderView.deselectAll" : "folderView.selectAll";
  button.dataset.i18n = label;
  button.textContent = translate(label);
}

function allCards(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>("#fg-grid .file-card")];
}

function isMarked(card: HTMLElement): boolean {
  return card.classList.contains("selected");
}

function setMarked(card: HTMLElement, isNowMarked: boolean): void {
  card.classList.toggle("selected", isNowMarked);
  card.setAttribute("aria-pressed", String(isNowMarked));
}
