import { expect, test } from "vitest";
import { bindCardDrag } from "./card-drag.ts";

test("a card stays in the hand when a move comes with the drag, and leaves it with the first one afterwards", () => {
  document.body.innerHTML = `<nav id="sidebar"></nav>
    <main><article class="asset-card" draggable="true" data-id="a"></article></main>`;
  const [cards, card] = ["main", "article"].map((name) => document.querySelector<HTMLElement>(name)!);
  const move = (buttons: number) => document.dispatchEvent(new PointerEvent("pointermove", { buttons }));
  const isDragged = () => document.getElementById("sidebar")!.classList.contains("dragging-card");
  bindCardDrag({ cards: cards!, hasCustomOrder: () => false, onDroppedOn() {} });
  const dataTransfer = { setData() {} };
  card!.dispatchEvent(Object.assign(new Event("dragstart", { bubbles: true }), { dataTransfer }));
  move(1);
  expect(isDragged()).toBe(true);
  move(0);
  expect(isDragged()).toBe(false);
});
