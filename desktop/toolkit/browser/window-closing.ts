import { type DevToolsSession, tell } from "./devtools.ts";

/**
 * Runs in a world of its own, so no script of the page can take the listener away. It is silent when only the page's own
 * listeners are asked.
 */
const ASK_BEFORE_UNLOAD =
  "if (self === top) addEventListener('beforeunload', (event) => event.isTrusted && event.preventDefault());";
const ASK_PAGE = "!dispatchEvent(new Event('beforeunload', { cancelable: true }))";

/**
 * Lets `mayClose` decide when the user closes the window. The browser asks a page before it goes, whether the window is
 * closed or another page comes; only the latter is announced first, and is always allowed.
 */
export async function askBeforeClosing(session: DevToolsSession, frameId: string, mayClose: () => boolean) {
  let isLeaving = false;
  session.on("Page.frameStartedNavigating", (navigation) => {
    if (navigation.frameId === frameId && !/sameDocument/i.test(navigation.navigationType)) isLeaving = true;
  });
  session.on("Page.frameStoppedLoading", (frame) => {
    if (frame.frameId === frameId) isLeaving = false;
  });
  session.on("Page.javascriptDialogOpening", ({ type }) => {
    if (type === "beforeunload") tell(session, "Page.handleJavaScriptDialog", { accept: isLeaving || mayClose() });
  });
  session.on("Page.loadEventFired", () => {
    // A page that nobody has touched isn't asked.
    tell(session, "Runtime.evaluate", { expression: "0", userGesture: true });
  });
  await session.send("Page.addScriptToEvaluateOnNewDocument", { source: ASK_BEFORE_UNLOAD, worldName: "desktop" });
}

/** Whether the page itself would have the browser ask before it is left. */
export async function hasWorkInHand(session: DevToolsSession): Promise<boolean> {
  const { result } = await session.send("Runtime.evaluate", { expression: ASK_PAGE });
  return result.value === true;
}
