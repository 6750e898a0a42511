import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import { eventStream, StandInEventSource } from "../../shell/events/event-stream-stand-in.ts";
import { createAppContext } from "../../shell/shared-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { showToast } from "../../shell/toast.ts";
import { getSearchOverride, listAssets } from "./own-search.ts";
import { initSearch } from "./search.ts";

const fetchModels = vi.fn(async (_page?: number) => {});
const app = createAppContext(libraryStore, { ...standBy, fetchModels });
const asset = { id: "a", name: "Lamp", tags: [] };
/** What the server answers, by the end of the path; anything else fails. */
let answers: Record<string, unknown>;
const ask = vi.fn(async (path: string) => {
  const name = path.split("?")[0]!.split("/").at(-1)!;
  return name in answers ? Response.json(answers[name]) : new Response(null, { status: 503 });
});

vi.stubGlobal("EventSource", StandInEventSource);
vi.useFakeTimers();
document.body.innerHTML = `<input id="inline-search-input"><button id="inline-search-clear" hidden></button>
  <p id="smart-search-hint" hidden><span id="smart-search-hint-text"></span><button id="smart-search-hint-dismiss"></button></p>`;
const box = document.querySelector("input")!;
const hint = document.getElementById("smart-search-hint")!;
initSearch(app);

beforeEach(() => {
  answers = {};
  vi.stubGlobal("fetch", ask);
  vi.clearAllMocks();
  libraryStore.resetFilters();
  app.setServerTotal(1);
});
afterEach(() => type(""));

async function type(text: string, waitMs = 600): Promise<void> {
  box.value = text;
  box.dispatchEvent(new InputEvent("input"));
  await vi.advanceTimersByTimeAsync(waitMs);
}
const asked = () => ask.mock.calls.map(([path]) => path);

test("words are searched after a pause; only when nothing has them, what means the same is looked for", async () => {
  answers.semantic = { results: [asset], count: 1 };
  await type("red dragon", 300);
  expect([fetchModels.mock.calls, asked()]).toEqual([[[1]], []]);
  app.setServerTotal(0);
  await type("red dragons");
  expect(asked()).toEqual(["/api/search/semantic?q=red+dragons&limit=30"]);
  expect([getSearchOverride(), hint.textContent]).toEqual([[asset], "Semantic search added 1 more result"]);
});

test("a question brings its own results, with what was understood, until something else is asked for", async () => {
  answers.nl = { models: [asset], parsed_params: { q: "", rating: 4, source: "web", tags: null } };
  await type("lamps I printed last week");
  expect(getSearchOverride()).toEqual([asset]);
  expect(hint.textContent).toBe('AI understood: rating=4, source="web"');
  libraryStore.setFilter({ sortBy: "name_asc" });
  expect(getSearchOverride()).toEqual([asset]);
  libraryStore.setFilter({ scope: { type: "trash", id: null } });
  expect([getSearchOverride(), hint.hidden]).toEqual([null, true]);
});

test("an answer that comes after the next key press, or after Escape, is dropped", async () => {
  answers.nl = { models: [asset] };
  let answer = () => {};
  ask.mockImplementationOnce(async () => {
    await new Promise<void>((done) => {
      answer = done;
    });
    return Response.json(answers.nl);
  });
  await type("find lamps");
  await type("find lamp", 0);
  answer();
  await vi.advanceTimersByTimeAsync(200);
  expect(getSearchOverride()).toBeNull();
  box.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
  await vi.advanceTimersByTimeAsync(1000);
  expect([getSearchOverride(), box.value, ask.mock.calls.length]).toEqual([null, "", 1]);
});

test("without a language model a question is searched as it stands", async () => {
  await type("which lamp?");
  expect([fetchModels.mock.calls, hint.hidden]).toEqual([[[1]], true]);
});

test("an assistant's tools are told of, the user's own aren't", () => {
  const call = (actorType: string, toolName: string) => {
    eventStream.send({ type: "agent.tool_called", actorType, payload: { toolName } });
    return document.getElementById("app-toast")?.textContent;
  };
  showToast("Saved", 0);
  expect(call("user", "asset.inbox.ignore")).toBe("Saved");
  expect(call("agent", "update_model")).toBe("Agent: update_model");
});

test("assets that are to be looked at are listed by themselves, until they are deleted or something else is asked for", async () => {
  const lamp = { ...asset, id: "b" };
  answers["export-resolve"] = { models: [asset, lamp] };
  libraryStore.setFilter({ scope: { type: "trash", id: null } });
  await listAssets(["a", "b"], "Found 2 duplicate files");
  expect([getSearchOverride(), hint.textContent]).toEqual([[asset, lamp], "Found 2 duplicate files"]);
  expect(libraryStore.filters.scope.type).toBe("all");
  answers["export-resolve"] = { models: [asset] };
  libraryStore.setModels([]);
  await vi.waitFor(() => expect(getSearchOverride()).toEqual([asset]));
  libraryStore.setFilter({ scope: { type: "trash", id: null } });
  expect([getSearchOverride(), hint.hidden]).toEqual([null, true]);
});
