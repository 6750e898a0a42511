/*
 * Tests suggestions from announcement to outcome, on cards above the library and in the inbox, and
 * the activity timeline's requests. The real page's markup is loaded once and fetch is replaced by
 * a stub that logs each request and answers from a table. Events are dispatched on the document in
 * place of the server's stream. Log and table are emptied before each test but the page isn't, so
 * cards and started parts carry over, and the Escape test needs the inbox that the test before it
 * started.
 */
import { beforeEach, expect, test, vi } from "vitest";
import page from "../../index.html?raw";
import { getSearchOverride } from "../library/search/own-search.ts";
import { initActivityTimeline, showActivityTimeline } from "./activity-timeline.ts";
import { initAgentInbox } from "./agent-inbox.ts";
import { handleAgentEvent } from "./copilot/narration.ts";
import { showSuggestionCard } from "./copilot/suggestion-card.ts";

// Scripts inserted through innerHTML don't run, so this brings only the elements; the tests start
// the parts they need.
document.body.innerHTML = /<body[^>]*>([\s\S]*)<\/body>/.exec(page)![1]!;
const byId = (id: string) => document.getElementById(id)!;
const requests: [method: string, path: string, body?: unknown][] = [];
/**
 * Keyed by method and path, such as "GET /path". The values are functions because the body of a
 * Response can be read only once.
 */
const answers = new Map<string, () => Response>();
// A request without an entry succeeds with an empty object, so a resolved suggestion then names no
// affected ids and no assets are listed.
vi.stubGlobal("fetch", async (path: string, { method = "GET", body }: { method?: string; body?: string } = {}) => {
  requests.push(body ? [method, path, JSON.parse(body)] : [method, path]);
  return answers.get(`${method} ${path}`)?.() ?? Response.json({});
});
const announce = (family: string, type: string) =>
  document.dispatchEvent(new CustomEvent(`sse:${family}`, { detail: { type, payload: {} } }));
/**
 * Needs the button's exact text and throws when there is none, which makes it usable inside
 * waitFor as a check that is tried again.
 */
const click = (root: ParentNode, text: string) =>
  [...root.querySelectorAll("button")].find((button) => button.textContent === text)!.click();

beforeEach(() => {
  requests.length = 0;
  answers.clear();
});

test("the server carries out whichever action of a suggestion is chosen", async () => {
  const [mark, gather] = [{ label: "Mark" }, { label: "Gather" }];
  const suggestion = {
    suggestionId: "s",
    title: "<b>Two</b>",
    body: "",
    affectedIds: ["a", "b"],
    actions: [mark, gather],
  };
  const fetchModels = vi.fn(async () => {});
  const card = () => document.querySelector("[data-suggestion=s]");

  showSuggestionCard(suggestion, fetchModels);
  // The second call with the same id has to leave a single card.
  showSuggestionCard(suggestion, fetchModels);
  expect(document.querySelectorAll("[data-suggestion=s]")).toHaveLength(1);
  // Had the title been parsed as markup, the text would read "Two" without the tags.
  expect(card()!.textContent).toContain("<b>Two</b>");
  click(card()!, "Mark");
  await vi.waitFor(() => expect(card()).toBe(null));
  // Once its card is gone, the same id may be shown again.
  showSuggestionCard(suggestion, fetchModels);
  click(card()!, "Gather");
  // The models are fetched after the server's answer, so two calls mean that both requests are in
  // the log.
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalledTimes(2));
  expect(requests).toEqual([
    ["POST", "/api/agent/suggestions/s/resolve", { action: 0 }],
    ["POST", "/api/agent/suggestions/s/resolve", { action: 1 }],
  ]);
});

test("what can't be carried out says why", async () => {
  answers.set("POST /api/agent/suggestions/d/resolve", () => Response.json({ error: "gone" }, { status: 404 }));
  showSuggestionCard({ suggestionId: "d", actions: [{ label: "Mark" }] }, async () => {});
  click(document.querySelector("[data-suggestion=d]")!, "Mark");
  await vi.waitFor(() => expect(document.querySelector("[data-suggestion=d]")).toBe(null));
  // The pattern leaves room between the prefix and the server's reason for whatever the client
  // adds.
  expect(byId("copilot-messages").lastElementChild?.textContent).toMatch(/^Execution failed: .*gone/);
});

test.each(["resolved", "dismissed"])(
  "a suggestion that was %s in the inbox no longer stands above the library",
  (fate) => {
    const app = { getModels: () => [], fetchModels: async () => {} };
    // In the second round the card "f" is still there from the first and is left alone, while "e"
    // is made anew.
    for (const suggestionId of ["e", "f"]) showSuggestionCard({ suggestionId }, app.fetchModels);
    handleAgentEvent({ type: `agent.suggestion.${fate}`, payload: { id: "e" }, ts: "" }, app);
    expect(document.querySelector("[data-suggestion=e]")).toBe(null);
    expect(document.querySelector("[data-suggestion=f]")).not.toBe(null);
  },
);

test("the inbox lists what waits, counts it, and keeps a card whose work failed", async () => {
  const list = "GET /api/agent/suggestions?status=pending";
  // The title is JSON text with a key and arguments; the argument 1 has to come out as "1 file may
  // be corrupted".
  let waiting = [{ id: "s", title: JSON.stringify({ key: "proactiveAgent.damage.title", args: [1] }), body: "Look" }];
  // Reads the variable at each request, so emptying the list further down changes the later
  // answers.
  answers.set(list, () => Response.json({ suggestions: waiting }));
  const counts: number[] = [];
  document.addEventListener("inbox:count", (event) => counts.push((event as CustomEvent).detail.count));
  initAgentInbox();
  await vi.waitFor(() => expect(byId("inbox-list").textContent).toContain("1 file may be corrupted"));
  answers.set("POST /api/agent/suggestions/s/resolve", () => Response.json({ error: "busy" }, { status: 500 }));
  click(byId("inbox-list"), "Execute");
  await vi.waitFor(() => expect(byId("inbox-list").textContent).toMatch(/Failed: .*busy/));

  // The resolved suggestion names "a" and "b" but only "a" is answered here, and the library's
  // override must hold just what came back.
  answers.set("POST /api/models/export-resolve", () => Response.json({ models: [{ id: "a" }] }));
  answers.set("POST /api/agent/suggestions/s/resolve", () => Response.json({ ok: true, affectedIds: ["a", "b"] }));
  announce("agent", "agent.suggestion");
  // The click is tried again until an Execute button is there, since the announcement reloads the
  // list asynchronously.
  await vi.waitFor(() => click(byId("inbox-list"), "Execute"));
  await vi.waitFor(() => expect(byId("smart-search-hint").textContent).toContain("1 file may be corrupted"));
  expect(getSearchOverride()).toEqual([{ id: "a" }]);
  // The server still lists the suggestion as pending, so it stays in the inbox even after its work
  // succeeded.
  expect(byId("inbox-list").textContent).toContain("1 file may be corrupted");

  waiting = [];
  announce("agent", "agent.suggestion.resolved");
  await vi.waitFor(() => expect(byId("inbox-list").textContent).toBe("No pending suggestions"));
  // Only the first and the last count are pinned, as the reloads between them may report more.
  expect([counts[0], counts.at(-1)]).toEqual([1, 0]);
  expect(byId("agent-fab-badge").hidden).toBe(true);
  expect(byId("agent-inbox-panel").classList.contains("is-peeking")).toBe(true);
});

test.each(["inbox-close-btn", "agent-fab"])("Escape on #%s closes the inbox, and nothing below it", (focused) => {
  const panel = byId("agent-inbox-panel");
  byId("agent-fab").click();
  expect(panel.classList.contains("is-open")).toBe(true);
  // Without cancelable, defaultPrevented would stay false whatever the handler did; bubbling lets
  // listeners further up see the key.
  const key = new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true });
  byId(focused).dispatchEvent(key);
  expect([panel.classList.contains("is-open"), key.defaultPrevented]).toEqual([false, true]);
});

// Each burst is twenty events followed by one second of fake time. The log is emptied first, so
// every count covers its own burst only.
test("the timeline asks once for a burst of events, and not at all while it is hidden or being read", async () => {
  vi.useFakeTimers();
  initActivityTimeline({ openDetail: () => true, switchView: () => {} });
  const burst = async () => {
    requests.length = 0;
    for (let count = 0; count < 20; count++) announce("model", "model.created");
    await vi.advanceTimersByTimeAsync(1000);
    return requests.filter(([, path]) => path.startsWith("/api/agent/events")).length;
  };
  expect(await burst()).toBe(0);
  showActivityTimeline();
  expect(await burst()).toBe(1);
  // The pair 121 and 120 pins the border: at 120 the list still counts as being at its top, one
  // pixel further as being read.
  byId("at-body").scrollTop = 121;
  expect(await burst()).toBe(0);
  byId("at-body").scrollTop = 120;
  expect(await burst()).toBe(1);
  vi.useRealTimers();

  const filter = byId("at-filter") as HTMLSelectElement;
  filter.value = "agent.*";
  filter.dispatchEvent(new Event("change"));
  // Checked without waiting, so the change event itself must send the request with the chosen
  // type.
  expect(requests.at(-1)).toEqual(["GET", "/api/agent/events?limit=80&type=agent.*"]);
});
