/*
 * Runs the plug-in bridge against a page with two empty slots and looks at the buttons that appear
 * there. The bridge is set up once, so all tests share its registry, the document and the toast;
 * entries are pushed into the registry's lists, and an event or a notification then has the slots
 * drawn anew.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import { initPluginBridge } from "./plugin-bridge.ts";

// Vitest moves this above the imports, so the bridge gets a manager whose init does nothing.
vi.mock("./plugin-system.ts", () => ({ pluginManager: { init: () => {} } }));
vi.stubGlobal("fetch", async () => Response.json({ plugins: [] }));
vi.spyOn(console, "log").mockReturnValue();
document.body.innerHTML = `<span id="plugin-toolbar-slot"></span><span id="plugin-detail-actions-slot"></span>`;
/**
 * Put there before the bridge starts; the first test expects that this very map is kept.
 */
const palette = new Map();
window.__qvCommandRegistry = palette;
initPluginBridge();
const registry = window.__qvUIRegistry!;
const buttons = () => [...document.querySelectorAll("button")];
const toast = () => document.getElementById("app-toast")?.textContent;

beforeEach(() => {
  // The lists are emptied in place, since the registry doesn't let them be replaced.
  registry.toolbarButtons.length = 0;
  registry.detailActions.length = 0;
});

test("nobody can put another registry in the place of the one that others hold", () => {
  expect(window.__qvCommandRegistry).toBe(palette);
  // Module code is strict, so assigning to a read-only property throws instead of being ignored.
  expect(() => Object.assign(window, { __qvCommandRegistry: new Map() })).toThrow();
  expect(() => Object.assign(window, { __qvUIRegistry: {} })).toThrow();
  expect(() => Object.assign(registry, { toolbarButtons: [] })).toThrow();
});

test("the toolbar shows the plug-ins' buttons, unless the desktop draws it, and names those that fail", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const onClick = () => Promise.reject(new Error("No printer."));
  // The second entry has neither label nor tooltip: it shows an icon without text, and its failure
  // is reported under the general name "Plugin".
  registry.toolbarButtons.push({ pluginId: "a", label: "<b>Print</b>", onClick }, { pluginId: "b", onClick });
  window.__qvNotifyUIUpdate!();
  // The label arrives as plain text, tags included, and isn't parsed as markup.
  expect(buttons().map((button) => button.textContent?.trim())).toEqual(["<b>Print</b>", ""]);
  buttons()[0]!.click();
  await vi.waitFor(() => expect(toast()).toBe("<b>Print</b>: No printer."));
  buttons()[1]!.click();
  await vi.waitFor(() => expect(toast()).toBe("Plugin: No printer."));

  // An empty object is enough, as only the presence of browserWorkspace is looked at.
  const { remove } = installDesktopBridge({ browserWorkspace: {} as never });
  window.__qvNotifyUIUpdate!();
  expect(buttons()).toEqual([]);
  remove();
});

test("the detail panel shows the actions that fit its asset, and hands it to them", async () => {
  const onClick = vi.fn();
  const source = (wanted: string) => (asset: unknown) => (asset as { source: string }).source === wanted;
  registry.detailActions.push(
    { pluginId: "a", label: "Download", icon: "download", isVisible: source("web"), onClick },
    { pluginId: "a", label: "Scan", isVisible: source("local"), onClick },
  );
  document.dispatchEvent(new Event("qv:detail-actions-changed")); // no asset is shown yet, so both tests fail
  expect(buttons()).toEqual([]);
  const model = { id: "1", source: "web" };
  document.dispatchEvent(new CustomEvent("qv:detail-model-changed", { detail: { model } }));
  expect(buttons().map((button) => button.textContent?.trim())).toEqual(["Download"]);
  buttons()[0]!.click();
  // The click draws nothing anew, so the button handed over is still the one in the document.
  expect(onClick).toHaveBeenCalledWith(model, buttons()[0]);
});
