import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import { applyBatchEdit, initBatchEdit, openBatchEdit } from "./batch-edit.ts";

document.body.innerHTML = `<div id="batch-edit-overlay" hidden><div role="dialog" aria-modal="true">
  <p id="batch-edit-count"></p><p id="batch-edit-rating-stars"></p><p id="batch-edit-color-row"></p>
  <input id="batch-add-tag-input"><p id="batch-add-tag-chips"></p>
  <input id="batch-remove-tag-input"><p id="batch-remove-tag-chips"></p>
  <textarea id="batch-edit-notes"></textarea><button id="batch-edit-apply"></button></div></div>`;
const byId = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;

const selected = new Set(["a", "b"]);
const deselect = vi.fn();
const fetchModels = vi.fn(async () => {});
const ask = vi.fn(async (_path: string, _request: RequestInit) => Response.json({ success: true, count: 2 }));
initBatchEdit({ ...standBy, getSelectedIds: () => selected, deselect, fetchModels });

const star = (rating: number) => byId(`batch-edit-rating-stars`).children[rating - 1] as HTMLElement;
const swatch = (name: string) => byId("batch-edit-color-row").querySelector<HTMLElement>(`[title="${name}"]`)!;
const addTags = (id: string, text: string, init: KeyboardEventInit = {}) => {
  byId(id).value = text;
  byId(id).dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true, ...init }));
};
const sent = () => ask.mock.calls.map(([, request]) => JSON.parse(String(request.body)));
const isOpen = () => !byId("batch-edit-overlay").hidden;

beforeEach(() => {
  vi.stubGlobal("fetch", ask);
  vi.clearAllMocks();
  openBatchEdit();
});

const nothing = { addTags: [], removeTags: [] };
const edits: { name: string; act: () => void; body: object | null }[] = [
  { name: "nothing", act: () => {}, body: null },
  { name: "blank notes", act: () => (byId("batch-edit-notes").value = " \n"), body: null },
  {
    name: "a star and a colour clicked twice",
    act: () =>
      [star(3), star(3), swatch("Red"), swatch("Red"), swatch("Clear color"), swatch("Clear color")].map((it) =>
        it.click(),
      ),
    body: null,
  },
  {
    name: "a rating, no colour, and notes",
    act: () => {
      star(4).click();
      swatch("Clear color").click();
      byId("batch-edit-notes").value = " new ";
    },
    body: { ...nothing, setRating: 4, setColorLabel: null, appendNotes: "new" },
  },
  {
    name: "tags, each once, without those taken out again and what was only typed",
    act: () => {
      addTags("batch-add-tag-input", "a, b,, A ,c");
      addTags("batch-add-tag-input", "b");
      addTags("batch-remove-tag-input", "old");
      byId("batch-add-tag-chips").querySelector<HTMLElement>("[title=b]")!.click();
      addTags("batch-add-tag-input", "half-writ", { isComposing: true });
    },
    body: { addTags: ["a", "A", "c"], removeTags: ["old"] },
  },
];
for (const { name, act, body } of edits) {
  test(`choosing ${name} sends ${body ? "exactly that" : "nothing"}`, async () => {
    act();
    await applyBatchEdit();
    expect(sent()).toEqual(body ? [{ action: "edit", ids: ["a", "b"], ...body }] : []);
    expect([isOpen(), deselect.mock.calls.length, fetchModels.mock.calls.length]).toEqual([
      false,
      ...(body ? [1, 1] : [0, 0]),
    ]);
  });
}

test("two clicks on Apply append the notes once, and after a failure everything is still there", async () => {
  byId("batch-edit-notes").value = "new";
  ask.mockResolvedValueOnce(Response.json({ error: "ids required" }, { status: 400 }));
  await Promise.all([applyBatchEdit(), applyBatchEdit()]);
  expect(sent()).toHaveLength(1);
  expect([isOpen(), byId("batch-edit-notes").value, deselect.mock.calls.length]).toEqual([true, "new", 0]);
  expect(document.getElementById("app-toast")?.textContent).toMatch(/^Operation failed: .*ids required/);
  openBatchEdit();
  expect(byId("batch-edit-notes").value).toBe("");
});
