/*
 * Keeps the page's list of web tabs in step with the tabs the desktop holds. An action changes the
 * shared `tabs` list or a record in it, redraws the strip and sends a command over the bridge;
 * what the desktop then tells comes back through `takeNews` and is written into the same records.
 * Opening, activating and navigating build on each other and pass failure on as false or
 * undefined, with a toast where a command was refused. The news is followed from the first attempt
 * to open a tab, and `initTabActions` supplies the view switch that the functions bringing up the
 * browser rely on.
 */
import type { BrowserShortcut } from "../../common/browser-shortcuts.ts";
import type { BrowserTabState, BrowserWorkspaceMessage } from "../../common/desktop-records.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { byId, el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { observeBrowserViewLayout, requestBrowserLayout } from "../shell/overlays/browser-workspace-visibility.ts";
import { showToast } from "../shell/toast.ts";
import { defaultBookmarks } from "./bookmarks.ts";
import { removeResourceNotice, showResourceNotice } from "./resource-notice.ts";
import { renderHomepage, renderLoadFailure } from "./start-page.ts";
import {
  activeBrowserTab,
  type BrowserTab,
  findBrowserTab,
  isCurrentEpoch,
  reportLayout,
  sendBrowserCommand,
  setActiveTab,
  tabs,
} from "./tab-list.ts";
import { showTabs } from "./tab-strip.ts";
import { typedAddress } from "./typed-address.ts";
import { recordWebHistory } from "./web-history.ts";

export type BrowserAction = "home" | "back" | "fwd" | "refresh";

let app: Pick<AppContext, "switchView"> = standBy;
/**
 * The first tab while it is being opened. Callers that arrive meanwhile wait for this promise
 * instead of opening a tab each.
 */
let firstTab: Promise<string | undefined> | null = null;
let isFollowing = false;

export function initTabActions(given: typeof app): void {
  app = given;
}

/** Opens a tab and answers its id; nothing when it failed, or where there is no desktop to show one. */
export async function btNewTab(url = ""): Promise<string | undefined> {
  const content = byId("qb-content");
  if (!content) return undefined;
  if (!desktopBridge()?.browserWorkspace) {
    content.replaceChildren(el("p", { className: "qb-notice" }, translate("browserTabs.desktopRequired")));
    return undefined;
  }
  // Has to come before the create command, or news sent right after it would find no listener.
  followWorkspace();
  try {
    const { id, generation, restoreUrl, restoreRemaining } = await sendBrowserCommand("create");
    const tab = createTab(id, generation);
    content.append(tab.home);
    // The tab must be in the list before it is activated, since `activateBrowserTab` turns away
    // ids it can't find.
    tabs.push(tab);
    const isOpen = await activateBrowserTab(id);
    // An address that was asked for wins over the one to restore. With neither, the tab stays on
    // its start page and its id is still answered.
    const address = url || restoreUrl;
    if (!isOpen || (address && !(await navigateBrowserTab(id, address)))) return undefined;
    if (restoreRemaining > 0) void btNewTab(); // the next of those that were open before the page was loaded anew
    return id;
  } catch {
    sayLoadFailed();
    return undefined;
  }
}

/**
 * The tab becomes the active one here at once, before the desktop has answered. A refusal gives a
 * toast and false but doesn't bring the former tab back.
 */
export async function activateBrowserTab(id: string): Promise<boolean> {
  if (!findBrowserTab(id)) return false;
  // The notice belongs to the tab that is being left; activating the same tab again keeps it.
  if (activeBrowserTab()?.id !== id) removeResourceNotice();
  setActiveTab(id);
  showTabs();
  const isActive = await succeeds(sendBrowserCommand("activate", { id }));
  if (isActive) requestBrowserLayout();
  return isActive;
}

export async function btClose(id: string): Promise<void> {
  const tab = findBrowserTab(id);
  if (!tab) return;
  // Asked while the tab is still in the list, because the choice of the next tab below depends on
  // it.
  const wasActive = tab === activeBrowserTab();
  if (wasActive) removeResourceNotice();
  const position = tabs.indexOf(tab);
  tabs.splice(position, 1);
  tab.home.remove();
  sendBrowserCommand("close", { id }).catch(() => {}); // then it has gone already
  // After the splice the same position holds the right neighbour. Of A, B, C, closing B leaves C
  // at position 1; closing C leaves position 2 empty, so the last one, B, is taken.
  const next = tabs[position] ?? tabs.at(-1);
  if (!next) await btNewTab();
  else if (wasActive) await activateBrowserTab(next.id);
  else showTabs();
}

/** Sends a tab where a typed text leads. */
async function navigateBrowserTab(id: string, text: string): Promise<boolean> {
  const tab = findBrowserTab(id);
  // Blank text ends here without a toast, unlike text that gives no address.
  if (!tab || !text.trim()) return false;
  const url = typedAddress(text);
  if (!url) {
    sayLoadFailed();
    return false;
  }
  if (tab === activeBrowserTab()) removeResourceNotice();
  // Set before the command goes out, so that the strip shows the loading at once. `isHome: false`
  // also lets `updateTab` take over the address and title that the desktop reports.
  Object.assign(tab, { url, isHome: false, status: "loading", loading: true });
  showTabs();
  return succeeds(sendBrowserCommand("navigate", { id, url }));
}

/** What the toolbar's buttons and the keys do with the active tab. */
export async function btNav(action: BrowserAction): Promise<void> {
  const tab = activeBrowserTab();
  if (!tab) return;
  removeResourceNotice();
  // Going home works from any tab, whereas the other actions are skipped on a start page.
  if (action === "home") goHome(tab);
  else if (!tab.isHome) await succeeds(sendBrowserCommand(COMMANDS[action], { id: tab.id }));
}

/**
 * The toolbar's words and the desktop's commands differ. "home" has no entry, as `goHome` deals
 * with it.
 */
const COMMANDS = { back: "back", fwd: "forward", refresh: "reload" } as const;

/** Makes sure that there is a tab. */
export function btEnsureInit(): Promise<string | undefined> {
  if (tabs.length === 0) {
    // Cleared on success and failure alike, so that a later call can try again when no tab came of
    // it.
    firstTab ??= btNewTab().finally(() => {
      firstTab = null;
    });
  }
  requestBrowserLayout();
  // The new tab is in the list before its page has been asked for, so a filled list doesn't mean
  // that the opening is over. A pending promise therefore goes before the active tab's id.
  return firstTab ?? Promise.resolve(activeBrowserTab()?.id);
}

/** Shows the browser, and there what was typed. */
export async function btGo(text: string): Promise<void> {
  app.switchView("__browser__");
  const id = await btEnsureInit();
  if (id) await navigateBrowserTab(id, text);
}

export async function btNewTabOrNavigate(url: string): Promise<void> {
  // A tab without an address is on its start page and can be used up; otherwise a new tab keeps
  // the present page open.
  const tab = activeBrowserTab();
  if (tab && !tab.url) await navigateBrowserTab(tab.id, url);
  else await btNewTab(url);
}

/** Brings an address up: in a tab that shows the same site, in the empty one at hand, or in a new one. */
export async function openBrowserTab(_key: string, url: string): Promise<boolean> {
  app.switchView("__browser__");
  if (!(await btEnsureInit())) return false;
  const origin = originOf(url);
  // `originOf` gives "" for text that is no URL. Without the check for it, such text would match
  // the tabs on their start page, whose address is "" too.
  const sameSite = origin && tabs.find((tab) => originOf(tab.url) === origin);
  if (sameSite) {
    const { id } = sameSite;
    return (await activateBrowserTab(id)) && (sameSite.url === url || navigateBrowserTab(id, url));
  }
  const active = activeBrowserTab();
  if (active && !active.url) return navigateBrowserTab(active.id, url);
  return Boolean(await btNewTab(url));
}

export function openBookmark(id: string): void {
  const bookmark = defaultBookmarks.find((known) => known.id === id);
  if (bookmark) void openBrowserTab(id, bookmark.url);
}

/** Shows the browser with the tab that was open last. */
export async function showBrowserHomepage(): Promise<void> {
  app.switchView("__browser__");
  const id = await btEnsureInit();
  if (id) await activateBrowserTab(id);
}

/** Draws the start pages anew. */
export function refreshBrowserHomepages(): void {
  // A tab with an address is passed over, so a load failure drawn in its `home` element stays.
  for (const { url, home } of tabs) if (!url) renderHomepage(home);
}

function createTab(id: string, generation: number): BrowserTab {
  const home = el("div", { id: `hp_${id}`, className: "qb-page" });
  renderHomepage(home);
  return {
    id,
    generation,
    home,
    isHome: true,
    title: "",
    url: "",
    status: "created",
    loading: false,
    canGoBack: false,
    canGoForward: false,
  };
}

function goHome(tab: BrowserTab): void {
  // With `isHome` set, state news that arrives late from the stopped page can't write its address
  // and title back.
  Object.assign(tab, { isHome: true, url: "", title: "", loading: false });
  renderHomepage(tab.home);
  sendBrowserCommand("stop", { id: tab.id }).catch(() => {}); // what can't be stopped isn't there
  showTabs();
  requestBrowserLayout();
}

/** Begins, once, to follow what the desktop tells of the tabs, and to tell it where they may appear. */
function followWorkspace(): void {
  if (isFollowing) return;
  isFollowing = true;
  window.addEventListener("browser-workspace-error", sayLoadFailed);
  desktopBridge()?.browserWorkspace.subscribe(takeNews);
  observeBrowserViewLayout(reportLayout);
}

function takeNews(news: BrowserWorkspaceMessage): void {
  if (!isCurrentEpoch(news.windowEpoch)) return;
  // Shortcuts count only when they come from the active tab. State news leads to a new layout if
  // `updateTab` accepted it; whatever else gets this far asks for one unchecked.
  if (news.type === "resource-notice") showResourceNotice(news);
  else if (news.type === "shortcut" && news.id === activeBrowserTab()?.id) useTabShortcut(news.action);
  else if (news.type !== "state" || updateTab(news)) requestBrowserLayout();
}

/** What keys mean, whether they were pressed in a web page or here. */
export function useTabShortcut(action: BrowserShortcut): void {
  const tab = activeBrowserTab();
  // "new" and "address" need no tab. What is left after "close" goes to `btNav`, so a new shortcut
  // must either be one of its actions or get a case here.
  if (action === "new") void btNewTab();
  else if (action === "address") byId<HTMLInputElement>("qb-addr")?.focus();
  else if (action !== "close") void btNav(action);
  else if (tab) void btClose(tab.id);
}

/** False for news that mean nothing any more. */
function updateTab({ type: _, errorCode: __, url, title, ...state }: BrowserTabState): boolean {
  const tab = findBrowserTab(state.id);
  // With the tab at generation 3, news of generation 2 is out of date and dropped, while 3 and 4
  // are taken and 4 becomes the tab's own.
  if (!tab || state.generation < tab.generation) return false;
  if (tab === activeBrowserTab() && state.generation !== tab.generation) removeResourceNotice();
  // For a start page the last argument is `false`, from which `Object.assign` copies nothing.
  Object.assign(tab, state, !tab.isHome && { url, title });
  if (!tab.isHome) showOutcome(tab);
  showTabs();
  return true;
}

function showOutcome(tab: BrowserTab): void {
  if (tab.status === "ready") recordWebHistory(tab.url, tab.title);
  if (tab.status !== "failed" && tab.status !== "crashed") return;
  // Set before `updateTab` redraws the strip, which therefore shows this title in place of the
  // page's.
  tab.title = translate("browserTabs.loadFailed");
  renderLoadFailure(tab.home);
}

/**
 * Turns a rejected command into a toast and false, so that callers can go on with a plain
 * condition.
 */
async function succeeds(command: Promise<unknown>): Promise<boolean> {
  try {
    await command;
    return true;
  } catch {
    sayLoadFailed();
    return false;
  }
}

function sayLoadFailed(): void {
  showToast(translate("browserTabs.loadFailed"));
}

function originOf(url: string): string {
  return URL.canParse(url) ? new URL(url).origin : "";
}
