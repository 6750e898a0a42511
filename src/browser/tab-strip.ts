import { byId, el } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { icon } from "../shell/icon-element.ts";
import { createKeptRows } from "../shell/lists/kept-rows.ts";
import { renderBrowserSidebar } from "./browser-sidebar.ts";
import { activeBrowserTab, type BrowserTab, showsWebPage, tabs, tabTitle } from "./tab-list.ts";

/** How long a full bar stays. */
const FULL_BAR_MS = 280;

const showStrip = createKeptRows(({ id }: BrowserTab) => id, createTab);
let emptyBar: ReturnType<typeof setTimeout> | undefined;

/** Brings everything around the web page in line with the tabs. */
export function showTabs(): void {
  const active = activeBrowserTab();
  showStrip(byId("qb-tab-list"), tabs);
  for (const tab of tabs) tab.home.classList.toggle("active", tab === active && !showsWebPage(tab));
  const hasPage = Boolean(active && !active.isHome);
  enable("qb-back", hasPage && active!.canGoBack);
  enable("qb-fwd", hasPage && active!.canGoForward);
  enable("qb-refresh", hasPage);
  showAddress(active?.url ?? "");
  showProgress(active?.loading ?? false);
  renderBrowserSidebar();
}

function createTab(id: string) {
  const name = el("span", { className: "cut" });
  const choose = el("button", { type: "button", className: "qb-tab-name" }, icon("globe", 14), name);
  const close = el(
    "button",
    { type: "button", className: "icon-btn", "data-close": id, "data-repeated": true },
    icon("x", 12),
  );
  const root = el("div", { className: "qb-tab", "data-tab": id }, choose, close);
  return { root, show };

  function show(tab: BrowserTab): void {
    const isActive = tab === activeBrowserTab();
    root.classList.toggle("active", isActive);
    choose.setAttribute("aria-current", String(isActive));
    name.textContent = choose.title = tabTitle(tab);
    close.title = translate("browserTabs.closeTabTitle");
    close.setAttribute("aria-label", close.title);
  }
}

/** How far a page has come isn't known, so the bar waits at one place and is full for a moment at the end. */
function showProgress(isLoading: boolean): void {
  const bar = byId("qb-progress");
  if (!bar) return;
  const wasLoading = bar.classList.contains("loading");
  if (wasLoading === isLoading) return;
  clearTimeout(emptyBar);
  bar.classList.toggle("loading", isLoading);
  bar.classList.toggle("full", !isLoading);
  if (!isLoading) emptyBar = setTimeout(() => bar.classList.remove("full"), FULL_BAR_MS);
}

/** A text that somebody is typing there stays. */
function showAddress(url: string): void {
  const field = byId<HTMLInputElement>("qb-addr");
  if (field && field !== document.activeElement) field.value = url;
}

function enable(id: string, isEnabled: boolean): void {
  const button = byId<HTMLButtonElement>(id);
  if (button) button.disabled = !isEnabled;
}
