import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import type { MainWindow, WindowOptions } from "../platform.ts";
import { createBrowserPage } from "./browser-page.ts";
import type { BrowserProcess } from "./browser-process.ts";
import { type DevToolsSession, tell } from "./devtools.ts";
import type { PageChannels } from "./page-channels.ts";
import { followSending } from "./page-sending.ts";
import { interceptRequests } from "./request-interception.ts";
import type { XScreen } from "./tabs/x-screen.ts";
import { type SessionRules, setPermissions } from "./web-session.ts";
import { createWindowBounds } from "./window-bounds.ts";
import { askBeforeClosing, hasWorkInHand } from "./window-closing.ts";
import { followLayout } from "./window-layout.ts";

export interface BrowserWindow extends MainWindow {
  readonly session: DevToolsSession;
  /** On the X server; missing without one. */
  readonly screenWindow?: Promise<number>;
}

const LONGEST_OPENING_MS = 15_000;
const NO_LAYOUT = { width: 0, height: 0, zoom: 1, isShown: false };

/** "Back" and "View page source" belong to no program. Only texts keep the browser's menu, to copy and paste them. */
const HIDE_BROWSER_MENU = `addEventListener("contextmenu", (event) => {
  const isText = event.target.closest?.("input, textarea, [contenteditable]") || !getSelection().isCollapsed;
  if (!isText) event.preventDefault();
});`;

/** Opens the browser's one window: without an address bar, and with every rule in force before its first page loads. */
export async function openBrowserWindow(
  browser: BrowserProcess,
  options: WindowOptions,
  { rules, channels, screen }: { rules: SessionRules; channels: PageChannels; screen: XScreen | null },
): Promise<BrowserWindow> {
  const { origin, pageScript: windowScript } = options;
  const windowClass = randomUUID();
  await setPermissions(browser.devTools.browser, rules);
  const { sessionId, targetId } = await openAppWindow(browser, options, windowClass);
  const session = browser.devTools.session(sessionId);
  const events = new EventEmitter();
  let mayClose = () => true;
  let destroyed = false;
  browser.devTools.browser.on("Target.detachedFromTarget", (detached) => {
    if (detached.sessionId === sessionId) end();
  });
  browser.ended.then(end);

  const page = await createBrowserPage({ session, frameId: targetId, origin, windowScript, channels });
  await interceptRequests({ session, page, origin, rules, channels });
  await askBeforeClosing(session, targetId, decideClosing);
  await session.send("Page.addScriptToEvaluateOnNewDocument", { source: HIDE_BROWSER_MENU, worldName: "desktop" });
  const layout = screen && followLayout({ session, screen, windowClass, onChange: () => events.emit("layout") });
  session.on("Page.frameNavigated", ({ frame }) => {
    if (!frame.parentId) events.emit("document");
  });
  const bounds = await createWindowBounds(browser.devTools.browser, session, targetId, options);
  await session.send("Runtime.runIfWaitingForDebugger");

  return {
    session,
    page,
    get destroyed() {
      return destroyed;
    },
    load,
    hide: () => (layout ? void layout.hide().catch(() => {}) : bounds.minimize()),
    bringForward: () => void bringForward().catch(() => {}), // it has just been closed
    onClose: (decide) => {
      mayClose = decide;
    },
    hasWorkInHand: () => hasWorkInHand(session),
    finishSending: followSending(session),
    get layout() {
      return layout?.current() ?? NO_LAYOUT;
    },
    screenWindow: layout?.screenWindow,
    on: (event, callback) => {
      events.on(event, callback);
      return () => events.off(event, callback);
    },
  };

  /** The browser darkens a page while it asks whether to close it. A minimised one would stay dark for good. */
  async function decideClosing(): Promise<boolean> {
    await putOnScreen().catch(() => {});
    return mayClose();
  }

  async function bringForward(): Promise<void> {
    await putOnScreen();
    await session.send("Page.bringToFront");
  }

  async function putOnScreen(): Promise<void> {
    await layout?.show();
    await bounds.unminimize(layout !== null);
  }

  function end(): void {
    if (destroyed) return;
    destroyed = true;
    events.emit("closed");
  }

  async function load(url: string): Promise<void> {
    const loaded = new Promise((resolve) => session.once("Page.loadEventFired", resolve));
    const { errorText } = await session.send("Page.navigate", { url });
    if (errorText) throw new Error(`${url} can't be shown: ${errorText}`);
    await Promise.race([loaded, browser.ended]);
    tell(session, "Page.resetNavigationHistory"); // the empty page from the start is nothing to go back to
  }
}

/**
 * The window opens with an empty page, since its first one would be asked for before any rule holds. Every further
 * window, whoever wants it, is closed at once.
 */
async function openAppWindow(
  { devTools, openAppWindow: open }: BrowserProcess,
  options: WindowOptions,
  windowClass: string,
) {
  const { browser, session } = devTools;
  const opened = new Promise<{ sessionId: string; targetId: string }>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error("The browser opens no window.")), LONGEST_OPENING_MS);
    let isOpen = false;
    browser.on("Target.attachedToTarget", ({ sessionId, targetInfo: { type, url, targetId } }) => {
      const isWindow = type === "page" && !url.startsWith("devtools:");
      if (isWindow && !isOpen) {
        isOpen = true;
        clearTimeout(timer);
        return resolve({ sessionId, targetId });
      }
      tell(session(sessionId), "Runtime.runIfWaitingForDebugger"); // closed while it waits, it would hang its opener
      if (isWindow) tell(browser, "Target.closeTarget", { targetId });
    });
  });
  await browser.send("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  // The address of its first page becomes a part of the window's class.
  open(`data:text/html,<title>${encodeURIComponent(options.title)}</title><!--${windowClass}-->`, options);
  return opened;
}
