/*
 * Runs the capture of the current page against a stubbed fetch, then checks the toast, the reload
 * of the models and the state of the button. Each test gets a fresh button and a single active
 * tab, and the table of outcomes yields one test for each server answer.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { standBy } from "../shell/app-context.ts";
import { grabCurrentPage, initPageCapture } from "./page-capture.ts";
import { setActiveTab, tabs } from "./tab-list.ts";

const page = { id: "tab1", url: "https://models.example/thing", title: "A thing" };
const fetchModels = vi.fn(async () => {});
const ask = vi.fn<typeof fetch>();

beforeEach(() => {
  document.body.innerHTML = `<button id="qb-capture-btn"><span id="qb-capture-label"></span></button>`;
  vi.stubGlobal("fetch", ask);
  fetchModels.mockClear();
  initPageCapture({ ...standBy, fetchModels });
  // The shared array is emptied and refilled in place, because the other modules hold the same
  // one. The copy keeps changes to the tab out of later tests.
  tabs.splice(0, tabs.length, { ...page } as (typeof tabs)[number]);
  setActiveTab("tab1");
});
afterEach(() => vi.unstubAllGlobals());

const toast = () => document.getElementById("app-toast")?.textContent;

const outcomes: { answer: object; status?: number; notice: RegExp }[] = [
  { answer: { success: true, files: 0, reused: true }, notice: /already saved/ },
  { answer: { success: true, files: 0, inboxStatus: "inbox" }, notice: /model not downloaded/ },
  { answer: { success: true, files: 0, inboxStatus: "active" }, notice: /^Done$/ },
  { answer: { success: false, error: "No room" }, notice: /^Capture failed: No room$/ },
  { answer: { error: "No room" }, status: 507, notice: /^Capture failed: .*No room/ },
];
for (const { answer, status, notice } of outcomes) {
  test(`the answer ${JSON.stringify(answer)} is told as ${notice}`, async () => {
    ask.mockResolvedValue(Response.json(answer, { status }));
    await grabCurrentPage();
    expect(toast()).toMatch(notice);
    // The expected count is read from the pattern itself: a notice with "failed" in it must come
    // without a reload.
    expect(fetchModels).toHaveBeenCalledTimes(notice.source.includes("failed") ? 0 : 1);
    expect(document.querySelector("button")!.disabled).toBe(false);
  });
}

test("the page's link is sent once, however often the button is hit", async () => {
  // Each call gets a new Response, as a body can be read only once. The reset also drops the calls
  // counted in earlier tests.
  ask.mockReset().mockImplementation(async () => Response.json({ success: true, files: 0 }));
  await Promise.all([grabCurrentPage(), grabCurrentPage()]);
  expect(ask).toHaveBeenCalledOnce();
  expect(JSON.parse(String(ask.mock.lastCall?.[1]?.body))).toEqual({
    filename: "",
    sourceUrl: page.url,
    pageTitle: page.title,
  });
});
