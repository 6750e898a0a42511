import { expect, test, vi } from "vitest";
import { bindHoverPreview, placeBeside } from "./hover-preview.ts";

const viewport = { width: 1000, height: 800 };
const preview = { width: 320, height: 240 };

const places = [
  { name: "right of the card", card: new DOMRect(300, 100, 180, 200), place: { left: 492, top: 100 } },
  { name: "left of one at the right edge", card: new DOMRect(800, 700, 180, 200), place: { left: 468, top: 556 } },
  { name: "below a row", card: new DOMRect(240, 100, 750, 72), place: { left: 240, top: 184 } },
  { name: "above a row at the bottom", card: new DOMRect(240, 700, 750, 72), place: { left: 240, top: 448 } },
];
for (const { name, card, place } of places) {
  test(`the large cover stands ${name}`, () => expect(placeBeside(card, preview, viewport)).toEqual(place));
}

test("the large cover goes when the pointer is over something else, though nobody heard it leave the cards", async () => {
  document.body.innerHTML = `<div id="cards"><p data-id="a"></p></div><dialog></dialog>
    <div id="hover-preview" hidden><img id="hover-preview-img"></div>`;
  const asset = { id: "a", name: "Lamp", tags: [], files: [], cover: "a.png" };
  const cards = document.querySelector<HTMLElement>("#cards")!;
  bindHoverPreview({ cards, cardSelector: "p", findAsset: () => asset, mayShow: () => true });
  const preview = document.querySelector<HTMLElement>("#hover-preview")!;
  const enter = (name: string) =>
    document.querySelector(name)!.dispatchEvent(new Event("pointerover", { bubbles: true }));

  enter("p");
  await vi.waitFor(() => {
    preview.querySelector("img")!.dispatchEvent(new Event("load"));
    expect(preview.hidden).toBe(false);
  });
  enter("dialog");
  expect(preview.hidden).toBe(true);
});
