import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { clearSelection, initSelection, toggleSelectAll, toggleSelection, updateBatchBar } from "./selection.ts";

const assets: Asset[] = ["a", "b", "c"].map((id) => ({ id, name: id, tags: [], files: [{ name: id }], source: id }));
const openDetailById = vi.fn(async (id: string) => {
  app.setCurrentModelId(id);
  return true;
});
const closeRightPanel = vi.fn(() => {
  panel.remove("rp-open");
  app.setCurrentModelId(null);
  return true;
});
const fetchModels = vi.fn(async () => {});
const ask = vi.fn(async (_path: string, _request?: RequestInit) => Response.json({ success: true }));
const app = createAppContext(libraryStore, {
  ...standBy,
  sortedFiltered: () => assets,
  updateBatchBar,
  openDetailById,
  closeRightPanel,
  fetchModels,
});

document.body.innerHTML = `<main id="app-body"><div id="card-grid"></div><div id="batch-bar"><b id="batch-count"></b>
  <button id="batch-delete-btn"></button></div><button id="select-all-btn"></button><div id="detail-view"></div>
  <div id="selection-summary-view"><h2 id="selection-summary-title"></h2><p id="selection-summary-primary"></p>
  <div id="selection-summary-figures"></div><div id="selection-summary-list"></div></div></main>`;
const panel = document.getElementById("app-body")!.classList;
const summary = document.getElementById("selection-summary-view")!;
const text = (id: string) => document.getElementById(id)?.textContent;
initSelection(app);

beforeEach(() => {
  vi.stubGlobal("fetch", ask);
  panel.remove("rp-open");
  clearSelection();
  app.setCurrentModelId(null);
  vi.clearAllMocks();
});

test("one selected asset is shown as itself, several are summed up, and the open one stays the first of them", () => {
  panel.add("rp-open");
  app.setCurrentModelId("b");
  toggleSelection("a");
  expect(openDetailById).toHaveBeenLastCalledWith("a");
  toggleSelection("b");
  expect([summary.className, text("selection-summary-primary")]).toEqual(["active", "Primary: a"]);
  expect(text("selection-summary-figures")).toBe("2assets2files1types2sources");
  toggleSelection("a");
  expect([summary.className, openDetailById.mock.lastCall]).toEqual(["", ["b"]]);
});

test("a refresh neither opens the panel again nor takes away what was opened since", () => {
  toggleSelectAll();
  closeRightPanel();
  updateBatchBar();
  expect(panel.contains("rp-open")).toBe(false);
  clearSelection();
  panel.add("rp-open");
  app.setCurrentModelId("c");
  updateBatchBar();
  expect(openDetailById).not.toHaveBeenCalled();
});

test("Select All does what it says: it takes the rest of the list, and then lets go of everything", () => {
  toggleSelection("a");
  toggleSelection("in another project");
  expect(text("select-all-btn")).toBe("Select All (3)");
  toggleSelectAll();
  expect([text("select-all-btn"), text("batch-count")]).toEqual(["Deselect All", "3 models selected"]);
  toggleSelectAll();
  expect([text("select-all-btn"), libraryStore.selectedIds.size]).toEqual(["Select All", 0]);
});

const asked = () => ask.mock.calls.map(([, request]) => JSON.parse(String(request?.body)));

test("in the trash, Delete purges only what lies there, and keeps the selection when it fails", async () => {
  toggleSelection("a");
  libraryStore.setFilter({ scope: { type: "trash", id: null } });
  document.getElementById("batch-delete-btn")!.click();
  expect(text("app-toast")).toBe("None of the selected assets is in the trash.");
  app.setTrashModels([assets[0]!]);
  ask.mockResolvedValueOnce(Response.json({ error: "disk full" }, { status: 500 }));
  await deleteSelected();
  await vi.waitFor(() => expect(text("app-toast")).toContain("disk full"));
  expect(asked()).toEqual([{ action: "purge", ids: ["a"] }]);
  expect(libraryStore.selectedIds.size).toBe(1);
});

test("elsewhere, Delete leaves alone what lies in the trash, and keeps it selected", async () => {
  libraryStore.setFilter({ scope: { type: "all", id: null } });
  app.setTrashModels([assets[0]!]);
  toggleSelection("a");
  document.getElementById("batch-delete-btn")!.click();
  expect(text("app-toast")).toBe("The selected assets are in the trash already.");
  toggleSelection("b");
  await deleteSelected();
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalledTimes(1));
  expect(asked()).toEqual([{ action: "delete", ids: ["b"] }]);
  expect([[...libraryStore.selectedIds], closeRightPanel.mock.calls.length]).toEqual([["a"], 1]);
});

test("what is selected and opened while others are being deleted stays", async () => {
  let answer!: (response: Response) => void;
  ask.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  toggleSelection("b");
  await deleteSelected();
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  clearSelection();
  toggleSelection("c");
  answer(Response.json({ success: true }));
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalled());
  expect([[...libraryStore.selectedIds], closeRightPanel.mock.calls.length]).toEqual([["c"], 0]);
});

async function deleteSelected(): Promise<void> {
  document.getElementById("batch-delete-btn")!.click();
  const yes = await vi.waitUntil(() => document.querySelector<HTMLElement>("#dlg-overlay:not([hidden]) .btn-danger"));
  yes.click();
}
