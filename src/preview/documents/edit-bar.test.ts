import { expect, test } from "vitest";
import { el } from "../../shell/element.ts";
import { createEditBar } from "./edit-bar.ts";

test("the page asks before it goes with words that aren't saved, and only then", () => {
  const box = el("textarea", { value: "as it was" });
  const bar = createEditBar({ modelId: "m", relPath: "notes.txt" }, { begin() {}, read: () => box.value, end() {} });
  document.body.replaceChildren(bar);
  const press = (text: string) => [...bar.querySelectorAll("button")].find((it) => it.textContent === text)!.click();
  const isAsked = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));

  press("Edit");
  expect(isAsked()).toBe(false);
  box.value = "as it is";
  expect(isAsked()).toBe(true);
  press("Cancel");
  expect(isAsked()).toBe(false);

  press("Edit");
  box.value = "as it will be";
  bar.remove();
  expect(isAsked()).toBe(false);
});
