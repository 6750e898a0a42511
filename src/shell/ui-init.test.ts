/*
 * Drives the crash overlay with made-up error events on a small page and reads back what it shows
 * and exports. The handlers are bound once for the whole file, and the log and the overlay's state
 * carry over from one test to the next.
 */
import { expect, test, vi } from "vitest";

/**
 * vi.mock is moved above the imports, so the mock that its factory uses must be hoisted too.
 */
const confirmDialog = vi.hoisted(() => vi.fn());
vi.mock("./overlays/dialogs.ts", () => ({ confirmDialog }));
const { exportCrashLog, initCrashOverlay } = await import("./ui-init.ts");

document.body.innerHTML = `<div id="crash-overlay" hidden><p id="crash-msg"></p><pre id="crash-stack"></pre>
  <button id="crash-dismiss-btn"></button></div>`;
initCrashOverlay();
const text = (id: string) => document.getElementById(id)?.textContent;
const overlay = document.getElementById("crash-overlay") as HTMLElement;

function reject(reason: unknown) {
  // The handler reads nothing but the reason, so a plain event that carries one is enough.
  window.dispatchEvent(Object.assign(new Event("unhandledrejection"), { reason }));
}

test("uncaught failures are shown, the last one on top, and all of them are exported after a yes", async () => {
  window.dispatchEvent(new ErrorEvent("error", { message: "Boom", filename: "app.js", lineno: 3, colno: 7 }));
  expect([overlay.hidden, text("crash-msg"), text("crash-stack")]).toEqual([false, "Boom", "app.js:3:7"]);
  reject("x");
  expect([text("crash-msg"), text("crash-stack")]).toEqual(["x", ""]);

  const files: Blob[] = [];
  // push gives the new length, so the first file is kept for reading and gets the address blob:1.
  vi.spyOn(URL, "createObjectURL").mockImplementation((file) => `blob:${files.push(file as Blob)}`);
  confirmDialog.mockResolvedValueOnce(false);
  await exportCrashLog();
  expect(files).toHaveLength(0);
  confirmDialog.mockResolvedValueOnce(true);
  await exportCrashLog();
  expect(JSON.parse((await files[0]?.text()) ?? "").map((failure: { msg: string }) => failure.msg)).toEqual([
    "Boom",
    "x",
  ]);
});

test("Escape hides the overlay; a late size observer never brings it back", () => {
  reject(new Error(""));
  expect(text("crash-msg")).toBe("Unknown error");
  overlay.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
  // This event carries no error object, which is one of the two conditions for ignoring it.
  window.dispatchEvent(
    new ErrorEvent("error", { message: "ResizeObserver loop completed with undelivered notifications." }),
  );
  expect(overlay.hidden).toBe(true);
});
