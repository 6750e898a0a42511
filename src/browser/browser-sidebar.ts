/*
 * Fills the sidebar with bookmarks, open tabs and recently visited pages while the browser is
 * shown, and swaps it with the library's panel. Each render reads all three sources again and
 * hands their items to a list of its own, where the key ties an item to its row. Rows are made
 * once by createItem and filled by their show function.
 */
import { byId, el, setHidden } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { createKeptRows } from "../shell/lists/kept-rows.ts";
import { loadBookmarks } from "./bookmarks.ts";
import { activeBrowserTab, tabs, tabTitle } from "./tab-list.ts";
import { readWebHistory } from "./web-history.ts";

interface SidebarItem {
  /** "bm:", "tab:" or "page:" with what it names. */
  key: string;
  name: string;
  /** Another one than the globe. */
  emoji?: string;
  isActive?: boolean;
}

/**
 * Pages from the front of the history; the rest isn't listed.
 */
const SHOWN_PAGES = 20;
const keyOf = ({ key }: SidebarItem) => key;
/**
 * Each list has its own set of rows, so the three never share one.
 */
const showBookmarkItems = createKeptRows(keyOf, createItem);
const showTabItems = createKeptRows(keyOf, createItem);
const showPageItems = createKeptRows(keyOf, createItem);

/** Shows what the browser has to offer in the place of the library's parts. */
export function showBrowserSidebar(): void {
  setHidden("sb-library-panel", true);
  setHidden("sb-browser-panel", false);
  // Has to follow the unhiding above, because rendering does nothing while the panel is hidden.
  renderBrowserSidebar();
}

export function showLibrarySidebar(): void {
  setHidden("sb-browser-panel", true);
  setHidden("sb-library-panel", false);
}

export function renderBrowserSidebar(): void {
  // Also true when the panel isn't on the page: undefined isn't false, so this returns there as
  // well.
  if (byId("sb-browser-panel")?.hidden !== false) return;
  const bookmarks = loadBookmarks().map(({ id, name, icon }) => ({ key: `bm:${id}`, name, emoji: icon || "🌐" }));
  const open = tabs.map((tab) => ({
    key: `tab:${tab.id}`,
    name: tabTitle(tab),
    isActive: tab === activeBrowserTab(),
  }));
  const visited = readWebHistory().slice(0, SHOWN_PAGES);
  const pages = visited.map(({ url, title }) => ({ key: `page:${url}`, name: title || url }));
  showBookmarkItems(byId("sidebar-bookmarks-list"), bookmarks);
  showTabItems(byId("sidebar-open-tabs-list"), open);
  showPageItems(byId("sidebar-web-history-list"), pages);
  // Added after the rows were brought up to date, and only when there are none.
  if (open.length === 0) byId("sidebar-open-tabs-list")?.append(hint(translate("html.noOpenTabs")));
  if (pages.length === 0) byId("sidebar-web-history-list")?.append(hint(translate("html.noWebHistory")));
}

/**
 * Makes the row from the key alone; name, mark and active state come through show, which can be
 * called again for the same row.
 */
function createItem(key: string) {
  const mark = el("span", { className: "emoji", "aria-hidden": true });
  const text = el("span", { className: "cut", dir: "auto" });
  const root = el("button", { type: "button", className: "sb-item", "data-key": key }, mark, text);
  return { root, show };

  function show({ name, emoji, isActive = false }: SidebarItem): void {
    // Bookmarks bring an emoji; tabs and pages have none and get the globe icon.
    mark.replaceChildren(emoji ?? icon("globe"));
    // The same name goes into the tooltip, where it can be read in full.
    text.textContent = root.title = name;
    root.classList.toggle("active", isActive);
  }
}

function hint(text: string): HTMLElement {
  return el("p", { className: "hint" }, text);
}
