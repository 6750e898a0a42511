/*
 * Connects the browser's controls, keys and drop zone to the functions that work on tabs,
 * bookmarks and downloads. `initBrowserTabs` keeps the app's functions, hands them on to the
 * modules that need them and then binds the listeners; it is meant for a single call, as a second
 * would bind the toolbar's clicks twice. For tabs, start pages and the sidebar the listener sits
 * on the container and reads data attributes of what was clicked, so redrawn content needs no new
 * binding. Many of the functions are also put on `window` as soon as the module is loaded.
 */
import { BROWSER_SHORTCUTS } from "../../common/browser-shortcuts.ts";
import type { AppContext } from "../shell/app-context.ts";
import { isOfferedHere } from "../shell/desktop-bridge.ts";
import { errorMessage } from "../shell/display-values.ts";
import { byId, setHidden } from "../shell/element.ts";
import { onLanguageChanged, translate } from "../shell/i18n.ts";
import { promptDialog } from "../shell/overlays/dialogs.ts";
import { topLayer } from "../shell/overlays/layers.ts";
import { libraryStore } from "../shell/store.ts";
import { showToast } from "../shell/toast.ts";
import { addBookmark, loadBookmarks, migrateQuickSites, onBookmarksChanged, removeBookmark } from "./bookmarks.ts";
import { renderBrowserSidebar, showBrowserSidebar, showLibrarySidebar } from "./browser-sidebar.ts";
import {
  activateBrowserTab,
  type BrowserAction,
  btClose,
  btEnsureInit,
  btGo,
  btNav,
  btNewTab,
  btNewTabOrNavigate,
  initTabActions,
  openBrowserTab,
  refreshBrowserHomepages,
  showBrowserHomepage,
  useTabShortcut,
} from "./browser-tabs.ts";
import { initDownloadProgress } from "./download-progress.ts";
import { initDownloadReceipts } from "./download-receipts.ts";
import { grabCurrentPage, initPageCapture } from "./page-capture.ts";
import { initSiteLinks } from "./site-links.ts";
import { showTabs } from "./tab-strip.ts";

let app: Pick<AppContext, "importDroppedItems"> &
  Parameters<typeof initDownloadProgress>[0] &
  Parameters<typeof initDownloadReceipts>[0];

/** Binds the browser's controls, and what leads there from elsewhere. */
export function initBrowserTabs(given: typeof app): void {
  app = given;
  // Where the desktop offers no browser, just this button is hidden; everything below is bound all
  // the same.
  setHidden("browse-btn", !isOfferedHere("browserWorkspace"));
  migrateQuickSites();
  initTabActions(app);
  initPageCapture(app);
  initDownloadProgress(app);
  initDownloadReceipts(app);
  bindToolbar();
  bindStartPages();
  bindSidebar();
  initSiteLinks();
  initBrowserDropzone();
  document.addEventListener("keydown", browserKeyHandler);
  onBookmarksChanged(showBookmarks);
  // Besides what bookmarks affect, the tab strip is redrawn too, so that its texts follow the
  // language.
  onLanguageChanged(() => {
    showBookmarks();
    showTabs();
  });
}

/** Asks for a page to remember; any question left open or empty ends it. */
export async function openAddBookmark(): Promise<void> {
  const title = translate("addBookmarkTitle");
  // A dismissed dialog gives null and a blank answer gives "" after trimming; the check below
  // treats both as the end.
  const name = (await promptDialog(translate("bookmarkNamePrompt"), { title }))?.trim();
  if (!name) return;
  const url = (await promptDialog(translate("bookmarkUrlPrompt"), { title }))?.trim();
  if (!url) return;
  const icon = await promptDialog(translate("bookmarkIconPrompt"), { title });
  // Here null alone ends it. An empty answer goes on, and the bookmark is added with "" as its
  // icon.
  if (icon === null) return;
  addBookmark(name, url, icon.trim());
  showToast(translate("browserTabs.bookmarkAdded"));
}

function showBookmarks(): void {
  renderBrowserSidebar();
  refreshBrowserHomepages();
}

function bindToolbar(): void {
  const buttons = {
    "browse-btn": showBrowserHomepage,
    "qb-new-tab-btn": () => btNewTab(),
    "qb-back": () => btNav("back"),
    "qb-fwd": () => btNav("fwd"),
    "qb-refresh": () => btNav("refresh"),
    "qb-home": () => btNav("home"),
    "qb-recent-btn": openRecentCollections,
    "qb-history-btn": showBrowserSidebar,
    "qb-library-btn": () => app.switchView("library"),
  };
  // Ids that the page lacks are skipped. The click event isn't passed on, so an action with an
  // optional parameter gets its default.
  for (const [id, act] of Object.entries(buttons)) byId(id)?.addEventListener("click", () => void act());
  byId("qb-tab-list")?.addEventListener("click", ({ target }) => {
    // The closing button may lie within its tab, where a click matches both attributes. `close` is
    // therefore asked first, or the click would activate the tab instead. A click beside the tabs
    // finds neither and does nothing.
    const { close } = (target as Element).closest<HTMLElement>("[data-close]")?.dataset ?? {};
    const { tab } = (target as Element).closest<HTMLElement>("[data-tab]")?.dataset ?? {};
    if (close) void btClose(close);
    else if (tab) void activateBrowserTab(tab);
  });
  const address = byId<HTMLInputElement>("qb-addr");
  address?.addEventListener("focus", () => address.select());
  address?.addEventListener("keydown", (event) => {
    // While text is being composed with an input method, Enter confirms the composition and must
    // not load a half-typed address.
    if (event.key !== "Enter" || event.isComposing) return;
    address.blur();
    void btGo(address.value);
  });
}

/** The start pages, and what stands there when a page couldn't be loaded. */
function bindStartPages(): void {
  const content = byId("qb-content");
  content?.addEventListener("click", ({ target }) => {
    // The nearest button tells by its data attributes what it does, and the first one found in the
    // order below decides. Clicks outside a button end up with no attributes at all.
    const { dataset } = (target as Element).closest<HTMLElement>("button") ?? {};
    if (dataset?.url) void btNewTabOrNavigate(dataset.url);
    else if (dataset?.removeBookmark) removeBookmark(dataset.removeBookmark);
    else if (dataset?.addBookmark) void openAddBookmark();
    else if (dataset?.nav) void btNav(dataset.nav as BrowserAction);
  });
  content?.addEventListener("submit", (event) => {
    // Without this the form would be sent in the ordinary way and load the whole page anew,
    // together with the tab list it holds.
    event.preventDefault();
    void btGo(String(new FormData(event.target as HTMLFormElement).get("address") ?? ""));
  });
}

function bindSidebar(): void {
  byId("sb-browser-back-btn")?.addEventListener("click", () => app.switchView("library"));
  byId("sb-bm-home")?.addEventListener("click", () => void showBrowserHomepage());
  byId("sb-browser-panel")?.addEventListener("click", ({ target }) => {
    const key = (target as Element).closest<HTMLElement>("[data-key]")?.dataset.key ?? "";
    const [, kind, value = ""] = /^(bm|tab|page):(.*)$/s.exec(key) ?? [];
    const bookmark = loadBookmarks().find(({ id }) => id === value);
    if (kind === "tab") void showTab(value);
    else if (kind === "page") void openBrowserTab(value, value);
    else if (kind === "bm" && bookmark) void openBrowserTab(value, bookmark.url);
  });
}

async function showTab(id: string): Promise<void> {
  app.switchView("__browser__");
  // Waits for a first tab that is still being opened. Should the wanted tab be gone by then,
  // `activateBrowserTab` answers false and the active tab stays.
  await btEnsureInit();
  await activateBrowserTab(id);
}

/** What was collected in the last days, without a filter in the way. */
function openRecentCollections(): void {
  libraryStore.resetFilters();
  showLibrarySidebar();
  // Clicking the entry lets the sidebar's own listener do the choosing, just as if the user had
  // picked it.
  document.querySelector<HTMLElement>('#sb-library-panel [data-key="recent"]')?.click();
}

/** Files that are dropped on the toolbar belong to no project; the page's other places know theirs. */
function initBrowserDropzone(): void {
  const zone = byId("qb-import-dropzone");
  zone?.addEventListener("dragover", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    // A browser allows a drop only where dragover was cancelled. Dragged text or links don't pass
    // the check above and are left to the default.
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
  });
  zone?.addEventListener("drop", (event) => {
    if (!event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault();
    // Keeps listeners further out from importing the same files a second time.
    event.stopPropagation();
    // No project is given, hence null. A failed import is told in a toast, since nothing awaits
    // the promise.
    app.importDroppedItems(event.dataTransfer, null).catch((error) => showToast(errorMessage(error), "error"));
  });
}

/** Also from the address field: there, too, the desktop would close the window by the keys that close a tab. */
function browserKeyHandler(event: KeyboardEvent): void {
  const isShown = byId("browser-view")?.classList.contains("active");
  // Keys are left alone while another view is shown, when a listener has already claimed them, or
  // when a layer such as a dialog lies on top.
  if (!isShown || event.defaultPrevented || topLayer()) return;
  // Case is ignored, so "T" typed with Caps Lock matches an entry for "t". An entry that names a
  // modifier under `with` needs it held down; the others go by the key alone.
  const shortcut = BROWSER_SHORTCUTS.find(
    (known) =>
      known.key.toLowerCase() === event.key.toLowerCase() && (!("with" in known) || event.getModifierState(known.with)),
  );
  if (!shortcut) return;
  // Reached just for keys with a meaning here, so ordinary typing in the address field goes
  // through.
  event.preventDefault();
  useTabShortcut(shortcut.action);
}

/**
 * Some functions stand under two names, such as `btGo` and `browserGo`; both lead to the same
 * function.
 */
const browserGlobals = {
  btNewTab,
  btClose,
  btGo,
  browserGo: btGo,
  btNav,
  browserNav: btNav,
  btNewTabOrNavigate,
  btEnsureInit,
  openBrowserTab,
  showBrowserHomepage,
  openAddBookmark,
  refreshBrowserHomepages,
  grabCurrentPage,
  btGrabPage: grabCurrentPage,
};
Object.assign(window, browserGlobals);

declare global {
  // The types come from the object itself, so an entry added there is declared here as well.
  // `Partial` because the globals don't exist until this module has run.
  interface Window extends Partial<typeof browserGlobals> {}
}
