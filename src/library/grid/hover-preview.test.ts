import { expect, test } from "vitest";
import { placeBeside } from "./hover-preview.ts";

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
