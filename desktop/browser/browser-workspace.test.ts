import { EventEmitter } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BrowserWorkspaceMessage } from "../../common/desktop-records.ts";
import type { MainWindow, TabOptions, TabView } from "../toolkit/platform.ts";
import { createBrowserWorkspace } from "./browser-workspace.ts";

const SITE = "https://models.example/";
const RECT = { x: 10, y: 20, width: 100, height: 50 };

type Payload = Record<string, unknown>;

/** A workspace whose web pages do what the test says. */
function openWorkspace() {
  const events = new EventEmitter();
  const window = {
    destroyed: false,
    layout: { width: 1000, height: 800, zoom: 1, isShown: true },
    on: (event: string, callback: () => void) => void events.on(event, callback),
    bringForward: vi.fn(),
  };
  const opened: { view: TabView; options: TabOptions }[] = [];
  const openTab = (_owner: unknown, options: TabOptions) => {
    const acts = {
      load: vi.fn(),
      stop: vi.fn(),
      back: vi.fn(),
      forward: vi.fn(),
      place: vi.fn(),
      close: vi.fn(),
      read: vi.fn(),
      onRequestEnd: () => () => {},
    };
    const view = { title: "A page", canGoBack: false, canGoForward: false, ...acts };
    opened.push({ view, options });
    return view;
  };
  const news: BrowserWorkspaceMessage[] = [];
  const workspace = createBrowserWorkspace({
    window: window as unknown as MainWindow,
    tabBrowser: { openTab, onDownload: () => () => {} },
    publish: (message) => news.push(message),
  });
  const command = (operation: string, payload?: unknown) => workspace.command(operation, payload) as Payload;
  return { ...workspace, command, openTab: openActiveTab, lay, stateOf, window, events, opened, news };

  function openActiveTab(url = SITE) {
    const { id } = command("create") as { id: string };
    command("activate", { id });
    const { options, view } = opened.at(-1)!;
    if (url) {
      command("navigate", { id, url });
      options.onNavigation({ type: "committed", url });
    }
    return { id, options, view };
  }

  /** Asks for a place as the page would, which has heard all the news. */
  function lay(id: string, values: Payload = {}) {
    const { windowEpoch } = news.at(-1)!;
    const tabGeneration = stateOf(id)?.generation;
    const request = { visible: true, windowEpoch, tabId: id, tabGeneration, layoutSequence: 0, rect: RECT };
    return command("layout", { ...request, ...values }).hidden;
  }

  function stateOf(id: string) {
    const states = news.filter((message) => message.type === "state");
    return states.findLast((state) => state.id === id);
  }
}

test("what can't be done fails with its code and changes nothing", () => {
  const { command, openTab, stateOf, window } = openWorkspace();
  const { id, view } = openTab();
  const before = stateOf(id);
  const refused: [operation: string, payload: unknown, code: string][] = [
    ["navigate", { id, url: "file:///etc/passwd" }, "BROWSER_URL_INVALID"],
    ["navigate", { id, url: "https://me:secret@models.example/" }, "BROWSER_URL_INVALID"],
    ["navigate", { id, url: SITE + "a".repeat(8193) }, "BROWSER_URL_INVALID"],
    ["navigate", { id: "another", url: SITE }, "BROWSER_TAB_UNKNOWN"],
    ["fly", { id }, "BROWSER_OPERATION_INVALID"],
    ["toString", { id }, "BROWSER_OPERATION_INVALID"],
    ["fly", {}, "BROWSER_TAB_UNKNOWN"],
    ["create", [], "BROWSER_PAYLOAD_INVALID"],
    ["layout", {}, "BROWSER_LAYOUT_INVALID"],
  ];
  for (const [operation, payload, code] of refused) expect(() => command(operation, payload), code).toThrow(code);
  expect(stateOf(id)).toEqual(before);
  expect(view.load).toHaveBeenCalledOnce();
  for (let tabs = 1; tabs < 32; tabs++) command("create");
  expect(() => command("create")).toThrow("BROWSER_TAB_LIMIT");
  window.destroyed = true;
  expect(() => command("create")).toThrow("BROWSER_WINDOW_CLOSED");
});

test("a tab lies where the page says, in the window's own measure and within it", () => {
  const { openTab, lay, window } = openWorkspace();
  const { id, view } = openTab();
  window.layout.zoom = 1.25;
  expect(lay(id)).toBe(false);
  expect(view.place).toHaveBeenLastCalledWith({ x: 13, y: 25, width: 125, height: 63 });
  lay(id, { layoutSequence: 1, rect: { x: 700, y: -20, width: 400, height: 50 } });
  expect(view.place).toHaveBeenLastCalledWith({ x: 875, y: 0, width: 125, height: 38 });
  expect(lay(id, { layoutSequence: 2, rect: { ...RECT, x: 900 } })).toBe(true);
  expect(view.place).toHaveBeenLastCalledWith(null);
});

test("a place that was told before the last change moves nothing", () => {
  const { openTab, lay, news, stateOf, command } = openWorkspace();
  const { id, view } = openTab();
  const { windowEpoch } = news.at(-1)!;
  lay(id, { layoutSequence: 5 });
  vi.mocked(view.place).mockClear();
  lay(id, { layoutSequence: 5 });
  lay(id, { layoutSequence: 6, tabGeneration: stateOf(id)!.generation - 1 });
  command("activate", { id });
  lay(id, { windowEpoch });
  expect(view.place).not.toHaveBeenCalled();
  lay(id); // the count begins anew with each epoch
  expect(view.place).toHaveBeenCalledOnce();
});

test("nothing shows under a native dialog, in a hidden window, or when the page has failed", () => {
  const { openTab, lay, nativeDialog, window, events } = openWorkspace();
  const { id, view, options } = openTab();
  nativeDialog(true);
  nativeDialog(true);
  nativeDialog(false);
  expect(view.place).toHaveBeenLastCalledWith(null);
  expect(lay(id)).toBe(true);
  nativeDialog(false);
  expect(lay(id)).toBe(false);

  window.layout.isShown = false;
  events.emit("layout");
  expect(view.place).toHaveBeenLastCalledWith(null);
  expect(lay(id)).toBe(true);
  window.layout.isShown = true;
  events.emit("layout");
  expect(lay(id)).toBe(false);

  options.onNavigation({ type: "failed", url: SITE });
  expect(view.place).toHaveBeenLastCalledWith(null);
  expect(lay(id, { layoutSequence: 1 })).toBe(true);
});

test("a load that brings no page leaves the one that was there", () => {
  const { openTab, stateOf, command } = openWorkspace();
  const { id, options } = openTab();
  const { generation } = stateOf(id)!;
  options.onNavigation({ type: "started", url: `${SITE}file.zip` });
  expect(stateOf(id)).toMatchObject({ status: "loading", url: `${SITE}file.zip` });
  options.onNavigation({ type: "kept", url: SITE });
  expect(stateOf(id)).toMatchObject({ status: "ready", url: SITE, loading: false });
  expect(stateOf(id)!.generation).toBeGreaterThan(generation);

  const fresh = openTab("");
  command("navigate", { id: fresh.id, url: SITE });
  command("stop", { id: fresh.id });
  expect(stateOf(fresh.id)).toMatchObject({ status: "created", url: "" });
});

test("a crashed tab loads its page again", () => {
  const { openTab, stateOf, command } = openWorkspace();
  const { id, view, options } = openTab();
  options.onNavigation({ type: "crashed", url: "" });
  expect(stateOf(id)).toMatchObject({ status: "crashed", errorCode: -2, url: SITE });
  command("reload", { id });
  expect(view.load).toHaveBeenLastCalledWith(SITE);
  expect(stateOf(id)).toMatchObject({ status: "loading", errorCode: null });
});

test("when the application's page begins anew, it gets its tabs back one by one", () => {
  const { openTab, command, events } = openWorkspace();
  const { view } = openTab();
  openTab("");
  openTab(`${SITE}b`);
  events.emit("document");
  expect(view.close).toHaveBeenCalled();
  expect(command("create")).toMatchObject({ restoreUrl: SITE, restoreRemaining: 2 });
  events.emit("document"); // before it could open the others
  const restored = [1, 2, 3, 4].map(() => command("create").restoreUrl);
  expect(restored).toEqual(["", "", `${SITE}b`, ""]);
});

test("keys count in the tab that is shown, and lead back to the application's page", () => {
  const { openTab, news, window } = openWorkspace();
  const behind = openTab();
  const { id, options } = openTab();
  const pressF6 = ({ keys, onKeys }: TabOptions) => onKeys(keys.find(({ key }) => key === "F6")!);
  pressF6(behind.options);
  expect(window.bringForward).not.toHaveBeenCalled();
  pressF6(options);
  expect(news.at(-1)).toMatchObject({ type: "shortcut", id, action: "address" });
  expect(window.bringForward).toHaveBeenCalledOnce();
});

test("refused files are told of now and then, but not for long", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { openTab, news } = openWorkspace();
  const { id, options } = openTab("https://www.thingiverse.com/thing:1");
  const refuse = () => {
    const url = "https://cdn.thingiverse.com/a.png";
    options.onResponse({ method: "GET", url, status: 403, headers: { "cf-mitigated": ["challenge"] } });
    vi.advanceTimersByTime(6000);
  };
  for (let times = 0; times < 10; times++) refuse();
  const notices = news.filter(({ type }) => type === "resource-notice");
  expect(notices).toHaveLength(3);
  expect(notices[0]).toMatchObject({ id, reason: "SITE_VERIFICATION_REQUIRED" });
  options.onNavigation({ type: "started", url: SITE });
  options.onNavigation({ type: "committed", url: SITE });
  refuse();
  expect(news.at(-1)!.type).not.toBe("resource-notice");
});

test("a recording is of one tab, and ends with it or when another one is shown", () => {
  const site = "https://www.thingiverse.com/thing:1";
  const endings: [reason: string, end: (desk: ReturnType<typeof openWorkspace>, id: string) => void][] = [
    ["VIEW_CHANGED", ({ openTab }) => openTab()],
    ["VIEW_CLOSED", ({ command }, id) => command("close", { id })],
    ["VIEW_CLOSED", ({ events }) => events.emit("document")],
    ["DISPOSED", ({ events }) => events.emit("closed")],
    ["USER_STOP", ({ stopDownloadDiagnostics }) => stopDownloadDiagnostics()],
  ];
  for (const [stopReason, end] of endings) {
    const desk = openWorkspace();
    expect(desk.startDownloadDiagnostics()).toBe(false);
    const behind = desk.openTab(site);
    const { id } = desk.openTab(site);
    expect(desk.startDownloadDiagnostics()).toBe(true);
    desk.command("close", { id: behind.id });
    desk.command("activate", { id });
    expect(desk.downloadDiagnosticsSnapshot()).toMatchObject({ running: true });
    end(desk, id);
    expect(desk.downloadDiagnosticsSnapshot()).toMatchObject({ running: false, stopReason });
  }
});
