/*
 * Drives the review of the inbox by keys, as a user would, with fetch replaced by one function
 * that answers for the list, the tools and the deletion. The mode is bound once for the whole
 * file; before each test it is left and entered anew, so a test starts with the first of two
 * assets shown. What happened is read from the progress and name on the page, from the notice and
 * from the requests sent.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../../shell/app-context.ts";
import type { LibraryScope } from "../../shell/assets/library-filter-state.ts";
import { libraryStore } from "../../shell/store.ts";
import { enterReviewMode, initReviewMode, leaveReviewMode } from "./review-mode.ts";

document.body.innerHTML = `<button id="review-mode-btn"></button><input id="field">
  <div id="review-mode-overlay" aria-modal="true" tabindex="-1" hidden><p id="rm-progress"></p>
  <button id="rm-close-btn"></button><div id="rm-body"><img id="rm-cover-img"><i id="rm-no-cover"></i><h2 id="rm-name"></h2>
  <p id="rm-meta"></p><p id="rm-tags"></p></div><p id="rm-done"></p><p id="rm-actions"><button id="rm-ignore-btn"></button>
  <button id="rm-delete-btn"></button><button id="rm-approve-btn"></button></p></div>`;
const byId = (id: string) => document.getElementById(id)!;

/**
 * The first asset has every fact, a name that looks like markup and an empty tag; the second has
 * neither source nor date.
 */
const inbox = [
  {
    id: "1",
    name: "<b>Lamp</b>",
    tags: ["a", "", "b"],
    source: "web",
    totalSizeBytes: 2048,
    addedAt: "2026-11-14T12:00",
  },
  { id: "2", name: "Vase", tags: [], totalSizeBytes: 0 },
];
/** What the inbox's tools answer. */
let toolAnswer: unknown;
/**
 * Told apart by the path: the tools answer with toolAnswer, the list is the one with a query, and
 * what remains is the deletion.
 */
const ask = vi.fn(async (path: string, _request?: RequestInit) =>
  Response.json(
    path.startsWith("/api/agent") ? toolAnswer : path.includes("?") ? { models: inbox } : { success: true },
  ),
);
/**
 * Leaves out the first call, which is the request for the list made on entering.
 */
const sent = () =>
  ask.mock.calls.slice(1).map(([path, request]) => `${request?.method} ${path} ${request?.body ?? ""}`);
const fetchModels = vi.fn(async () => {});
let scope: LibraryScope = { type: "inbox", id: null };
// The scope is read through the function at each call, so a test can change it later.
initReviewMode({ ...standBy, fetchModels, getActiveView: () => scope });

/**
 * Goes to whatever has the focus and bubbles from there to the document, where the mode listens.
 */
const press = (key: string, init: KeyboardEventInit = {}) =>
  document.activeElement!.dispatchEvent(
    new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init }),
  );
const shows = () => `${byId("rm-progress").textContent} ${byId("rm-name").textContent}`;
const notice = () => document.getElementById("app-toast")?.textContent;

beforeEach(async () => {
  toolAnswer = { ok: true, result: { ok: true } };
  vi.stubGlobal("fetch", ask);
  // Left first, because the test before may have ended with the mode open. The calls are cleared
  // before entering, so that the request for the list is the first one counted.
  leaveReviewMode();
  vi.clearAllMocks();
  await enterReviewMode();
});

test("each key decides on the asset shown, once, until nothing is left", async () => {
  expect([shows(), byId("rm-meta").textContent, byId("rm-tags").textContent]).toEqual([
    "0 / 2 <b>Lamp</b>",
    "web · 2.0 KB · 11/14/2026",
    "ab",
  ]);
  // Of these four only "A" decides: Ctrl rules out the first, the third comes while the decision
  // is still on its way, and the last is a repeat. So a single request goes out for Lamp.
  press("a", { ctrlKey: true });
  press("A");
  press("a");
  press("a", { repeat: true });
  await vi.waitFor(() => expect(shows()).toBe("1 / 2 Vase"));
  expect(notice()).toBe("Moved into the library");
  press("x");
  await vi.waitFor(() => expect(byId("rm-done").hidden).toBe(false));
  expect(byId("rm-actions").hidden).toBe(true);
  expect(sent()).toEqual([
    'POST /api/agent/tools/asset.inbox.archive {"assetId":"1"}',
    'POST /api/agent/tools/asset.inbox.ignore {"assetId":"2"}',
  ]);
  // One refetch for each decision that went through.
  expect(fetchModels).toHaveBeenCalledTimes(2);
  press("Escape");
  expect(byId("review-mode-overlay").hidden).toBe(true);
});

test("an asset that is gone leaves the queue, and the notice says so", async () => {
  // The tool has run and failed, which is "failed" and not "refused", so the asset leaves the
  // queue.
  toolAnswer = { ok: true, result: { ok: false, error: "Asset not found" } };
  press("x");
  await vi.waitFor(() => expect(shows()).toBe("1 / 2 Vase"));
  expect(notice()).toMatch(/Asset not found$/);
  expect(fetchModels).toHaveBeenCalled();
});

const refusals = [
  { what: "an error", answer: () => Response.json({ error: "No such tool" }, { status: 404 }), says: /No such tool/ },
  { what: "a refusal", answer: () => Response.json({ ok: false }), says: /Unknown error$/ },
  { what: "nothing", answer: () => new Response("<!doctype html>"), says: /Unknown error$/ },
];
for (const { what, answer, says } of refusals) {
  test(`an asset whose decision is answered with ${what} stays, and the notice says why`, async () => {
    // Holds for one request only. The second press gets toolAnswer again and succeeds, which also
    // shows that a refusal doesn't leave the mode stuck.
    ask.mockResolvedValueOnce(answer());
    press("a");
    await vi.waitFor(() => expect(notice()).toMatch(says));
    expect([shows(), fetchModels.mock.calls.length]).toEqual(["0 / 2 <b>Lamp</b>", 0]);
    press("a");
    await vi.waitFor(() => expect(shows()).toBe("1 / 2 Vase"));
  });
}

test("deleting asks first, and the question has the keys to itself", async () => {
  for (const [answer, result] of [
    [".btn-cancel", "0 / 2 <b>Lamp</b>"],
    [".btn-confirm", "1 / 2 Vase"],
  ] as const) {
    press("Delete");
    const button = await vi.waitFor(() => {
      // The dialog's element can stay in the page while hidden, so the button counts only when the
      // overlay is shown.
      const found = document.querySelector<HTMLElement>(`#dlg-overlay:not([hidden]) ${answer}`);
      expect(found).not.toBeNull();
      return found!;
    });
    // With the question open this key must not archive anything; the requests at the end prove it.
    press("a");
    button.click();
    await new Promise((done) => setTimeout(done));
    await vi.waitFor(() => expect([shows(), byId("dlg-overlay").hidden]).toEqual([result, true]));
  }
  // Cancelling sent nothing. The space at the end comes from the request's missing body.
  expect(sent()).toEqual(["DELETE /api/models/1 "]);
});

test("an inbox that can't be read opens nothing", async () => {
  leaveReviewMode();
  ask.mockResolvedValueOnce(Response.json({ error: "disk full" }, { status: 500 }));
  // The error goes on to the caller, and since the overlay is shown only after the answer, it is
  // still hidden.
  await expect(enterReviewMode()).rejects.toThrow("disk full");
  expect(byId("review-mode-overlay").hidden).toBe(true);
});

test("only the inbox offers it", () => {
  const isOffered = (type: LibraryScope["type"]) => {
    scope = { type, id: null };
    // The button follows this event, not the scope itself.
    libraryStore.emit("models:changed");
    return !byId("review-mode-btn").hidden;
  };
  expect([isOffered("all"), isOffered("inbox")]).toEqual([false, true]);
});
