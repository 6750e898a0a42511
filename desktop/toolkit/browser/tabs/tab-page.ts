import type { TabNavigation, TabRequest, TabResponse } from "../../platform.ts";
import type { DevToolsSession } from "../devtools.ts";

/** Tells what becomes of a tab's page. */
export function followNavigation(
  session: DevToolsSession,
  mainFrame: string,
  notify: (navigation: TabNavigation) => void,
): void {
  let shownUrl = "";
  let isUnderWay = false;
  session.on("Page.frameStartedNavigating", ({ frameId, navigationType, url }) => {
    if (frameId !== mainFrame || /sameDocument/i.test(navigationType)) return;
    isUnderWay = true;
    notify({ type: "started", url });
  });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId) return;
    isUnderWay = false;
    shownUrl = frame.unreachableUrl ? "" : frame.url + (frame.urlFragment ?? "");
    notify(frame.unreachableUrl ? { type: "failed", url: frame.unreachableUrl } : { type: "committed", url: shownUrl });
  });
  session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    if (frameId !== mainFrame) return;
    shownUrl = url;
    notify({ type: "moved-within", url });
  });
  session.on("Page.frameStoppedLoading", ({ frameId }) => {
    if (frameId !== mainFrame || !isUnderWay) return;
    isUnderWay = false; // no new document has come
    notify({ type: "kept", url: shownUrl });
  });
}

interface RequestNews {
  /** A tab counts on when its window is another one. */
  nextId(): number;
  /** Of the answers to what the shown document has asked for, but not its frames. */
  onResponse(response: TabResponse): void;
  /** Of all requests, when they are over. */
  onEnd(request: TabRequest): void;
}

interface RunningRequest extends Omit<TabRequest, "error"> {
  frameId: string | undefined;
  /** Asks for a document that hasn't come yet. */
  isNavigation: boolean;
}

/** Tells what becomes of the requests of a tab's page. */
export function followRequests(
  session: DevToolsSession,
  mainFrame: string,
  { nextId, onResponse, onEnd }: RequestNews,
): void {
  const running = new Map<string, RunningRequest>();
  let shownDocument = "";
  session.on("Page.frameNavigated", ({ frame }) => {
    if (!frame.parentId) shownDocument = frame.loaderId;
    const request = running.get(frame.loaderId);
    if (request) request.isNavigation = false;
  });
  session.on("Network.requestWillBeSent", ({ requestId, loaderId, frameId, request: { method, url } }) => {
    if (!/^https?:/.test(url)) return;
    const id = running.get(requestId)?.id ?? nextId(); // known when it was redirected
    running.set(requestId, { id, method, url, status: null, frameId, isNavigation: requestId === loaderId });
  });
  session.on("Network.responseReceived", ({ requestId, loaderId, response }) => {
    const request = running.get(requestId);
    if (!request) return;
    const { url, status } = response;
    request.status = status;
    if (request.frameId !== mainFrame || loaderId !== shownDocument) return;
    onResponse({ method: request.method, url, status, headers: headerMap(response.headers) });
  });
  session.on("Network.loadingFinished", ({ requestId }) => end(requestId, null));
  session.on("Network.loadingFailed", ({ requestId, errorText }) => end(requestId, errorText));

  function end(requestId: string, failure: string | null): void {
    const request = running.get(requestId);
    if (!request) return;
    running.delete(requestId);
    const { id, method, url, status, isNavigation } = request;
    // An answer that brings no document, but a download, is called aborted.
    const hasWorked = isNavigation && status !== null && failure === "net::ERR_ABORTED";
    onEnd({ id, method, url, status, error: hasWorked ? null : failure });
  }
}

export async function readHistory(session: DevToolsSession) {
  const { entries, currentIndex } = await session.send("Page.getNavigationHistory");
  const previous = entries[currentIndex - 1];
  return {
    title: entries[currentIndex]?.title ?? "",
    canGoBack: Boolean(previous && previous.url !== "about:blank"), // the window began with that one
    canGoForward: currentIndex + 1 < entries.length,
  };
}

export async function goInHistory(session: DevToolsSession, steps: number): Promise<void> {
  const { entries, currentIndex } = await session.send("Page.getNavigationHistory");
  const entry = entries[currentIndex + steps];
  if (entry) await session.send("Page.navigateToHistoryEntry", { entryId: entry.id });
}

/** The browser puts the values of a header that came several times on lines of their own. */
function headerMap(headers: Record<string, string>): Record<string, string[]> {
  return Object.fromEntries(Object.entries(headers).map(([name, value]) => [name, value.split("\n")]));
}
