import { setTimeout as wait } from "node:timers/promises";
import { type DevToolsSession, tell } from "./devtools.ts";

const LONGEST_ANSWER_MS = 5000;
const ASK_PAGE = "!dispatchEvent(new Event('beforeunload', { cancelable: true }))";
const WORK_IN_HAND = "desktop: work in hand";

/**
 * Runs in a world of its own, so no script of the page can take the listener away. The page can't be asked any more once
 * the browser's question stands, so its answer is told just before.
 */
const ASK_BEFORE_UNLOAD = `if (self === top) addEventListener("beforeunload", (event) => {
  if (!event.isTrusted) return; // only the page's own listeners are asked
  console.debug(${JSON.stringify(WORK_IN_HAND)}, ${ASK_PAGE});
  event.preventDefault();
});`;

/**
 * Lets `mayClose` decide when the user closes the window. The browser asks a page before it goes, whether the window is
 * closed or another page comes; only the latter is announced first. The page itself may always call for another one, but
 * the user, who may have hit F5 by accident, only while that breaks nothing off.
 */
export async function askBeforeClosing(session: DevToolsSession, frameId: string, mayClose: () => Promise<boolean>) {
  let isWorking = false;
  /** Decides in the place of `mayClose` when another page was announced. */
  let mayLeave: (() => boolean) | null = null;
  session.on("Page.frameRequestedNavigation", (request) => {
    if (request.frameId === frameId && request.disposition === "currentTab") mayLeave = () => true;
  });
  session.on("Page.frameStartedNavigating", (navigation) => {
    if (navigation.frameId === frameId && !/sameDocument/i.test(navigation.navigationType))
      mayLeave ??= () => !isWorking;
  });
  session.on("Page.frameStoppedLoading", (frame) => {
    if (frame.frameId === frameId) mayLeave = null;
  });
  session.on("Runtime.consoleAPICalled", ({ args: [name, value] }) => {
    if (name?.value === WORK_IN_HAND) isWorking = value?.value;
  });
  session.on("Page.javascriptDialogOpening", async ({ type }) => {
    if (type !== "beforeunload") return;
    const decide = mayLeave ?? mayClose;
    mayLeave = null;
    tell(session, "Page.handleJavaScriptDialog", { accept: await decide() });
  });
  session.on("Page.loadEventFired", () => {
    // A page that nobody has touched isn't asked.
    tell(session, "Runtime.evaluate", { expression: "0", userGesture: true });
  });
  await session.send("Page.addScriptToEvaluateOnNewDocument", { source: ASK_BEFORE_UNLOAD, worldName: "desktop" });
}

/** Whether the page itself would have the browser ask before it is left. One that hangs may hold unsaved words, too. */
export async function hasWorkInHand(session: DevToolsSession): Promise<boolean> {
  const answer = session.send("Runtime.evaluate", { expression: ASK_PAGE }).then(({ result }) => result.value === true);
  return Promise.race([answer, wait(LONGEST_ANSWER_MS, true, { ref: false })]);
}
