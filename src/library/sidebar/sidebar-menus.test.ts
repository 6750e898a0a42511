import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { toCsv } from "../collections/collection-csv.ts";
import { initCollectionMenus, openCollectionMenu, openSmartFolderMenu } from "./collection-menus.ts";
import { initTagMenu, openTagMenu } from "./tag-menu.ts";

const fetchModels = vi.fn(async () => {});
const app = createAppContext(libraryStore, { ...standBy, fetchModels });
const asset = (id: string, tags: string[] = []): Asset => ({ id, name: id, tags });
/** The pages of the asset list, one asset each. */
let library: Asset[];
const requests: unknown[] = [];

document.body.innerHTML = `<div id="qv-context-menu" hidden></div>`;
initCollectionMenus(app);
initTagMenu(app);

beforeEach(() => {
  requests.length = 0;
  vi.clearAllMocks();
  vi.stubGlobal("fetch", async (path: string, request?: RequestInit) => {
    const { searchParams, pathname } = new URL(path, "http://here");
    if (request?.method) {
      requests.push([request.method, pathname, JSON.parse(String(request.body ?? "null"))]);
      return Response.json({});
    }
    const page = Number(searchParams.get("page"));
    requests.push(searchParams.get("tags"));
    return Response.json({ models: library.slice(page - 1, page), pages: library.length });
  });
});

const pointer = () => new MouseEvent("contextmenu");
const entries = () => [...document.querySelectorAll<HTMLElement>("#qv-context-menu button")];

/** Chooses an entry and answers the question that follows, if one does. */
async function choose(label: string, answer?: string | true): Promise<void> {
  entries()
    .find(({ textContent }) => textContent === label)!
    .click();
  if (answer !== undefined) {
    const box = await vi.waitUntil(() => document.querySelector("#dlg-overlay:not([hidden]) #dlg-box"));
    if (answer !== true) box.querySelector("input")!.value = answer;
    box.querySelector<HTMLElement>(".btn-confirm")!.click();
  }
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalledTimes(1));
}

test("renaming a tag finds all who bear exactly this text before it changes any", async () => {
  library = [asset("a", ["red"]), asset("b", ["Red"]), asset("c", ["x", "red"])];
  openTagMenu(pointer(), "red");
  await choose("Rename", " crimson ");
  expect(requests).toEqual([
    ...["red", "red", "red"],
    ["POST", "/api/batch", { action: "edit", ids: ["a", "c"], removeTags: ["red"], addTags: ["crimson"] }],
  ]);
  expect(document.getElementById("app-toast")?.textContent).toBe("Renamed, affecting 2 assets");
});

test("a comma in a tag's new name parts two tags, and one of them may be the old one", async () => {
  library = [asset("a", ["red"])];
  openTagMenu(pointer(), "red");
  await choose("Rename", "red, warm");
  expect(requests.at(-1)).toEqual([
    "POST",
    "/api/batch",
    { action: "edit", ids: ["a"], removeTags: [], addTags: ["red", "warm"] },
  ]);
});

test("a tag with a comma is looked for in the whole library; one that nobody bears changes nothing", async () => {
  library = [asset("a", ["red", "blue"])];
  openTagMenu(pointer(), "red, blue");
  await choose("Delete", true);
  expect(requests).toEqual([null]);
});

test("a project's menu pins, lifts out and copies without members; a smart view's copy keeps its rules", async () => {
  const project: Collection = { id: "p/1", name: "Home", color: "#123456", parentId: "up", pinned: 1, type: "normal" };
  const rules = [{ field: "tag", op: "has", value: "x" }];
  for (const [label, open] of [
    ["Unpin", () => openCollectionMenu(pointer(), project)],
    ["Move to Top Level", () => openCollectionMenu(pointer(), project)],
    ["Duplicate", () => openCollectionMenu(pointer(), project)],
    ["Duplicate", () => openSmartFolderMenu(pointer(), { id: "s", name: "Best", type: "smart", color: "#fff", rules })],
  ] as const) {
    fetchModels.mockClear();
    open();
    await choose(label);
  }
  expect(requests).toEqual([
    ["PATCH", "/api/collections/p%2F1", { pinned: false }],
    ["PATCH", "/api/collections/p%2F1", { parentId: null }],
    ["POST", "/api/collections", { name: "Home (Copy)", color: "#123456", type: "normal" }],
    ["POST", "/api/collections", { name: "Best (Copy)", type: "smart", rules }],
  ]);
});

test("whoever deletes the project that is open ends up among all assets", async () => {
  app.setActiveView({ type: "project", id: "p" });
  openCollectionMenu(pointer(), { id: "p", name: "Home" });
  await choose("Delete", true);
  expect(app.getActiveView()).toEqual({ type: "all", id: null });
});

test("whoever looks at a tag's assets follows them to its new name, and to all assets when it is deleted", async () => {
  library = [asset("a", ["red"])];
  app.setActiveView({ type: "tag", id: "red" });
  openTagMenu(pointer(), "red");
  await choose("Rename", "crimson");
  expect(app.getActiveView()).toEqual({ type: "tag", id: "crimson" });
  fetchModels.mockClear();
  openTagMenu(pointer(), "crimson");
  await choose("Delete", true);
  expect(app.getActiveView()).toEqual({ type: "all", id: null });
});

test("the table quotes every cell", () => {
  const table = toCsv([{ ...asset('5" bolt', ["a", "b"]), rating: 4 }]);
  expect(table.split("\n")).toEqual([
    '"name","tags","source","rating","printCount","addedAt"',
    '"5"" bolt","a;b","","4","0",""',
  ]);
});
