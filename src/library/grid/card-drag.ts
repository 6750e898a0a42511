import { byId } from "../../shell/element.ts";

const CARD = ".asset-card[draggable]";

/**
 * Lets cards be dragged: onto the sidebar, which has its own places for them, and onto one another where the order is
 * the user's own.
 */
export function bindCardDrag(options: {
  cards: HTMLElement;
  hasCustomOrder: () => boolean;
  onDroppedOn: (draggedId: string, targetId: string) => void;
}): void {
  const { cards, hasCustomOrder, onDroppedOn } = options;

  cards.addEventListener("dragstart", (event) => {
    const card = (event.target as Element).closest<HTMLElement>(CARD);
    if (!card?.dataset.id || !event.dataTransfer) return;
    event.dataTransfer.setData("text/plain", card.dataset.id);
    event.dataTransfer.effectAllowed = "move";
    card.classList.add("dragging");
    byId("sidebar")?.classList.add("dragging-card");
    // A card that was scrolled away meanwhile gets no dragend; the pointer only moves again once the drag is over.
    card.addEventListener("dragend", endDrag, { once: true });
    document.addEventListener("pointermove", endAfterRelease);

    /** Firefox sends one more move while the drag begins; the button is still held then. */
    function endAfterRelease({ buttons }: PointerEvent) {
      if (buttons === 0) endDrag();
    }

    function endDrag() {
      document.removeEventListener("pointermove", endAfterRelease);
      card?.classList.remove("dragging");
      byId("sidebar")?.classList.remove("dragging-card");
      for (const place of document.querySelectorAll(".drop-target, .drop, .nest")) {
        place.classList.remove("drop-target", "drop", "nest");
      }
    }
  });

  cards.addEventListener("dragover", (event) => {
    const card = (event.target as Element).closest(CARD);
    if (!card || event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    if (hasCustomOrder()) card.classList.add("drop-target");
  });
  cards.addEventListener("dragleave", (event) => {
    const card = (event.target as Element).closest(CARD);
    if (card && !card.contains(event.relatedTarget as Node | null)) card.classList.remove("drop-target");
  });
  cards.addEventListener("drop", (event) => {
    const card = (event.target as Element).closest<HTMLElement>(CARD);
    if (!card?.dataset.id || !event.dataTransfer || event.dataTransfer.types.includes("Files")) return;
    event.preventDefault();
    card.classList.remove("drop-target");
    const draggedId = event.dataTransfer.getData("text/plain");
    if (hasCustomOrder() && draggedId && draggedId !== card.dataset.id) onDroppedOn(draggedId, card.dataset.id);
  });
}
