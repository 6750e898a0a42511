import { beforeEach, expect, test } from "vitest";
import { ignoreSecondClicks } from "./double-click.ts";
import { el } from "./element.ts";

document.body.innerHTML = "<button id='own'></button>";
const [button] = document.querySelectorAll("button");
ignoreSecondClicks();
let heard: string[];
beforeEach(() => {
  document.body.replaceChildren();
  heard = [];
});

/** Puts an element into the page, which tells of what it hears. */
function show(element: HTMLElement, name = "target"): HTMLElement {
  for (const type of ["click", "keydown"]) element.addEventListener(type, () => heard.push(name));
  document.body.append(element);
  return element;
}

function click(element: Element, detail: number): boolean {
  element.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  return element.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail }));
}

const targets: Record<string, { make: () => HTMLElement; heard: number }> = {
  "a button of the document": { make: () => button!, heard: 2 },
  "a button that the page has made": { make: () => el("button"), heard: 2 },
  "one that goes on step by step": { make: () => el("button", { "data-repeated": true }), heard: 3 },
  "one of a plug-in": { make: () => document.createElement("button"), heard: 3 },
  "anything else": { make: () => el("div"), heard: 3 },
};
for (const [name, { make, heard: count }] of Object.entries(targets)) {
  test(`of three quick clicks on ${name}, ${count} are heard`, () => {
    const target = show(make());
    for (const detail of [1, 2, 3]) click(target, detail);
    expect(heard).toHaveLength(count);
  });
}

test("who clicks again because nothing has happened yet is heard", () => {
  const target = show(el("button", { disabled: true }));
  click(show(el("button"), "another"), 1);
  target.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true })); // that is all browsers tell of this press
  Object.assign(target, { disabled: false });
  click(target, 2);
  expect(heard).toEqual(["another", "target"]);
});

test("a plug-in can have its own second clicks ignored, but for some of its buttons", () => {
  document.body.innerHTML = '<div data-repeated="false"><button></button><p data-repeated><button></button></p></div>';
  const [toggle, next] = document.querySelectorAll("button");
  const clicks = [toggle!, next!].map((target) => [1, 2].filter((detail) => click(target, detail)).length);
  expect(clicks).toEqual([1, 2]);
});

test("the second half doesn't hit what the first has uncovered or opened", () => {
  const card = show(el("div"), "card");
  const dialog = el("div", { role: "dialog", "aria-modal": true }, "Are you sure?");
  click(show(el("button"), "opener"), 1);
  show(dialog, "dialog");
  click(dialog, 2);
  click(dialog, 1);
  dialog.remove();
  click(card, 2);
  expect(heard).toEqual(["opener", "dialog"]);
});

test("a held Enter presses once, and still makes lines in a text", () => {
  for (const [name, target] of Object.entries({ button: el("button"), field: el("input"), text: el("textarea") })) {
    show(target, name);
    for (const repeat of [false, true]) {
      target.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, repeat }));
    }
  }
  expect(heard).toEqual(["button", "field", "text", "text"]);
});
