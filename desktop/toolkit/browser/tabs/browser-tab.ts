import { EventEmitter } from "node:events";
import { isDeepStrictEqual } from "node:util";
import type { Rect, TabOptions, TabView } from "../../platform.ts";
import type { BrowserWindow } from "../browser-window.ts";
import { type DevToolsSession, tell } from "../devtools.ts";
import { type LaidWindow, layOver } from "./laid-window.ts";
import type { TabDownloads } from "./tab-downloads.ts";
import { followNavigation, followRequests, goInHistory, readHistory } from "./tab-page.ts";
import { takeKeys } from "./window-keys.ts";
import type { XScreen } from "./x-screen.ts";

/** A window of the tabs' browser that nobody sees yet. */
export interface TabWindow {
  readonly session: DevToolsSession;
  /** Also the id of its page's main frame. */
  readonly targetId: string;
  /** On the screen. */
  readonly window: number;
  /** Resolves when it has gone, with what has gone. */
  readonly closed: Promise<Lost>;
  close(): void;
}

export type Lost = "window" | "browser";

interface BrowserTabOptions {
  screen: XScreen;
  owner: BrowserWindow;
  openWindow(): Promise<TabWindow>;
  downloads: TabDownloads;
}

/** The window of a tab, in use. */
interface OpenTab {
  session: DevToolsSession;
  laid: LaidWindow;
  close(): void;
}

const NO_HISTORY = { title: "", canGoBack: false, canGoForward: false };

/** A tab gets its window with its first page, and another one when that is lost. */
export function createBrowserTab(
  { screen, owner, openWindow, downloads }: BrowserTabOptions,
  options: TabOptions,
): TabView {
  const requests = new EventEmitter();
  let lastRequestId = 0;
  let history = NO_HISTORY;
  let shownUrl = "";
  let box: Rect | null = null;
  let opened: Promise<OpenTab> | null = null;
  const view: TabView = {
    get title() {
      return history.title;
    },
    get canGoBack() {
      return history.canGoBack;
    },
    get canGoForward() {
      return history.canGoForward;
    },
    load,
    stop: () => use(({ session }) => tell(session, "Page.stopLoading")),
    back: () => history.canGoBack && use(({ session }) => goInHistory(session, -1)),
    forward: () => history.canGoForward && use(({ session }) => goInHistory(session, 1)),
    read: async (expression) => {
      if (!opened) throw new Error("The tab shows nothing.");
      const { session } = await opened;
      const { result } = await session.send("Runtime.evaluate", { expression, returnByValue: true });
      return result.value;
    },
    onRequestEnd: (callback) => {
      requests.on("end", callback);
      return () => requests.off("end", callback);
    },
    place: (wanted) => {
      box = wanted;
      use(({ laid }) => laid.place(box));
    },
    close: () => {
      use((tab) => tab.close());
      forgetWindow();
    },
  };
  return view;

  function use(act: (tab: OpenTab) => unknown): void {
    opened?.then(act).catch(() => {}); // the window has gone, or never came: then `load` has told so
  }

  function load(url: string): void {
    opened ??= open();
    opened.then(({ session }) => tell(session, "Page.navigate", { url }), crash);
  }

  async function open(): Promise<OpenTab> {
    const { session, targetId, window, closed, close } = await openWindow();
    let isWanted = true;
    const laid = layOver(screen, (await owner.screenWindow)!, window, {
      onLostKeyboard: () => tell(owner.session, "Page.bringToFront"),
      onTitle: () => void refresh(session),
    });
    downloads.addFrame(targetId, view);
    const endings = [laid.forget, takeKeys(screen, window, options), () => downloads.forgetTab(view)];
    closed.then((lost) => {
      for (const end of endings) end();
      if (isWanted && lost === "browser") crash();
      else if (isWanted) reopen();
    });
    await followPage(session, targetId);
    laid.place(box);
    return {
      session,
      laid,
      close: () => {
        isWanted = false;
        close();
      },
    };
  }

  async function followPage(session: DevToolsSession, frameId: string): Promise<void> {
    followNavigation(session, frameId, (navigation) => {
      if (navigation.type !== "started") shownUrl = navigation.url;
      options.onNavigation(navigation);
      void refresh(session);
    });
    followRequests(session, frameId, {
      nextId: () => ++lastRequestId,
      onResponse: options.onResponse,
      onEnd: (request) => requests.emit("end", request),
    });
    session.on("Page.frameAttached", (frame) => downloads.addFrame(frame.frameId, view));
    session.on("Page.frameDetached", (frame) => frame.reason === "remove" && downloads.forgetFrame(frame.frameId));
    session.on("Inspector.targetCrashed", () => {
      use((tab) => tab.close());
      crash();
    });
    session.on("Fetch.requestPaused", ({ requestId, request }) => {
      if (options.mayOpen(request.url)) tell(session, "Fetch.continueRequest", { requestId });
      else tell(session, "Fetch.failRequest", { requestId, errorReason: "Aborted" });
    });
    await Promise.all([
      session.send("Page.enable"),
      session.send("Inspector.enable"),
      session.send("Network.enable", { maxTotalBufferSize: 0 }),
      session.send("Fetch.enable", { patterns: [{ resourceType: "Document" }] }),
    ]);
  }

  async function refresh(session: DevToolsSession): Promise<void> {
    const found = await readHistory(session).catch(() => null);
    if (!found || isDeepStrictEqual(found, history)) return;
    history = found;
    options.onChange();
  }

  /** Who closes this window by the desktop's keys means the one below it, which may have a reason to stay. */
  function reopen(): void {
    const url = shownUrl;
    forgetWindow();
    tell(owner.session, "Page.close");
    if (url) load(url);
  }

  function crash(): void {
    forgetWindow();
    options.onNavigation({ type: "crashed", url: "" });
  }

  function forgetWindow(): void {
    opened = null;
    shownUrl = "";
    history = NO_HISTORY;
  }
}
