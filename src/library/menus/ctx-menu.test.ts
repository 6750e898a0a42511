/*
 * Drives the menu through the page: each test that opens it does so for one of two loaded assets,
 * then reads the entries, the focus or the calls that follow. The app context is shared by the
 * tests and filled with stand-by functions but for those replaced here, while the markup is
 * renewed before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { installDesktopBridge } from "../../shell/desktop-bridge-stand-in.ts";
import { pluginIcon } from "../../shell/plugin-icon.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { getCtxTargetId, initCtxMenu, openCardContextMenu } from "./ctx-menu.ts";

/**
 * Filled with the target as it is when the entry's action runs, which is after the menu has
 * closed.
 */
const analyzed: unknown[] = [];
const app = createAppContext(libraryStore, {
  ...standBy,
  canOpenInSlicer: () => true,
  analyzeCtxModel: async () => void analyzed.push(getCtxTargetId()),
});
/**
 * The capitals show that the mesh entry doesn't depend on the case of the extension.
 */
const file = { name: "a.STL", localName: "a.STL", downloaded: true };
const plain: Asset = { id: "plain", name: "Plain", tags: [] };
const rich: Asset = { ...plain, id: "rich", groupId: "kit", isFavorite: true, colorLabel: "red", files: [file] };

// The old menu element is thrown away here, so the helpers below look it up at each call instead
// of keeping it.
beforeEach(() => {
  document.body.innerHTML = `<button id="more"></button><div id="qv-context-menu" hidden></div>`;
  app.setModels([plain, rich]);
  initCtxMenu(app);
});

const menu = () => document.getElementById("qv-context-menu")!;
const entries = () => [...menu().querySelectorAll<HTMLElement>(".menu-item")];
const labels = () => entries().map(({ textContent }) => textContent);
const open = (id: string, opener?: HTMLElement) => openCardContextMenu(new MouseEvent("contextmenu"), id, opener);
const entry = (label: string) => entries().find(({ textContent }) => textContent === label)!;

test("the menu offers what an asset has: a kit, files, a mesh, a desktop", () => {
  const desktop = installDesktopBridge({ chooseExportDirectory: async () => null });
  open("rich");
  expect(labels()).toEqual([
    ...["Open", "Select", "Move to…", "Export to Computer", "Remove from favorites", "Remove from Kit"],
    ...["Show in Folder", "Open with Slicer", "Choose a slicer to open with", "Analyze STL", "Delete"],
  ]);
  // The swatches are buttons without the class "menu-item", so the labels above leave them out and
  // the row is checked by itself.
  expect(menu().querySelector(".swatch.active")?.getAttribute("title")).toBe("Red");
  desktop.remove();
  open("plain");
  expect(labels()).not.toContain("Show in Folder");
  expect(labels()).not.toContain("Analyze STL");
});

test("an entry acts on the asset although its menu has closed; what isn't loaded has none", () => {
  open("rich");
  entry("Analyze STL").click();
  expect([analyzed, menu().hidden]).toEqual([["rich"], true]);
  // This id is in no loaded record, so the menu that the click has closed stays closed.
  open("found by a search");
  expect(menu().hidden).toBe(true);
});

test("opened by a button, the menu has the focus until Escape gives it back, and nobody else gets the key", () => {
  const more = document.getElementById("more")!;
  const heard = vi.fn();
  document.body.addEventListener("keydown", heard);
  open("rich", more);
  // The key bubbles from the focused element, so the listener on the body would hear it if the
  // menu let it through.
  const press = (key: string) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  expect(document.activeElement?.textContent).toBe("Open");
  // From the first entry, up wraps round to the last.
  press("ArrowUp");
  expect(document.activeElement?.textContent).toBe("Delete");
  press("Escape");
  expect([document.activeElement, menu().hidden, heard.mock.calls.length]).toEqual([more, true, 0]);
});

test("what plug-ins add comes last, and their failures stay theirs", async () => {
  const handler = vi.fn(() => {
    throw new Error("mine");
  });
  const report = vi.spyOn(console, "error").mockReturnValue();
  const item = { pluginId: "lister", label: "<b>List</b>", icon: "tag", handler };
  window.__qvUIRegistry = { contextMenuItems: [item], toolbarButtons: [], detailActions: [] };
  open("plain");
  expect(labels().slice(-2)).toEqual(["Delete", "<b>List</b>"]);
  entry("<b>List</b>").click();
  await vi.waitFor(() => expect(report).toHaveBeenCalled());
  expect(handler).toHaveBeenCalledWith({ modelId: "plain" });
  // The registry belongs to the window and would add its entry to menus opened later.
  delete window.__qvUIRegistry;
});

test("of a plug-in's drawing only lines and shapes remain, and other markup is a text", () => {
  // The path goes with the link around it, while the circle stays because its group is kept.
  const drawing = `<svg viewBox="0 0 9 9" onload="x()"><a href="x:"><path d="M0 0"/></a>
    <g onclick="x()"><circle r="4" fill="url(//x)" style="fill:red"/></g><image href="//x"/><foreignObject/></svg>`;
  const svg = pluginIcon(drawing).firstElementChild!;
  // The circle comes twice, once inside its group's markup and once as an element of its own.
  expect([...svg.querySelectorAll("*")].map((part) => part.outerHTML.replace(/ xmlns="[^"]*"/, ""))).toEqual([
    '<g><circle r="4"></circle></g>',
    '<circle r="4"></circle>',
  ]);
  expect(svg.getAttributeNames().sort()).toEqual(["class", "height", "viewBox", "width"]);
  // The last of these begins with a drawing, but a second element follows it, so the whole is
  // shown as text.
  for (const text of ["<img src=x onerror=x()>", "🖨", `${drawing}<b>x</b>`]) {
    expect([pluginIcon(text).textContent, pluginIcon(text).childElementCount]).toEqual([text, 0]);
  }
});
