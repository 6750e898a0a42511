import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { oneAtATime } from "../../../../common/one-at-a-time.ts";
import type { TabBrowser } from "../../platform.ts";
import { type BrowserProcess, onPageGone, startBrowser } from "../browser-process.ts";
import type { BrowserWindow } from "../browser-window.ts";
import { type DevToolsSession, tell } from "../devtools.ts";
import { findBrowser } from "../find-browser.ts";
import { type SessionRules, setPermissions } from "../web-session.ts";
import { createBrowserTab, type Lost, type TabWindow } from "./browser-tab.ts";
import { followDownloads } from "./tab-downloads.ts";
import { openWindowDrawer, type WindowDrawer } from "./window-drawer.ts";
import type { XScreen } from "./x-screen.ts";

interface TabBrowserOptions {
  screen: XScreen;
  /** For its profile and for what it downloads. */
  browserData: string;
  rules: SessionRules;
  /** The process behind a tab's page has ended by itself. */
  onPageGone(reason: string): void;
}

const ANY_SIZE = { width: 400, height: 300 };

/** A browser of its own shows the tabs: foreign pages share nothing with the program's page. It starts with the first one. */
export function createTabBrowser({
  screen,
  browserData,
  rules,
  onPageGone: pageGone,
}: TabBrowserOptions): TabBrowser & { stop(): Promise<void> } {
  const downloads = followDownloads(join(browserData, "incoming"));
  const inTurn = oneAtATime();
  let running: Promise<WindowSource> | null = null;
  let isEnding = false;
  return {
    openTab: (owner, options) => {
      start().catch(() => {}); // ready by the time that somebody has typed an address; else `openWindow` tells why not
      const openWindow = () => inTurn(async () => (await start()).openWindow());
      return createBrowserTab({ screen, owner: owner as BrowserWindow, openWindow, downloads }, options);
    },
    onDownload: downloads.onDownload,
    stop: async () => {
      isEnding = true;
      const source = await running?.catch(() => null);
      await source?.stop();
    },
  };

  async function start(): Promise<WindowSource> {
    if (isEnding) throw new Error("The program ends.");
    running ??= startWindowSource().catch((error) => {
      running = null;
      throw error;
    });
    return running;
  }

  async function startWindowSource(): Promise<WindowSource> {
    const browser = await startBrowser(findBrowser(), join(browserData, "tabs"), [
      "--ozone-platform=x11",
      "--disable-auto-reload", // what couldn't be loaded stays so until the user wants it again
    ]);
    browser.ended.then(() => {
      running = null;
      if (!isEnding) downloads.breakOff();
    });
    onPageGone(browser.devTools, pageGone);
    await setPermissions(browser.devTools.browser, rules);
    await downloads.follow(browser.devTools.browser);
    return openWindowSource(browser, screen);
  }
}

interface WindowSource {
  openWindow(): Promise<TabWindow>;
  /** Nobody is told that the windows go. */
  stop(): Promise<void>;
}

interface OpenedPage {
  sessionId: string;
  targetInfo: { targetId: string; openerId?: string };
}

/**
 * The browser's first window stays in the drawer and opens the others, ten times faster than further launches would. Its
 * class is theirs, too. Windows that pages want are closed on sight.
 */
async function openWindowSource(browser: BrowserProcess, screen: XScreen): Promise<WindowSource> {
  const { devTools } = browser;
  const windowClass = randomUUID();
  const drawer = openWindowDrawer(screen, windowClass);
  const closings = new Map<string, (lost: Lost) => void>();
  let expectPage: ((page: OpenedPage) => void) | null = null;
  let sourceId: string | undefined;

  devTools.browser.on("Target.attachedToTarget", (page) => {
    const { sessionId, targetInfo } = page;
    const isOurs = targetInfo.openerId === sourceId;
    tell(devTools.session(sessionId), "Runtime.runIfWaitingForDebugger"); // closed while it waits, it would hang its opener
    if (isOurs) expectPage?.(page);
    else tell(devTools.browser, "Target.closeTarget", { targetId: targetInfo.targetId });
  });
  devTools.browser.on("Target.detachedFromTarget", ({ sessionId }) => {
    closings.get(sessionId)?.("window");
    closings.delete(sessionId);
  });
  browser.ended.then(() => {
    for (const lose of closings.values()) lose("browser");
  });

  const firstPage = nextPage();
  await devTools.browser.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "page" }],
  });
  browser.openAppWindow(`data:text/html,<title>${windowClass}</title>`, ANY_SIZE);
  const source = await firstPage;
  sourceId = source.targetInfo.targetId;
  const sourceSession = devTools.session(source.sessionId);
  return {
    openWindow: () => openWindow(sourceSession, drawer),
    stop: () => {
      closings.clear();
      return browser.stop();
    },
  };

  function nextPage(): Promise<OpenedPage> {
    return new Promise((resolve) => {
      expectPage = resolve;
    });
  }

  async function openWindow(source: DevToolsSession, drawer: WindowDrawer): Promise<TabWindow> {
    const opened = nextPage();
    await source.send("Runtime.evaluate", {
      expression: `void open("about:blank", "_blank", "popup,noopener,width=1,height=1")`,
      userGesture: true,
    });
    const { sessionId, targetInfo } = await opened;
    const { targetId } = targetInfo;
    const session = devTools.session(sessionId);
    const closed = new Promise<Lost>((resolve) => closings.set(sessionId, resolve));
    const title = randomUUID(); // by which the window can be told from the others
    await session.send("Runtime.evaluate", { expression: `document.title = "${title}"` });
    const close = () => tell(devTools.browser, "Target.closeTarget", { targetId });
    const window = await Promise.race([drawer.take(title), closed]);
    if (typeof window === "string") throw new Error("The tab was closed before it could be shown.");
    return { session, targetId, window, closed, close };
  }
}
