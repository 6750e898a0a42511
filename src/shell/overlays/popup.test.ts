import { expect, test } from "vitest";
import { openPopup } from "./popup.ts";

test("a popup stays while the focus is in it or on its button, and closes when it goes on from there", () => {
  document.body.innerHTML = "<button id='opener'></button><div hidden><button></button></div><input>";
  const [opener, popup, entry, field] = ["#opener", "div", "div button", "input"].map(
    (selector) => document.querySelector<HTMLElement>(selector)!,
  );
  const focus = (element?: HTMLElement) => {
    element!.focus();
    return !popup!.hidden;
  };
  openPopup(popup!, { opener });
  expect([entry, opener, field].map(focus)).toEqual([true, true, false]);
});
