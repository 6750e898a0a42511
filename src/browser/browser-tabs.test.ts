import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BrowserTabState, BrowserWorkspaceMessage } from "../../common/desktop-records.ts";
import { standBy } from "../shell/app-context.ts";
import { installDesktopBridge } from "../shell/desktop-bridge-stand-in.ts";

const SITE = "https://models.example/";

const command = vi.fn();
/**
 * The callback that the browser handed to the desktop; it is set only once the browser has
 * subscribed.
 */
let tell: (message: BrowserWorkspaceMessage) => void;
let browser: typeof import("./browser-tabs.ts");
let remembered: string[];
let removeDesktop: () => void;

/** Loads the page's browser anew, with a desktop that remembers these addresses from before. */
async function openPage(addresses: string[] = []): Promise<void> {
  remembered = [...addresses];
  let lastId = 0;
  command.mockReset().mockImplementation(async (operation: string) => {
    // Every operation but "create" gets the same plain answer, so the page learns of loading and
    // titles only through tell.
    if (operation !== "create") return { windowEpoch: 1, hidden: true };
    // Each new tab takes one remembered address. With three, the first create returns the first
    // address and 2 remaining; with none it returns an empty address and 0.
    const [restoreUrl = "", ...others] = remembered;
    remembered = others;
    return { windowEpoch: 1, id: `tab${++lastId}`, generation: 0, restoreUrl, restoreRemaining: others.length };
  });
  const subscribe = (callback: typeof tell) => {
    tell = callback;
    return () => {};
  };
  removeDesktop = installDesktopBridge({ browserWorkspace: { command: command as never, subscribe } }).remove;
  document.body.innerHTML = `<div id="browser-view" class="active"><div id="qb-tab-list"></div><input id="qb-addr">
    <button id="qb-back"></button><div id="qb-download-chrome"></div><div id="qb-content"></div></div>`;
  // Without this the import would return the module of the previous test, with its tabs.
  vi.resetModules();
  browser = await import("./browser-tabs.ts");
  browser.initTabActions(standBy);
}

beforeEach(() => openPage());
// Stored history or bookmarks would otherwise reach the next test.
afterEach(() => {
  removeDesktop();
  localStorage.clear();
});

/**
 * The title of each tab in order, with a star after the active one.
 */
const strip = () =>
  [...document.querySelectorAll(".qb-tab")].map((tab) => tab.textContent + (tab.matches(".active") ? "*" : ""));
const address = () => document.querySelector<HTMLInputElement>("#qb-addr")!.value;
const shownPage = () => document.querySelector(".qb-page.active");

/**
 * Sends a state message for a ready page, with the given values laid over it. The loading flag
 * follows the status unless it is given too.
 */
function state(id: string, values: Partial<BrowserTabState>, windowEpoch = 1): void {
  const status = values.status ?? "ready";
  const known = { url: SITE, title: "Models", errorCode: null, canGoBack: false, canGoForward: false };
  tell({
    type: "state",
    windowEpoch,
    id,
    generation: 1,
    ...known,
    status,
    loading: status === "loading",
    ...values,
  });
}

// The empty address in the middle stands for a tab without a page: it has to come back in its
// place. The last address ends up in the address field.
test("after the page was loaded anew, all tabs come back in their order", async () => {
  await openPage([SITE, "", "https://other.example/"]);
  await browser.btEnsureInit();
  await vi.waitFor(() => expect(strip()).toHaveLength(3));
  const navigated = command.mock.calls.filter(([operation]) => operation === "navigate").map(([, payload]) => payload);
  await vi.waitFor(() => expect(address()).toBe("https://other.example/"));
  expect(navigated[0]).toEqual({ id: "tab1", url: SITE });
});

test("a closed tab gives way to its neighbour, and the last one to a fresh one", async () => {
  for (const id of ["tab1", "tab2", "tab3"]) {
    await browser.btNewTab();
    state(id, { title: id });
  }
  await browser.activateBrowserTab("tab2");
  // A tab in the middle gives way to the one on its right. "tab3" then has none there, so the left
  // one takes over, and closing the only tab leaves a new empty one.
  await browser.btClose("tab2");
  expect(document.querySelector(".qb-tab.active")?.getAttribute("data-tab")).toBe("tab3");
  await browser.btClose("tab3");
  expect(document.querySelector(".qb-tab.active")?.getAttribute("data-tab")).toBe("tab1");
  await browser.btClose("tab1");
  expect(strip()).toEqual(["New Tab*"]);
});

test("a tab follows the desktop's news, but not old ones, and at home none of its page", async () => {
  await browser.btNewTab(SITE);
  // The tab was asked to load, but no news of it has come yet.
  expect(shownPage()).toBeNull();
  state("tab1", { generation: 3, canGoBack: true });
  expect([strip(), document.querySelector<HTMLButtonElement>("#qb-back")!.disabled]).toEqual([["Models*"], false]);
  // Generation 2 is older than the 3 already seen. The next message has a higher generation but
  // comes from window epoch 0, before the current 1. Both must be ignored.
  state("tab1", { generation: 2, title: "Before" });
  state("tab1", { generation: 4, title: "Before" }, 0);
  expect(strip()).toEqual(["Models*"]);

  await browser.btNav("home");
  // A newer state of the page behind must not bring back its title or address while the tab is at
  // home.
  state("tab1", { generation: 5, title: "Later" });
  expect([strip(), address()]).toEqual([["New Tab*"], ""]);
  // The home page offers the default bookmarks.
  expect(shownPage()?.textContent).toContain("MakerWorld");
});

test("a page that fails leaves its reason and three ways on", async () => {
  await browser.btNewTab(SITE);
  state("tab1", { status: "failed", errorCode: -2 });
  expect(shownPage()?.textContent).toContain("Page failed to load");
  expect([...shownPage()!.querySelectorAll("button")].map(({ dataset }) => dataset.nav)).toEqual([
    "home",
    "back",
    "refresh",
  ]);
  await browser.btNav("refresh");
  // Trying again reloads the page in its tab rather than navigating to the address once more.
  expect(command).toHaveBeenLastCalledWith("reload", { id: "tab1" });
});

test("an address is brought up in the tab of its site, else in the empty one, else in a new one", async () => {
  expect(await browser.openBrowserTab("any", SITE)).toBe(true);
  expect(await browser.openBrowserTab("any", SITE)).toBe(true);
  // The second call found the tab that already shows this address, so it was brought up without
  // loading again.
  expect(command.mock.calls.filter(([operation]) => operation === "navigate")).toHaveLength(1);
  // Another path on the same site reuses that tab, while another site gets a second one.
  expect(await browser.openBrowserTab("any", `${SITE}thing`)).toBe(true);
  expect(strip()).toHaveLength(1);
  expect(await browser.openBrowserTab("any", "https://other.example/")).toBe(true);
  expect(strip()).toHaveLength(2);
  // From here the desktop refuses everything, and the caller must get false instead of an
  // exception.
  command.mockRejectedValue(new Error("BROWSER_URL_INVALID"));
  expect(await browser.openBrowserTab("any", "https://third.example/")).toBe(false);
});

test("why a site's files don't come is told of the shown page only", async () => {
  await browser.btNewTab(SITE);
  state("tab1", {});
  const notice = () => document.getElementById("qb-resource-notice")?.textContent;
  const deny = (generation: number) =>
    tell({ type: "resource-notice", windowEpoch: 1, id: "tab1", generation, reason: "RESOURCE_DENIED" });
  // The page is at generation 1, so a notice for generation 0 belongs to an earlier one and stays
  // untold.
  deny(0);
  expect(notice()).toBeUndefined();
  deny(1);
  expect(notice()).toContain("403");
  // The next page starts to load, and the notice about the former one has to go.
  state("tab1", { generation: 2, status: "loading" });
  expect(notice()).toBeUndefined();
});

test("a browser without the desktop says where tabs work", async () => {
  // The module was loaded while the desktop was there, so its absence has to be noticed at the
  // call itself.
  removeDesktop();
  expect(await browser.openBrowserTab("any", SITE)).toBe(false);
  expect(document.getElementById("qb-content")?.textContent).toBe("Open the web workspace in the desktop app.");
});
