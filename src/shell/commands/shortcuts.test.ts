import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../app-context.ts";
import type { Asset } from "../assets/library-records.ts";
import { initShortcuts } from "./shortcuts.ts";
import { initShortcutsOverlay } from "./shortcuts-overlay.ts";

const assets: Asset[] = ["a", "b"].map((id) => ({ id, name: id, tags: [], cover: `${id}.png` }));
const selected = new Set<string>();
/** What the keys have set off, in order. */
const done: string[] = [];
const note =
  (name: string) =>
  (...values: unknown[]) =>
    void done.push([name, ...values].join(" "));
const byId = (id: string) => document.getElementById(id)!;
let isPanelOpen = false;
let folderId: string | null = null;

document.body.innerHTML = `<input id="field"><button id="button">x</button><button id="add-btn"></button>
  <button id="fg-select-all-btn"></button>
  <button id="batch-delete-btn"></button><article id="card" class="asset-card" role="button" tabindex="0"></article>
  <i id="part" role="button" tabindex="0"></i>
  <div id="card-grid">${"<i data-id='x'></i>".repeat(7)}</div>
  <div id="shortcuts-overlay" hidden><div role="dialog" aria-modal="true"><button>x</button></div></div>
  <div id="review-mode-overlay" aria-modal="true" hidden></div>`;
for (const [index, card] of document.querySelectorAll("#card-grid i").entries()) {
  card.getBoundingClientRect = () => new DOMRect(0, Math.floor(index / 5) * 100, 10, 10);
}
for (const id of ["add-btn", "batch-delete-btn", "fg-select-all-btn"])
  byId(id).addEventListener("click", () => note(id)());
initShortcutsOverlay();
initShortcuts({
  ...standBy,
  getSelectedIds: () => selected,
  sortedFiltered: () => assets,
  getCurrentModelId: () => "a",
  isRpOpen: () => isPanelOpen,
  getHoveredAssetId: () => "b",
  closeRightPanel: () => {
    note("close panel")();
    isPanelOpen = false;
    return true;
  },
  getFolderViewAssetId: () => folderId,
  leaveFolderView: () => {
    note("leave folder")();
    folderId = null;
  },
  clearSelection: note("clear selection"),
  toggleSelectAll: note("select all"),
  openBatchEdit: note("edit"),
  fetchModels: async () => note("fetch")(),
  navigateDetail: note("move"),
  setModelRating: ({ id }: Asset, rating: number) => note("rate")(id, rating),
  openLightbox: note("look at"),
});

beforeEach(() => {
  selected.clear();
  isPanelOpen = false;
  folderId = null;
  for (const id of ["shortcuts-overlay", "review-mode-overlay"]) byId(id).hidden = true;
  byId("card-grid").hidden = false;
  (document.activeElement as HTMLElement).blur();
});

/** Presses the keys one after another and answers what they did. */
function press(...keys: (string | KeyboardEventInit)[]): string[] {
  done.length = 0;
  for (const key of keys) {
    const init = typeof key === "string" ? { key } : key;
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }));
  }
  return [...done];
}

const cases: {
  name: string;
  keys: (string | KeyboardEventInit)[];
  selected?: string[];
  focus?: string;
  does: string[];
}[] = [
  { name: "without a selection", keys: ["t", "Backspace", "Delete", "3"], does: [] },
  {
    name: "with one asset selected",
    keys: ["t", "Backspace", "3", { key: "3", ctrlKey: true }],
    selected: ["a"],
    does: ["edit", "batch-delete-btn", "rate a 3"],
  },
  { name: "with two assets selected", keys: ["3"], selected: ["a", "b"], does: [] },
  { name: "over a card", keys: [" "], does: ["look at /covers/b.png"] },
  { name: "while text is typed", keys: ["t", " ", "Backspace", "r"], selected: ["a"], focus: "field", does: [] },
  { name: "on a button, which Space clicks", keys: [" ", "r"], focus: "button", does: ["fetch"] },
  { name: "on something that Space clicks like a button", keys: [" "], focus: "part", does: [] },
  {
    name: "on a card that leaves them to the one under the pointer",
    keys: [" "],
    focus: "card",
    does: ["look at /covers/b.png"],
  },
  {
    name: "held down",
    keys: [
      { key: "a", ctrlKey: true },
      { key: "a", ctrlKey: true, repeat: true },
    ],
    does: ["select all"],
  },
];
for (const { name, keys, does, focus, selected: ids = [] } of cases) {
  test(`keys ${name} do ${does.join(", ") || "nothing"}`, () => {
    for (const id of ids) selected.add(id);
    if (focus) byId(focus).focus();
    expect(press(...keys)).toEqual(does);
  });
}

test("arrows go through the list while an asset is open, up and down by a row", () => {
  expect(press("ArrowRight")).toEqual([]);
  isPanelOpen = true;
  expect(press("ArrowLeft", "ArrowDown", "ArrowUp")).toEqual(["move -1", "move 5", "move -5"]);
});

test("Escape closes one thing at a time, and the selection goes last", () => {
  selected.add("a");
  isPanelOpen = true;
  press("?");
  expect(byId("shortcuts-overlay").hidden).toBe(false);
  expect(press("r", "Escape")).toEqual([]);
  expect(byId("shortcuts-overlay").hidden).toBe(true);
  expect(press("Escape", "Escape")).toEqual(["close panel", "clear selection"]);
});

test("while the cards can't be seen, no key changes their assets, and Escape leads back from the files of one", () => {
  const keys = [{ key: "a", ctrlKey: true }, "Delete", "t", "3"];
  selected.add("a");
  byId("card-grid").hidden = true;
  expect(press(...keys)).toEqual([]);
  folderId = "b";
  isPanelOpen = true;
  expect(press(...keys)).toEqual(["fg-select-all-btn"]);
  expect(press("Escape", "Escape", "Escape")).toEqual(["close panel", "leave folder", "clear selection"]);
});

test("below a layer that isn't the dispatcher's own, and after somebody else has used a key, nothing happens", () => {
  selected.add("a");
  isPanelOpen = true;
  byId("review-mode-overlay").hidden = false;
  expect(press("Escape", "Delete", "t")).toEqual([]);
  byId("review-mode-overlay").hidden = true;
  const use = vi.fn((event: Event) => event.preventDefault());
  document.body.addEventListener("keydown", use);
  expect(press("Escape", "Delete", "t")).toEqual([]);
  document.body.removeEventListener("keydown", use);
});
