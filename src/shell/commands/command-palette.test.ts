import { beforeEach, expect, test, vi } from "vitest";
import { closeCmdPalette, initCommandPalette, openCmdPalette } from "./command-palette.ts";
import type { Command } from "./command-registry.ts";

document.body.innerHTML = `<div id="browser-view"></div>
  <div id="cmd-overlay" class="layer"><div role="dialog" aria-modal="true"><input id="cmd-search"><div id="cmd-list"></div></div></div>
  <div id="question" aria-modal="true" hidden></div>`;
const overlay = document.getElementById("cmd-overlay")!;
const list = document.getElementById("cmd-list")!;
const field = document.getElementById("cmd-search") as HTMLInputElement;
const style = document.head.appendChild(document.createElement("style"));
style.textContent = ".layer:not(.open) { display: none }";

const run = vi.fn();
const command = (pluginId: string, id: string, more: Partial<Command> = {}): void => {
  window.__qvCommandRegistry!.set(`${pluginId}.${id}`, { id, label: id, pluginId, handler: () => run(id), ...more });
};
initCommandPalette();
command("one", "Alpha test", { icon: "<b>🧪</b>" });
command("two", "Beta test");
command("one", "Gamma <test>");

const press = (key: string, init: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init });
  document.activeElement!.dispatchEvent(event);
  return overlay.classList.contains("open");
};
const type = (text: string) => {
  field.value = text;
  field.dispatchEvent(new Event("input"));
};
const labels = () => [...list.querySelectorAll("[role=option]")].map((row) => row.querySelector(".cut")?.textContent);

beforeEach(() => {
  closeCmdPalette();
  run.mockClear();
  openCmdPalette();
});

test("the marked command runs, though the commands of a plug-in were moved together", () => {
  type(" TEST");
  expect(labels()).toEqual(["Alpha test", "Gamma <test>", "Beta test"]);
  expect(list.querySelector(".text-icon")?.textContent).toBe("<b>🧪</b>");
  press("Enter");
  expect(run).not.toHaveBeenCalled();
  for (const key of ["ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowUp"]) press(key);
  expect(list.querySelector("[aria-selected=true] .cut")?.textContent).toBe("Gamma <test>");
  expect(press("Enter")).toBe(false);
  expect(run.mock.calls).toEqual([["Gamma <test>"]]);
});

test("a single match needs no mark, and none at all says so", () => {
  type("nothing like it");
  expect(list.textContent).toBe("No matching commands");
  type("beta");
  press("Enter");
  expect(run.mock.calls).toEqual([["Beta test"]]);
  openCmdPalette();
  expect(press("Escape")).toBe(false);
});

test("a command that fails is named in a notice", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  command("three", "Broken", { handler: () => Promise.reject(new Error("no paper")) });
  type("broken");
  press("Enter");
  await vi.waitFor(() => expect(document.getElementById("app-toast")?.textContent).toBe("Broken: no paper"));
  expect(log).toHaveBeenCalledWith("[CmdPalette] error:", expect.any(Error));
});

test("its keys open and close it, but not over the browser or a question", () => {
  const toggle = () => press("p", { ctrlKey: true });
  expect([toggle(), toggle()]).toEqual([false, true]);
  closeCmdPalette();
  document.getElementById("browser-view")!.className = "active";
  expect(toggle()).toBe(false);
  document.getElementById("browser-view")!.className = "";
  document.getElementById("question")!.hidden = false;
  expect(toggle()).toBe(false);
  document.getElementById("question")!.hidden = true;
});

test("only what the page can do is offered", () => {
  const offered = () => labels().includes("Batch Generate Covers");
  expect(offered()).toBe(false);
  Object.assign(window, { runBulkCoverGen: run });
  openCmdPalette();
  expect(offered()).toBe(true);
});
