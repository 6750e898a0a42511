import { expect, test } from "vitest";
import { el } from "../../shell/element.ts";
import { createEditBar, unsavedDocument } from "./edit-bar.ts";

test("words that aren't saved come back with their file, and until then the page asks before it goes", () => {
  const target = { modelId: "m", relPath: "notes.txt" };
  const box = el("textarea", { value: "as it was" });
  const bar = createEditBar(target, { begin() {}, read: () => box.value, end() {} });
  const preview = el("div", {}, box, bar);
  document.body.replaceChildren(preview);
  const press = (text: string) => [...bar.querySelectorAll("button")].find((it) => it.textContent === text)!.click();
  const isAsked = () => !window.dispatchEvent(new Event("beforeunload", { cancelable: true }));

  press("Edit");
  expect([isAsked(), unsavedDocument(target)]).toEqual([false, null]);
  box.value = "as it is";
  expect(isAsked()).toBe(true);
  preview.remove();
  expect(isAsked()).toBe(true);
  expect(unsavedDocument(target)).toBe(preview);
  expect(unsavedDocument({ ...target, relPath: "other.txt" })).toBe(null);
  press("Cancel");
  expect([isAsked(), unsavedDocument(target)]).toEqual([false, null]);
});
