import { el } from "../shared/element.ts";
import type { ProductionRecords } from "./production-records.ts";
import { type ProductionState, UNTRIED } from "./production-states.ts";

interface CardDecoration {
  records: ProductionRecords;
  /** Only cards of this state are shown; null shows all. */
  filter: number | null;
  describe: (status: number) => ProductionState;
}

/** Gives the cards in the grid their badges, and hides those that the filter leaves out. */
export function applyCardDecor({ records, filter, describe }: CardDecoration): void {
  if (records.isEmpty()) return;
  for (const card of document.querySelectorAll<HTMLElement>("#card-grid .card[data-id]")) {
    const status = records.get(card.dataset.id!)?.status ?? UNTRIED;
    showBadge(card, status > UNTRIED ? describe(status) : null);
    card.classList.toggle("pt-hidden", filter !== null && status !== filter);
  }
}

/** Leaves the cards as the page has drawn them. */
export function removeCardDecor(): void {
  for (const badge of document.querySelectorAll(".pt-card-badge")) badge.remove();
  for (const card of document.querySelectorAll(".pt-hidden")) card.classList.remove("pt-hidden");
}

function showBadge(card: HTMLElement, state: ProductionState | null): void {
  const shown = card.querySelector<HTMLElement>(".pt-card-badge");
  if (!state) {
    shown?.remove();
    return;
  }
  const badge = shown ?? el("span", { className: "pt-card-badge" });
  badge.textContent = state.name;
  badge.style.background = state.color;
  if (!shown) (card.querySelector(".card-img-wrap") ?? card).append(badge);
}
