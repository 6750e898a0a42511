import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { runSeriesDetect } from "./series-detection.ts";
import { initSmartFolders, openSmartFolderEditor, saveSmartFolder } from "./smart-folders.ts";

const fetchModels = vi.fn(async () => {});
const app = createAppContext(libraryStore, { ...standBy, fetchModels });
const rules = [
  { field: "rating", op: "gte", value: "4" },
  { field: "hasFiles", op: "eq", value: "true" },
];
const view: Collection = { id: "best", name: "Best", type: "smart", rules };
const requests: unknown[] = [];
let series: unknown[] = [];

document.body.innerHTML = `<div id="smart-modal-overlay" hidden><div role="dialog"><h2 id="smart-modal-title"></h2>
  <input id="smart-name-input"><div id="smart-rules-list"></div><button id="smart-add-rule-btn"></button></div></div>
  <section id="series-detect-panel" hidden><div id="series-detect-results"></div></section>`;
const overlay = document.getElementById("smart-modal-overlay")!;
const nameInput = document.querySelector("input")!;
const results = document.getElementById("series-detect-results")!;
initSmartFolders(app);
app.setCollections([view]);

beforeEach(() => {
  requests.length = 0;
  vi.stubGlobal("fetch", async (path: string, request?: RequestInit) => {
    if (path === "/api/series-detect") return Response.json({ series });
    requests.push([request?.method, path, JSON.parse(String(request?.body))]);
    return Response.json({ id: "new" });
  });
});

test("a smart view gets its rules back as they stand in the rows", async () => {
  openSmartFolderEditor("best");
  document.querySelector<HTMLElement>(".rule-row .icon-btn")!.click();
  document.getElementById("smart-add-rule-btn")!.click();
  await saveSmartFolder();
  const changed = [rules[1], { field: "tag", op: "has", value: "" }];
  expect(requests).toEqual([["PATCH", "/api/collections/best", { name: "Best", rules: changed }]]);
  expect(overlay.hidden).toBe(true);
});

test("a rule's operator and value fit its field, and a date stays in whatever form it was stored", async () => {
  const stored = [
    { field: "addedAfter", op: "gte", value: "2026/5/1" },
    { field: "addedBefore", op: "has", value: "2026-06-01T12:00:00.000Z" },
    { field: "tag", op: "has", value: "4" },
  ];
  app.setCollections([{ ...view, rules: stored }]);
  openSmartFolderEditor("best");
  const choose = (place: number, field: string) => {
    const select = document.querySelectorAll(".rule-row")[place]!.querySelector("select")!;
    select.value = field;
    select.dispatchEvent(new Event("change", { bubbles: true }));
  };
  choose(1, "addedAfter");
  choose(2, "rating");
  document.getElementById("smart-add-rule-btn")!.click();
  choose(3, "hasFiles");
  document.getElementById("smart-add-rule-btn")!.click();
  choose(4, "rating");
  choose(4, "tag");
  await saveSmartFolder();
  const rules = [
    { field: "addedAfter", op: "gte", value: "2026-05-01" },
    { field: "addedAfter", op: "has", value: "2026-06-01" },
    { field: "rating", op: "eq", value: "4" },
    { field: "hasFiles", op: "has", value: "true" },
    { field: "tag", op: "has", value: "" },
  ];
  expect(requests).toEqual([["PATCH", "/api/collections/best", { name: "Best", rules }]]);
  app.setCollections([view]);
});

test("a new one needs a name; one that is gone opens empty and is still saved as itself", async () => {
  openSmartFolderEditor();
  await saveSmartFolder();
  expect([requests, document.activeElement, overlay.hidden]).toEqual([[], nameInput, false]);
  openSmartFolderEditor("gone");
  nameInput.value = " Back ";
  await saveSmartFolder();
  expect(requests).toEqual([["PATCH", "/api/collections/gone", { name: "Back", rules: [] }]]);
});

test("a series becomes a project, unless it is one already or its assets only share a name", async () => {
  const model = (name: string, collectionId: string | null) => ({ id: name, name, collectionId });
  series = [
    { seriesName: "Rook", models: [model("Rook 1", "p"), model("Rook 2", null)] },
    { seriesName: "Pawn", models: [model("Pawn 1", "p"), model("Pawn 2", "p")] },
    { seriesName: "Twin", models: [model("Twin", null), model(" twin", null)] },
  ];
  await runSeriesDetect();
  expect([...results.children].map(({ lastElementChild }) => lastElementChild?.textContent)).toEqual([
    "Create Project",
    "Already in the same project",
  ]);
  const button = results.querySelector("button")!;
  button.click();
  await vi.waitFor(() => expect(button.textContent).toBe("Created"));
  expect(requests).toEqual([
    ["POST", "/api/collections", { name: "Rook", color: "#f59e0b" }],
    ["POST", "/api/batch", { action: "move", ids: ["Rook 1", "Rook 2"], collectionId: "new" }],
  ]);
});
