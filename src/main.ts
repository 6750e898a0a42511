import { initCollectionMenus, openCollectionMenu, openSmartFolderMenu } from "./library/collection-menus.ts";
import { getCtxTargetId, initCtxMenu, openCardContextMenu } from "./library/ctx-menu.ts";
import { fetchModels, initFetch, readOn, readWholeList, sortedFiltered } from "./library/fetch.ts";
import { closeContextMenu } from "./library/generic-ctx-menu.ts";
import { initLibraryActions, trackHistory } from "./library/library-actions.ts";
import { initLibraryFilterChips } from "./library/library-filter-chips.ts";
import { initLibraryFilters } from "./library/library-filters.ts";
import { initRenderLibrary, renderLibrary } from "./library/render-library.ts";
import { getSearchOverride, initSearch } from "./library/search.ts";
import {
  clearSelection,
  initSelection,
  toggleSelectAll,
  toggleSelection,
  updateBatchBar,
} from "./library/selection.ts";
import { initSidebar, renderSidebar, toggleSidebarGroup } from "./library/sidebar.ts";
import { initSmartFolders } from "./library/smart-folders.ts";
import { initTagBar, renderTagBar, updateStats } from "./library/tag-bar.ts";
import { initTagMenu, openTagMenu } from "./library/tag-menu.ts";
import { initTrash } from "./library/trash.ts";
import { initViewUI, switchView } from "./library/view-ui.ts";
import { initAutoCover, scheduleAutoCovers } from "./preview/auto-cover.ts";
import { initViewer, pauseViewerLoop, resumeViewerLoop } from "./preview/viewer.ts";
import { makeKeyboardClickable } from "./shell/a11y.ts";
import { initActivityCenter } from "./shell/activity-center.ts";
import { byId } from "./shell/element.ts";
import { initLang, onLanguageChanged } from "./shell/i18n.ts";
import { initIcons } from "./shell/icons.ts";
import { reportFailedInitSteps, runInitStep } from "./shell/init-steps.ts";
import { initPaneLayout } from "./shell/panel-layout.ts";
import { initPrivacyNotice } from "./shell/privacy-notice.ts";
import { followInboxCount, followServerEvents } from "./shell/server-event-fan-out.ts";
import { createAppContext } from "./shell/shared-state.ts";
import { bindSidebarGroups } from "./shell/sidebar-groups.ts";
import { libraryStore } from "./shell/store.ts";
import { initTheme } from "./shell/theme.ts";
import { initCrashOverlay } from "./shell/ui-init.ts";

// First of all, so that nothing fails unseen from here on.
initCrashOverlay();
initPaneLayout();

/** What the initialisers below are handed. Each module adds here what it does for the others. */
const app = createAppContext(libraryStore, {
  fetchModels,
  readOn,
  readWholeList,
  sortedFiltered,
  trackHistory,
  renderLibrary,
  renderSidebar,
  switchView,
  updateStats,
  renderTagBar,
  getSearchOverride,
  toggleSelection,
  clearSelection,
  toggleSelectAll,
  updateBatchBar,
  openCardContextMenu,
  getCtxTargetId,
  hideCtxMenu: closeContextMenu,
  openCollectionMenu,
  openSmartFolderMenu,
  openTagMenu,
  pauseViewerLoop,
  resumeViewerLoop,
});

// Every initialiser of the page, in the order in which they need one another.
runInitStep("initViewer", () => initViewer(app));
byId("select-all-btn")?.addEventListener("click", app.toggleSelectAll);
bindSidebarButtons();
bindSidebarGroups(toggleSidebarGroup);
runInitStep("initFetch", () => initFetch(app));
runInitStep("initSidebar", () => {
  initSidebar(app);
  initCollectionMenus(app);
  initTagMenu(app);
});
runInitStep("initSmartFolders", () => initSmartFolders(app));
runInitStep("initSelection", () => initSelection(app));
runInitStep("initSearch", () => initSearch(app));
runInitStep("initTagBar", () => initTagBar(app));
runInitStep("initRenderLibrary", () => initRenderLibrary(app));
runInitStep("initCtxMenu", () => initCtxMenu(app));
runInitStep("initTrash", () => initTrash(app));
runInitStep("initLibraryActions", () => initLibraryActions(app));
runInitStep("initViewUI", () => initViewUI(app));
runInitStep("initLibraryFilters", () => initLibraryFilters(app));
runInitStep("initLibraryFilterChips", () => initLibraryFilterChips(app));
onLanguageChanged(app.renderLibrary);
runInitStep("initLang", initLang);
runInitStep("initTheme", initTheme);
runInitStep("initPrivacyNotice", initPrivacyNotice);
runInitStep("initActivityCenter", initActivityCenter);
runInitStep("initIcons", initIcons);
app.switchView("library");
void app.fetchModels();
window.addEventListener("qv:refresh-library", () => void app.fetchModels());
runInitStep("initAutoCover", () => initAutoCover(app));
scheduleAutoCovers(byId("main-content"));

reportFailedInitSteps();
window.fetchModels = app.fetchModels;
followInboxCount();
window._switchToTimeline = () => app.switchView("timeline");
followServerEvents(app);

function bindSidebarButtons(): void {
  for (const id of ["sidebar-add-col-btn", "sidebar-add-smart-btn", "sb-add-bookmark-btn"]) {
    makeKeyboardClickable(byId(id));
  }
  byId("sb-add-bookmark-btn")?.addEventListener("click", (event) => {
    event.stopPropagation(); // the group around it would fold
    window.openAddBookmark?.();
  });
}

declare global {
  interface Window {
    fetchModels?: typeof app.fetchModels;
    _switchToTimeline?: () => void;
    openAddBookmark?: () => void;
  }
}
