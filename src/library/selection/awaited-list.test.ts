import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import { StandInEventSource } from "../../shell/events/event-stream-stand-in.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { fetchModels, initFetch, sortedFiltered } from "../listing/fetch.ts";
import { getSearchOverride } from "../search/own-search.ts";
import { initSearch } from "../search/search.ts";
import { initSelection, toggleSelectAll, updateBatchBar } from "./selection.ts";

const ANSWER_MS = 3000;
const cat = { id: "cat", name: "Cat", tags: [] };
const dog = { id: "dog", name: "Dog", tags: [] };

/** A slow server: it finds the cat by any word, the dog only by a question. */
async function answer(path: string) {
  await new Promise((done) => setTimeout(done, ANSWER_MS));
  if (path.startsWith("/api/search/nl")) return Response.json({ models: [dog] });
  if (!path.startsWith("/api/models?")) return Response.json([]);
  const models = path.includes("q=") ? [cat] : [cat, dog];
  return Response.json({ models, total: models.length, pages: 1 });
}

vi.useFakeTimers();
vi.stubGlobal("EventSource", StandInEventSource);
document.body.innerHTML = `<input id="inline-search-input">`;
const actions = { fetchModels, sortedFiltered, getSearchOverride, updateBatchBar };
const app = createAppContext(libraryStore, { ...standBy, ...actions });
initFetch(app);
initSearch(app);
initSelection(app);

beforeEach(async () => {
  vi.stubGlobal("fetch", answer);
  type("");
  await vi.advanceTimersByTimeAsync(10_000);
  libraryStore.selectedIds.clear();
  libraryStore.selectedIds.add("dog");
});

function type(text: string): void {
  const box = document.querySelector("input")!;
  box.value = text;
  box.dispatchEvent(new InputEvent("input"));
}
const showRecent = () => app.setActiveView({ type: "recent", id: null });

const cases: [string, () => void, string[]][] = [
  ["a search that was just typed", () => type("cat"), ["cat"]],
  ["a question that was just typed", () => type("dogs I printed last week"), ["dog"]],
  ["another view, while a search is on its way", () => setTimeout(showRecent, 100) && type("cat"), []],
];
test.each(cases)("Select All waits for %s", async (_what, ask, selected) => {
  ask();
  void toggleSelectAll();
  expect(libraryStore.selectedIds.size).toBe(0); // or "Delete" would take them
  await vi.advanceTimersByTimeAsync(10_000);
  expect([...libraryStore.selectedIds]).toEqual(selected);
});
