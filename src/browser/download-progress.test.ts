import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DownloadProgress } from "../../common/desktop-records.ts";
import { standBy } from "../shell/app-context.ts";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";
import type { BrowserTab } from "./tab-list.ts";

const retryDownloadImport = vi.fn();
/**
 * Made once for the file, and nothing here resets the calls. The first test's count of one
 * `fetchModels` call relies on no earlier test having finished a download.
 */
const app = {
  ...standBy,
  fetchModels: vi.fn(async () => {}),
  openDetailById: vi.fn(async () => true),
  canOpenInSlicer: () => true,
  switchView: vi.fn(),
};
let desktop: ReturnType<typeof installDesktopBridge>;

beforeEach(async () => {
  // Before the modules are used, so that their removal timers and `Date.now()` run on the fake
  // clock.
  vi.useFakeTimers();
  // Must stand before the init calls, which bind their clicks to the buttons they find at that
  // moment.
  document.body.innerHTML = `<button id="qb-library-btn"></button><div id="detail-header"><div id="dh-actions"></div></div>
    <div id="dl-progress-bubble" hidden><span id="dl-progress-name"></span><span id="dl-progress-fill"></span>
    <span id="dl-progress-pct"></span><button id="dl-progress-retry"></button><button id="dl-progress-close"></button></div>
    <div id="browser-download-receipts"></div>`;
  desktop = installDesktopBridge({ retryDownloadImport });
  // Answers with the last part of the path as the id: a path ending in "/2" gives the asset "2".
  vi.stubGlobal("fetch", async (path: string) => Response.json({ id: path.split("/").at(-1), cover: "a.png" }));
  // The imports below are dynamic for this reason: a static one would hand the tests the same
  // records, timers and active key again and again.
  vi.resetModules();
  const progress = await import("./download-progress.ts");
  const receipts = await import("./download-receipts.ts");
  const tabList = await import("./tab-list.ts");
  progress.initDownloadProgress(app);
  receipts.initDownloadReceipts(app);
  // The cast allows a record with just the fields set here.
  tabList.tabs.push({
    id: "tab1",
    url: "https://models.example/",
    home: document.createElement("div"),
  } as unknown as BrowserTab);
  tabList.setActiveTab("tab1");
});
afterEach(() => {
  desktop.remove();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const find = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!;
/**
 * Null for a hidden bubble, otherwise name and text in one string, so that one comparison covers
 * both.
 */
const bubble = () => {
  if (find("#dl-progress-bubble").hidden) return null;
  return `${find("#dl-progress-name").textContent}: ${find("#dl-progress-pct").textContent}`;
};
const toast = () => find("#app-toast").textContent;
const canRetry = () => !find("#dl-progress-retry").hidden;

function tellProgress(id: string, pct: number, status: DownloadProgress["status"] = "downloading"): void {
  const done = !["downloading", "importing"].includes(status);
  desktop.send("onDlProgress", { downloadId: id, filename: `${id}.stl`, pct, done, status });
}

function failImport(id: string): void {
  // Two messages, as in a real failure: the first gives no word on trying again, and the second
  // adds it to the same record.
  tellProgress(id, 100, "failed");
  const failure = { retryable: true, reason: "browser_import_failed" } as const;
  desktop.send("onFileDownloadFailed", { downloadId: id, filename: `${id}.stl`, ...failure });
}

const finish = (id: string, assetId: string, reused = false) =>
  desktop.send("onFileDownloaded", {
    downloadId: id,
    filename: `${id}.stl`,
    id: assetId,
    reused,
    inboxStatus: "active",
  });

test("a download is shown from its first byte until a moment after it has arrived", () => {
  // A negative share means that it isn't known, which gives a text instead of a number; 130 below
  // is cut to 100.
  tellProgress("a", -1);
  expect(bubble()).toBe("a.stl: Downloading…");
  tellProgress("a", 130);
  expect(bubble()).toBe("a.stl: 100%");
  tellProgress("a", 100, "importing");
  expect(bubble()).toBe("a.stl: Saving to library…");
  finish("a", "1");
  expect([bubble(), toast(), app.fetchModels.mock.calls.length]).toEqual(["a.stl: Done", "Downloaded: a.stl", 1]);
  // Exactly the time an imported record stays.
  vi.advanceTimersByTime(2000);
  expect(bubble()).toBeNull();
});

test("an import that can be tried again stays in view, and is tried again", async () => {
  failImport("a");
  // "b" reports later, yet "a" keeps the bubble because it can be tried again.
  tellProgress("b", 50);
  expect(bubble()).toBe("a.stl: Download finished, but it was not added to the library.");
  // Looks at the bubble in the middle of the retry, then reports the failure before answering. The
  // answer's code isn't one the page reports by itself, so the failure isn't told twice.
  retryDownloadImport.mockImplementationOnce(async () => {
    expect(bubble()).toBe("a.stl: Saving to library…");
    failImport("a");
    return { success: false, code: "browser_import_failed", retryable: true };
  });
  find("#dl-progress-retry").click();
  await vi.waitFor(() => expect(canRetry()).toBe(true));
  // Here no message comes from the desktop, so the page has to mark the failure itself, this time
  // without a retry.
  retryDownloadImport.mockResolvedValueOnce({ success: false, code: "BROWSER_IMPORT_RETRY_EXPIRED" });
  find("#dl-progress-retry").click();
  // The retry button is hidden from the start of the attempt, so its absence wouldn't show that
  // the attempt is over; being enabled again does.
  await vi.waitFor(() => expect(find<HTMLButtonElement>("#dl-progress-retry").disabled).toBe(false));
  expect(canRetry()).toBe(false);
  // Enough for the failed "a" to be dropped. "b" is still downloading, has no timer and takes its
  // place.
  vi.advanceTimersByTime(8000);
  expect(bubble()).toBe("b.stl: 50%");
  find("#dl-progress-close").click();
  expect(bubble()).toBeNull();
});

test("a desktop without tabs has no downloads to show, and the page goes on", async () => {
  vi.resetModules();
  // Without `retryDownloadImport` the init returns before it subscribes to anything.
  window.desktopBridge = { isDesktop: true } as typeof window.desktopBridge;
  const { initDownloadProgress } = await import("./download-progress.ts");
  expect(() => initDownloadProgress(app)).not.toThrow();
});

test("an asset has one receipt, which leads to it and back to the web page", async () => {
  // The first two downloads bring the same asset "1", so three messages leave two receipts, the
  // newest on top.
  finish("a", "1");
  finish("again", "1", true);
  finish("b", "2");
  // The covers come from the stubbed fetch, so the images appear after a wait.
  await vi.waitFor(() => expect(document.querySelectorAll(".qb-receipt img")).toHaveLength(2));
  const labels = [...document.querySelectorAll(".qb-receipt .cut")].map(({ textContent }) => textContent);
  expect(labels).toEqual(["b.stl added", "again.stl already exists"]);
  find(".qb-receipt .btn").click();
  await vi.waitFor(() => expect(find("#dh-actions").textContent).toBe("Back to the web page"));
  expect(app.openDetailById).toHaveBeenCalledWith("2");
  expect(app.switchView).toHaveBeenLastCalledWith("library");
  find("#dh-actions button").click();
  expect(app.switchView).toHaveBeenLastCalledWith("__browser__");
  expect(find("#dh-actions").textContent).toBe("");
  // Closing the upper receipt moves the focus to the one that is left.
  find(".qb-receipt .icon-btn").click();
  expect(document.activeElement?.closest<HTMLElement>(".qb-receipt")?.dataset.assetId).toBe("1");
});
