import { beforeEach, expect, test, vi } from "vitest";
import { makeKeyboardClickable, releaseFocus, trapFocus } from "./a11y.ts";

beforeEach(() => {
  document.body.innerHTML = `<a id="before" href="#">x</a>
    <div id="layer"><button id="first">1</button><button hidden>no</button><button disabled>no</button>
      <i tabindex="-1">no</i><input id="last"></div><div id="empty"></div><span id="plain">+</span>`;
});
const byId = (id: string) => document.getElementById(id)!;
const press = (key: string, shiftKey = false) => {
  const event = new KeyboardEvent("keydown", { key, shiftKey, bubbles: true, cancelable: true });
  document.activeElement!.dispatchEvent(event);
  return document.activeElement!.id;
};

test("Tab goes round inside a layer, and the focus comes back when it closes", () => {
  byId("before").focus();
  trapFocus(byId("layer"));
  expect(document.activeElement?.id).toBe("first");
  expect(press("Tab", true)).toBe("last");
  expect(press("Tab")).toBe("first");
  releaseFocus(byId("layer"));
  expect(document.activeElement?.id).toBe("before");
});

test("a layer without controls takes the focus itself, and one whose opener has gone moves nothing", () => {
  byId("before").focus();
  trapFocus(byId("empty"));
  expect(document.activeElement?.id).toBe("empty");
  byId("before").remove();
  releaseFocus(byId("empty"));
  expect(document.activeElement?.id).toBe("empty");
});

test("Enter and Space click an element that was made clickable, once each", () => {
  const clicked = vi.fn();
  const plain = byId("plain");
  plain.addEventListener("click", clicked);
  makeKeyboardClickable(plain);
  makeKeyboardClickable(plain);
  plain.focus();
  press("Enter");
  press(" ");
  press("x");
  expect(clicked).toHaveBeenCalledTimes(2);
});
