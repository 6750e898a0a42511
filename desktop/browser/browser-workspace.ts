import { randomUUID } from "node:crypto";
import { BROWSER_SHORTCUTS } from "../../common/browser-shortcuts.ts";
import type { BrowserTabState, BrowserWorkspaceMessage, BrowserWorkspaceNews } from "../../common/desktop-records.ts";
import type { KeyCombo, MainWindow, TabBrowser, TabNavigation, TabResponse, TabView } from "../toolkit/platform.ts";
import { classifyResourceDenial, isThingiverseDocument } from "./browser-resource-status.ts";
import { checkedURL, isOpenable } from "./checked-url.ts";
import { createBrowserDownloadDiagnostics } from "./download-diagnostics.ts";
import { boundsInWindow, isBox } from "./tab-bounds.ts";

interface WorkspaceOptions {
  window: MainWindow;
  tabBrowser: TabBrowser;
  publish: (message: BrowserWorkspaceMessage) => void;
}

interface WorkspaceTab extends Pick<BrowserTabState, "id" | "status" | "errorCode"> {
  /** Rises with whatever makes older news and placements meaningless. */
  generation: number;
  /** Where it is or is going; empty when that is nowhere. */
  url: string;
  /** What it shows, which stays when a load brings nothing new. */
  shownUrl: string;
  view: TabView;
  /** When the page was told of refused files, since the last navigation. */
  noticeTimes: number[];
}

const MAX_TABS = 32;
const LONGEST_TITLE = 512;
const MAX_NOTICES = 3;
const NOTICE_PAUSE_MS = 10_000;
/** No failure comes with a number of its own. */
const FAILED = -2;

export type BrowserWorkspace = ReturnType<typeof createBrowserWorkspace>;

/**
 * The web pages that lie over the application's own one. That page draws everything around them and says where they may
 * appear; it knows them by their ids only.
 */
export function createBrowserWorkspace({ window, tabBrowser, publish }: WorkspaceOptions) {
  const tabs = new Map<string, WorkspaceTab>();
  const diagnostics = createBrowserDownloadDiagnostics(tabBrowser);
  let active: WorkspaceTab | null = null;
  /** Rises with whatever can move the place of a tab. The page then has to tell it again. */
  let windowEpoch = 1;
  let lastLayout = -1;
  let openDialogs = 0;
  let isAnyShown = false;
  let urlsToRestore: string[] = [];

  /** What the page can ask of a tab. */
  const operations = {
    activate,
    navigate: (tab: WorkspaceTab, url: unknown) => navigate(tab, checkedURL(url)),
    reload: (tab: WorkspaceTab) => tab.url && navigate(tab, tab.url),
    back: (tab: WorkspaceTab) => step(tab, tab.view.back),
    forward: (tab: WorkspaceTab) => step(tab, tab.view.forward),
    stop,
    close,
  };
  /** What follows from each turn that a tab's page takes. */
  const turns: Record<TabNavigation["type"], (tab: WorkspaceTab, url: string) => void> = {
    started: (tab, url) => isOpenable(url) && begin(tab, url),
    committed: (tab, url) => settle(tab, url),
    "moved-within": (tab, url) => {
      tab.generation++;
      settle(tab, url);
    },
    kept: (tab, url) => {
      tab.generation++;
      settle(tab, url);
    },
    failed: (tab) => fail(tab, "failed"),
    crashed: (tab) => {
      tab.generation++;
      fail(tab, "crashed");
    },
  };

  window.on("layout", () => {
    if (!window.layout.isShown) hideAll();
    renewLayout();
  });
  window.on("document", restart);
  window.on("closed", () => {
    diagnostics.stop("DISPOSED");
    closeAll();
  });
  return {
    command,
    nativeDialog,
    // Not for the page: only the tray offers them.
    startDownloadDiagnostics: () => active !== null && diagnostics.start(active),
    stopDownloadDiagnostics: () => diagnostics.stop(),
    downloadDiagnosticsSnapshot: diagnostics.snapshot,
  };

  /** What the page may ask for. Answers a record, or fails with a code. */
  function command(operation: unknown, payload: unknown = {}): object {
    if (window.destroyed) throw new Error("BROWSER_WINDOW_CLOSED");
    if (!payload || typeof payload !== "object" || Array.isArray(payload)) throw new Error("BROWSER_PAYLOAD_INVALID");
    const values = payload as Record<string, unknown>;
    if (operation === "create") return { ...create(), windowEpoch };
    if (operation === "layout") return { hidden: !layOut(values), windowEpoch };
    const tab = findTab(values.id);
    if (!Object.hasOwn(operations, String(operation))) throw new Error("BROWSER_OPERATION_INVALID");
    operations[operation as keyof typeof operations](tab, values.url);
    return { windowEpoch };
  }

  /** To be told when something native opens over the window, and when it has closed. */
  function nativeDialog(isOpen: boolean): void {
    openDialogs = Math.max(0, openDialogs + (isOpen ? 1 : -1));
    if (openDialogs > 0) hideAll();
    renewLayout();
  }

  function create() {
    if (tabs.size >= MAX_TABS) throw new Error("BROWSER_TAB_LIMIT");
    const view = tabBrowser.openTab(window, {
      mayOpen: isOpenable,
      keys: BROWSER_SHORTCUTS,
      onKeys: (keys) => useShortcut(tab, keys),
      onNavigation: ({ type, url }) => tabs.has(tab.id) && turns[type](tab, url),
      onChange: () => publishState(tab),
      onResponse: (response) => noticeDenial(tab, response),
    });
    const tab: WorkspaceTab = {
      id: randomUUID(),
      generation: 0,
      url: "",
      shownUrl: "",
      status: "created",
      errorCode: null,
      view,
      noticeTimes: [],
    };
    tabs.set(tab.id, tab);
    publishState(tab);
    const [restoreUrl = "", ...others] = urlsToRestore;
    urlsToRestore = others;
    return { id: tab.id, generation: tab.generation, restoreUrl, restoreRemaining: others.length };
  }

  function findTab(id: unknown): WorkspaceTab {
    const tab = tabs.get(String(id));
    if (!tab) throw new Error("BROWSER_TAB_UNKNOWN");
    return tab;
  }

  function activate(tab: WorkspaceTab): void {
    if (tab !== active) {
      diagnostics.stop("VIEW_CHANGED");
      hideAll();
    }
    active = tab;
    renewLayout();
    publishState(tab);
  }

  function navigate(tab: WorkspaceTab, url: string): void {
    begin(tab, url);
    tab.view.load(url);
  }

  function step(tab: WorkspaceTab, go: () => void): void {
    tab.generation++;
    go();
    publishState(tab);
  }

  function stop(tab: WorkspaceTab): void {
    hideAll();
    tab.view.stop();
    turns.kept(tab, tab.shownUrl);
  }

  function close(tab: WorkspaceTab): void {
    if (tab === active) {
      diagnostics.stop("VIEW_CLOSED");
      active = null;
    }
    tabs.delete(tab.id);
    tab.view.close();
    renewLayout();
  }

  function closeAll(): void {
    diagnostics.stop("VIEW_CLOSED");
    isAnyShown = false;
    for (const { view } of tabs.values()) view.close();
    tabs.clear();
    active = null;
  }

  /** The application's page begins anew and knows no tab any more. */
  function restart(): void {
    urlsToRestore = [...[...tabs.values()].map(({ url }) => url), ...urlsToRestore];
    closeAll();
    renewLayout();
  }

  function begin(tab: WorkspaceTab, url: string): void {
    tab.noticeTimes = [];
    change(tab, { url, status: "loading", errorCode: null, generation: tab.generation + 1 });
  }

  function fail(tab: WorkspaceTab, status: "failed" | "crashed"): void {
    tab.view.place(null);
    change(tab, { status, errorCode: FAILED, shownUrl: "" });
  }

  function settle(tab: WorkspaceTab, shownUrl: string): void {
    change(tab, { url: shownUrl, shownUrl, status: shownUrl ? "ready" : "created", errorCode: null });
  }

  function change(tab: WorkspaceTab, values: Partial<WorkspaceTab>): void {
    Object.assign(tab, values);
    publishState(tab);
    publishNews({ type: "layout-needed" });
  }

  /** Answers whether a tab can be seen now. */
  function layOut({ visible, rect, ...request }: Record<string, unknown>): boolean {
    if (typeof visible !== "boolean") throw new Error("BROWSER_LAYOUT_INVALID");
    if (!visible) return hideAll();
    const tab = findTab(request.tabId);
    const sequence = Number(request.layoutSequence);
    const isStale = request.windowEpoch !== windowEpoch || request.tabGeneration !== tab.generation;
    // A newer one is on its way; to hide the page until then would make it flash.
    if (isStale || !(sequence > lastLayout)) return isAnyShown;
    lastLayout = sequence;
    const mayShow =
      tab === active &&
      openDialogs === 0 &&
      window.layout.isShown &&
      /^(loading|ready)$/.test(tab.status) &&
      isBox(rect);
    const bounds = mayShow ? boundsInWindow(rect, window.layout) : null;
    if (!bounds) return hideAll();
    tab.view.place(bounds);
    isAnyShown = true;
    return true;
  }

  function hideAll(): false {
    for (const { view } of tabs.values()) view.place(null);
    isAnyShown = false;
    return false;
  }

  function renewLayout(): void {
    windowEpoch++;
    lastLayout = -1;
    publishNews({ type: "layout-needed" });
  }

  function useShortcut(tab: WorkspaceTab, keys: KeyCombo): void {
    const shortcut = BROWSER_SHORTCUTS.find((known) => known === keys);
    if (tab !== active || !shortcut) return;
    window.bringForward(); // what follows happens in the application's page
    publishNews({ type: "shortcut", id: tab.id, action: shortcut.action });
  }

  function noticeDenial(tab: WorkspaceTab, response: TabResponse): void {
    const reason = tab === active && isThingiverseDocument(tab.url) ? classifyResourceDenial(response) : null;
    const isTooOften =
      tab.noticeTimes.length >= MAX_NOTICES || Date.now() - (tab.noticeTimes.at(-1) ?? 0) < NOTICE_PAUSE_MS;
    if (!reason || isTooOften) return;
    tab.noticeTimes.push(Date.now());
    publishNews({ type: "resource-notice", id: tab.id, generation: tab.generation, reason });
  }

  function publishState({ id, generation, url, status, errorCode, view }: WorkspaceTab): void {
    const { title, canGoBack, canGoForward } = view;
    const state = { id, generation, url, status, errorCode, canGoBack, canGoForward };
    publishNews({ type: "state", ...state, title: title.slice(0, LONGEST_TITLE), loading: status === "loading" });
  }

  function publishNews(news: BrowserWorkspaceNews): void {
    publish({ ...news, windowEpoch });
  }
}
