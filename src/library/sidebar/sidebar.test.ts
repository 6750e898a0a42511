import { beforeEach, expect, test, vi } from "vitest";
import type { LibraryStats } from "../../../common/library-figures.ts";
import { standBy } from "../../shell/app-context.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { setLanguage } from "../../shell/i18n.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { getSearchOverride, listAssets } from "../search/own-search.ts";
import { initViewSettings } from "../view/view-settings.ts";
import { initSidebar, renderSidebar } from "./sidebar.ts";

const project = (id: string, parentId: string | null = null): Collection => ({
  id,
  name: id,
  parentId,
  type: "normal",
});
const COLLECTIONS = [project("Home"), project("Kitchen", "Home"), project("Office"), project("Lost", "gone")];

const fetchModels = vi.fn(async (_page?: number) => {});
const ask = vi.fn(async (_path: string, _options?: RequestInit) => Response.json({}));
const app = createAppContext(libraryStore, { ...standBy, fetchModels });

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal("fetch", ask);
  document.body.innerHTML = `<nav id="sidebar" class="dragging-card"><input id="sb-filter-input"><div id="sb-library-panel">
    <button class="sb-item" data-key="all"><i class="count"></i></button>
    <button class="sb-item" data-key="trash"><i class="count"></i></button>
    <div id="sidebar-projects-list"></div><div id="sidebar-smart-list"></div>
    <div id="sb-tags-group"><div id="sidebar-tags-list"></div></div><div id="sidebar-colors"></div></div></nav>`;
  app.setCollections(COLLECTIONS);
  app.setActiveView({ type: "all", id: null });
  libraryStore.clearSelection();
  initSidebar(app);
  initViewSettings(app);
  typeFilter("");
});

const row = (key: string) => document.querySelector<HTMLElement>(`[data-key="${key}"]`)!;
const keysIn = (id: string) =>
  [...document.querySelectorAll<HTMLElement>(`#${id} [data-key]`)].map((it) => it.dataset.key);

function typeFilter(text: string): void {
  const input = document.querySelector("input")!;
  input.value = text;
  input.dispatchEvent(new Event("input"));
}

/** Drops a project or a card on a row, at that share of its height. */
async function drop(data: Record<string, string>, key: string, share = 0.5): Promise<void> {
  const event = new MouseEvent("drop", { bubbles: true, cancelable: true, clientY: share * 100 });
  const dataTransfer = { types: Object.keys(data), getData: (type: string) => data[type] ?? "" };
  row(key).getBoundingClientRect = () => new DOMRect(0, 0, 200, 100);
  row(key).dispatchEvent(Object.assign(event, { dataTransfer }));
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalled());
}
const sent = () => ask.mock.calls.map(([path, options]) => [path, JSON.parse(String(options?.body))]);

test("projects stand below their parents, fold, and are found wherever they are", () => {
  expect(keysIn("sidebar-projects-list")).toEqual(["Home", "Kitchen", "Office", "Lost"]);
  row("Home")
    .querySelector<HTMLElement>(".twist .icon, .twist > *")!
    .dispatchEvent(new Event("click", { bubbles: true }));
  expect(keysIn("sidebar-projects-list")).toEqual(["Home", "Office", "Lost"]);
  expect(fetchModels).not.toHaveBeenCalled();
  row("Home").dispatchEvent(new KeyboardEvent("keydown", { key: "ArrowRight", bubbles: true }));
  expect(keysIn("sidebar-projects-list")).toEqual(["Home", "Kitchen", "Office", "Lost"]);
  typeFilter("K");
  expect(keysIn("sidebar-projects-list")).toEqual(["Kitchen"]);
});

test("a refresh that changes nothing leaves the focused row alone, another keeps its focus", () => {
  const before = row("Office");
  before.focus();
  renderSidebar();
  expect(document.activeElement).toBe(before);
  app.setCollections([...COLLECTIONS, project("New")]);
  renderSidebar();
  expect(document.activeElement).toBe(row("Office"));
});

test("each project keeps the way it was looked at", () => {
  row("Home").click();
  expect([app.getActiveView(), fetchModels.mock.calls]).toEqual([{ type: "project", id: "Home" }, [[1]]]);
  app.setSortBy("name_asc");
  row("Office").click();
  expect(app.getSortBy()).toBe("addedAt_desc");
  row("Home").click();
  expect(app.getSortBy()).toBe("name_asc");
});

test("the active colour leads back to all assets when it is chosen again", () => {
  row("color:red").click();
  expect(app.getActiveView()).toEqual({ type: "color", id: "red" });
  row("color:red").click();
  expect(app.getActiveView().type).toBe("all");
});

test("all assets are there again after a list of some, though that stands among them", async () => {
  ask.mockResolvedValueOnce(Response.json({ models: [{ id: "a", name: "Lamp" }] }));
  await listAssets(["a"], "Found 2 duplicate files");
  expect(getSearchOverride()).toHaveLength(1);
  row("all").click();
  expect([getSearchOverride(), fetchModels.mock.calls]).toEqual([null, [[1]]]);
});

test("another language reaches what is listed already", () => {
  app.setServerStats({ tags: [{ tag: "cat", cnt: 2 }] } as LibraryStats);
  setLanguage("zh");
  expect(row("color:red").title).toBe("红色");
  setLanguage("en");
  expect(row("color:red").title).toBe("Red");
  app.setServerStats(null);
});

test("tags of a single asset are listed only when they are looked for", () => {
  const tags = Array.from({ length: 20 }, (_, index) => ({ tag: `t${index}`, cnt: 20 - index }));
  app.setServerStats({ tags } as LibraryStats);
  renderSidebar();
  expect(keysIn("sidebar-tags-list")).toHaveLength(12);
  typeFilter("t19");
  expect(keysIn("sidebar-tags-list")).toEqual(["tag:t19"]);
  app.setServerStats(null);
});

test("a project dropped on the middle of another goes into it, on its edge beside it; Alt and an arrow do the same", async () => {
  const type = "application/x-project-id";
  const changes = [
    ["/api/collections/Office", { parentId: "Home" }],
    ["/api/collections/reorder", { ids: ["Office", "Home", "Lost"] }],
  ];
  await drop({ [type]: "Office" }, "Home", 0.5);
  await drop({ [type]: "Office" }, "Home", 0.2);
  expect(sent()).toEqual(changes);
  for (const key of ["ArrowRight", "ArrowUp"]) {
    row("Office").dispatchEvent(new KeyboardEvent("keydown", { key, altKey: true, bubbles: true }));
  }
  expect(sent()).toEqual([...changes, ...changes]);
});

test("a selected card takes the whole selection along, any other goes alone", async () => {
  for (const id of ["a", "b"]) libraryStore.selectedIds.add(id);
  await drop({ "text/plain": "b" }, "Home");
  await drop({ "text/plain": "c" }, "trash");
  expect(sent()).toEqual([
    ["/api/batch", { ids: ["a", "b"], action: "move", collectionId: "Home" }],
    ["/api/batch", { ids: ["c"], action: "delete" }],
  ]);
});
