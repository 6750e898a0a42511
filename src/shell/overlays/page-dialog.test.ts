import { expect, test } from "vitest";
import { createPageDialog } from "./page-dialog.ts";

test("Escape closes a dialog whose focused button has been disabled, and only the upper one of two", () => {
  document.body.innerHTML = ["lower", "upper"]
    .map(
      (id) =>
        `<div id="${id}" class="overlay" hidden><div role="dialog" aria-modal="true"><button></button></div></div>`,
    )
    .join("");
  const [lower, upper] = ["lower", "upper"].map((id) => createPageDialog(document.getElementById(id)!));
  lower!.open();
  upper!.open();
  const pressEscape = () => {
    (document.activeElement as HTMLElement).blur(); // as a browser does with a disabled control
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
  };
  pressEscape();
  expect([lower!.isOpen(), upper!.isOpen()]).toEqual([true, false]);
  pressEscape();
  expect(lower!.isOpen()).toBe(false);
});

test("what was begun in a dialog closes it later, unless it has been opened anew by then", () => {
  document.body.innerHTML = '<div id="form" class="overlay" hidden></div>';
  const dialog = createPageDialog(document.getElementById("form")!);
  dialog.open();
  const close = dialog.closeLater();
  dialog.close();
  expect(close()).toBe(false);
  dialog.open();
  expect([close(), dialog.isOpen()]).toEqual([false, true]);
  expect([dialog.closeLater()(), dialog.isOpen()]).toEqual([true, false]);
});
