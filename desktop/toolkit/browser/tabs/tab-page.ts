import type { TabNavigation, TabResponse } from "../../platform.ts";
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

/** Tells of the answers to what the shown document has asked for, but not its frames. */
export function followResponses(
  session: DevToolsSession,
  mainFrame: string,
  notify: (response: TabResponse) => void,
): void {
  const methods = new Map<string, string>();
  let shownDocument = "";
  const forget = ({ requestId }: { requestId: string }) => void methods.delete(requestId);
  session.on("Page.frameNavigated", ({ frame }) => {
    if (!frame.parentId) shownDocument = frame.loaderId;
  });
  session.on("Network.requestWillBeSent", ({ requestId, frameId, request }) => {
    if (frameId === mainFrame) methods.set(requestId, request.method);
  });
  session.on("Network.responseReceived", ({ requestId, loaderId, response }) => {
    const method = methods.get(requestId);
    if (!method || loaderId !== shownDocument) return;
    const { url, status } = response;
    notify({ method, url, status, headers: headerMap(response.headers) });
  });
  session.on("Network.loadingFinished", forget);
  session.on("Network.loadingFailed", forget);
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
