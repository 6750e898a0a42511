import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NETWORK_CAPTURE_SCRIPT } from "./network-capture-script.ts";
import { QUICK_CAPTURE_DRAIN_SCRIPT } from "./quick-capture-script.ts";
import { watchProductPackWebviews } from "./tab-page-watcher.ts";

const PASS_MS = 700;

let queue: unknown[] = [];
let stop: () => void;
const labels = vi.fn(() => ({ capture: "Collect", queued: "Added", ariaLabel: "" }));
const onQuickCapture = vi.fn(async (_request: { url: string }): Promise<unknown> => undefined);

beforeEach(() => {
  vi.useFakeTimers();
  stop = watchProductPackWebviews(document, { labels, onQuickCapture });
});
afterEach(() => {
  stop();
  queue = [];
  document.body.replaceChildren();
  vi.clearAllMocks();
  vi.useRealTimers();
});

async function openTab(members: object = {}) {
  const run = vi.fn(async (script: string) => (script === QUICK_CAPTURE_DRAIN_SCRIPT ? queue.splice(0) : undefined));
  const tab = Object.assign(document.createElement("div"), {
    className: "qb-webview",
    executeJavaScript: run,
    ...members,
  });
  document.body.append(tab);
  await vi.advanceTimersByTimeAsync(0);
  const signal = (type: string, details: object = {}) => tab.dispatchEvent(Object.assign(new Event(type), details));
  const captures = () => run.mock.calls.filter(([script]) => script === NETWORK_CAPTURE_SCRIPT).length;
  return { tab, signal, captures };
}

test("each page that a tab comes to gets the scripts as soon as it is ready, and not before", async () => {
  const { signal, captures } = await openTab();
  signal("did-finish-load");
  expect(captures()).toBe(0);
  signal("dom-ready");
  signal("did-start-navigation", { isMainFrame: true, isInPlace: true });
  signal("did-finish-load");
  expect(captures()).toBe(2);
  signal("did-start-navigation", { isMainFrame: true, isInPlace: false });
  signal("did-finish-load");
  expect(captures()).toBe(2);
  signal("dom-ready");
  expect(captures()).toBe(3);
  expect(labels).toHaveBeenCalledTimes(3);
});

test("a page that was ready before anybody listened gets them at once, one without a page doesn't", async () => {
  const ready = await openTab({ isLoading: () => false, getWebContentsId: () => 1 });
  const empty = await openTab({
    isLoading: () => {
      throw new Error("not attached");
    },
  });
  expect([ready.captures(), empty.captures()]).toEqual([1, 0]);
});

test("what the user asks for is handed on one by one, until the page is left", async () => {
  const silent = await openTab({ executeJavaScript: () => new Promise(() => {}) });
  silent.signal("dom-ready"); // such a page keeps nobody else waiting
  await vi.advanceTimersByTimeAsync(PASS_MS);
  const { signal } = await openTab();
  signal("dom-ready");
  queue = [{ url: "1" }, "odd", { url: "2" }, { url: "3" }];
  onQuickCapture.mockRejectedValueOnce(new Error("out of reach"));
  onQuickCapture.mockImplementationOnce(async () => {
    await vi.advanceTimersByTimeAsync(2 * PASS_MS); // further passes wait for this one
    signal("did-start-loading");
  });
  await vi.advanceTimersByTimeAsync(PASS_MS);
  expect(onQuickCapture.mock.calls).toEqual([[{ url: "1" }], [{ url: "2" }]]);
});

test.each<[string, (tab: HTMLElement) => void]>([
  ["removed", (tab) => tab.remove()],
  ["destroyed", (tab) => tab.dispatchEvent(new Event("destroyed"))],
  ["no longer watched", () => stop()],
])("a tab that is %s is left alone", async (_, end) => {
  const { tab, signal, captures } = await openTab();
  signal("dom-ready");
  queue = [{ url: "1" }];
  end(tab);
  signal("dom-ready");
  await vi.advanceTimersByTimeAsync(PASS_MS);
  expect([captures(), onQuickCapture.mock.calls]).toEqual([1, []]);
});
