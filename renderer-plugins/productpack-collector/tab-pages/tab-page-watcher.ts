import { NETWORK_CAPTURE_SCRIPT } from "./network-capture-script.ts";
import {
  buildQuickCaptureScript,
  QUICK_CAPTURE_DRAIN_SCRIPT,
  type QuickCaptureLabels,
  type QuickCaptureRequest,
} from "./quick-capture-script.ts";
import { isTabPage, type NavigationStart, runInTabPage, TAB_PAGE_SELECTOR, type TabPage } from "./tab-page.ts";

interface WatchOptions {
  /** Asked whenever a page gets its buttons, so that they speak the language of that moment. */
  labels: () => QuickCaptureLabels;
  onQuickCapture: (request: QuickCaptureRequest) => Promise<unknown>;
}

interface WatchedPage {
  tabPage: TabPage;
  /** The document that it shows, once that takes scripts. What was begun for another one is dropped. */
  shown?: { isDraining: boolean };
  listening: AbortController;
}

const DRAIN_INTERVAL_MS = 700;

/**
 * Runs the collector's scripts in every tab page of this document, again in each page that it comes to, and hands on
 * what the user asks for there. Answers how to end it.
 */
export function watchProductPackWebviews(root: Document, { labels, onQuickCapture }: WatchOptions): () => void {
  const watched = new Map<TabPage, WatchedPage>();
  const observer = new MutationObserver(scan);
  observer.observe(root.body ?? root.documentElement, { childList: true, subtree: true });
  const timer = setInterval(() => watched.forEach(drain), DRAIN_INTERVAL_MS);
  scan();
  return stop;

  function stop(): void {
    clearInterval(timer);
    observer.disconnect();
    watched.forEach(dispose);
  }

  function scan(): void {
    for (const page of watched.values()) if (!page.tabPage.isConnected) dispose(page);
    for (const element of root.querySelectorAll(TAB_PAGE_SELECTOR)) {
      if (isTabPage(element) && !watched.has(element)) watch(element);
    }
  }

  function watch(tabPage: TabPage): void {
    const page: WatchedPage = { tabPage, listening: new AbortController() };
    const on = (signal: string, react: (event: Event) => void) =>
      tabPage.addEventListener(signal, react, { signal: page.listening.signal });
    watched.set(tabPage, page);
    on("dom-ready", () => enter(page));
    on("did-finish-load", () => inject(page));
    on("did-start-navigation", (event) => {
      const { isMainFrame, isInPlace } = event as NavigationStart;
      if (isMainFrame && !isInPlace) leave(page);
    });
    on("did-start-loading", () => leave(page));
    on("destroyed", () => dispose(page));
    if (hasLoaded(tabPage)) enter(page);
  }

  function enter(page: WatchedPage): void {
    page.shown = { isDraining: false };
    inject(page);
  }

  function leave(page: WatchedPage): void {
    page.shown = undefined;
  }

  function dispose(page: WatchedPage): void {
    leave(page);
    page.listening.abort();
    watched.delete(page.tabPage);
  }

  /** What fails here is tried again when the page next says that it is ready. */
  function inject({ tabPage, shown }: WatchedPage): void {
    if (!shown || !tabPage.isConnected) return;
    for (const script of [NETWORK_CAPTURE_SCRIPT, buildQuickCaptureScript(labels())]) {
      runInTabPage(tabPage, script).catch(() => {});
    }
  }

  /** Each page by itself: one can keep its answer back for ever, and the others mustn't wait for it. */
  async function drain(page: WatchedPage): Promise<void> {
    const { tabPage, shown } = page;
    if (!shown || shown.isDraining) return;
    shown.isDraining = true;
    try {
      for (const request of requestsIn(await runInTabPage(tabPage, QUICK_CAPTURE_DRAIN_SCRIPT))) {
        if (page.shown !== shown || !tabPage.isConnected) break;
        await onQuickCapture(request).catch(() => {}); // whoever collects the product has told the user
      }
    } catch {} // the next pass tries again
    shown.isDraining = false;
  }
}

/** The tab page may have become ready before anybody listened. */
function hasLoaded(tabPage: TabPage): boolean {
  try {
    return tabPage.isLoading?.() === false && (tabPage.getWebContentsId?.() ?? 0) > 0;
  } catch {
    return false; // it has no page yet
  }
}

/** The queue lies in the shop's page, whose scripts can write to it, too. */
function requestsIn(queue: unknown): QuickCaptureRequest[] {
  return Array.isArray(queue) ? queue.filter((request) => typeof request?.url === "string") : [];
}
