import { hideActivityTimeline, initActivityTimeline, showActivityTimeline } from "./assistant/activity-timeline.ts";
import { initAgentCanvas } from "./assistant/agent-canvas.ts";
import { initAgentInbox } from "./assistant/agent-inbox.ts";
import { initAiTags } from "./assistant/ai-tags.ts";
import { initCopilot } from "./assistant/copilot/copilot.ts";
import { initWorkflowPanel } from "./assistant/workflow-panel.ts";
import { initBrowserTabs, openAddBookmark } from "./browser/browser-view.ts";
import { initPlatforms } from "./browser/platforms.ts";
import { ungroupCtxModel } from "./detail/actions/asset-kits.ts";
import { analyzeCtxModel, initModelActions } from "./detail/actions/model-actions.ts";
import { exportAssetsToComputer, exportCollection, initExportToComputer } from "./detail/export/export-to-computer.ts";
import { renderFiles } from "./detail/files/detail-files.ts";
import { initFolderRubberBand } from "./detail/folder-view/folder-marks.ts";
import {
  getFolderViewAssetId,
  initFolderView,
  leaveFolderView,
  openFolderView,
} from "./detail/folder-view/folder-view.ts";
import { setModelRating } from "./detail/info/rating.ts";
import { deleteModel } from "./detail/panel/asset-trash.ts";
import { closeRightPanel, initDetail, navigateDetail, openDetail, openDetailById } from "./detail/panel/detail.ts";
import { openLightbox } from "./detail/panel/lightbox.ts";
import { detectInstalledSlicers, hasDefaultSlicer } from "./detail/slicer/default-slicer.ts";
import { canOpenInSlicer, openSlicerPopup } from "./detail/slicer/slicer-popup.ts";
import { openModal } from "./imports/dialog/import-dialog.ts";
import { importDroppedItems } from "./imports/dropped-items.ts";
import { initImportMenu } from "./imports/history/import-menu.ts";
import { initImportProgressDock } from "./imports/history/progress-dock.ts";
import { initImportUI } from "./imports/import-ui.ts";
import { chooseFolderToImport, initModal } from "./imports/modal.ts";
import { initWatchFolders } from "./imports/watch-folders.ts";
import { initSmartFolders } from "./library/collections/smart-folders.ts";
import { initLibraryFilterChips } from "./library/filters/library-filter-chips.ts";
import { initLibraryFilters } from "./library/filters/library-filters.ts";
import { getHoveredAssetId } from "./library/grid/hover-preview.ts";
import { initRenderLibrary, renderLibrary } from "./library/grid/render-library.ts";
import { initReviewMode } from "./library/inbox/review-mode.ts";
import { initLibraryActions, trackHistory } from "./library/library-actions.ts";
import { fetchModels, initFetch, readOn, sortedFiltered } from "./library/listing/fetch.ts";
import { getCtxTargetId, initCtxMenu, openCardContextMenu } from "./library/menus/ctx-menu.ts";
import { closeContextMenu } from "./library/menus/generic-ctx-menu.ts";
import { getSearchOverride } from "./library/search/own-search.ts";
import { initSearch } from "./library/search/search.ts";
import { closeBatchEdit, initBatchEdit, openBatchEdit } from "./library/selection/batch-edit.ts";
import {
  clearSelection,
  deselect,
  initSelection,
  toggleSelectAll,
  toggleSelection,
  updateBatchBar,
} from "./library/selection/selection.ts";
import { initCollectionMenus, openCollectionMenu, openSmartFolderMenu } from "./library/sidebar/collection-menus.ts";
import { bindSidebarGroups } from "./library/sidebar/folding.ts";
import { initSidebar, renderSidebar } from "./library/sidebar/sidebar.ts";
import { initTagMenu, openTagMenu } from "./library/sidebar/tag-menu.ts";
import { initTrash } from "./library/trash.ts";
import { initTagBar, renderTagBar, updateStats } from "./library/view/tag-bar.ts";
import { initViewUI, switchView } from "./library/view/view-ui.ts";
import { initPluginBridge } from "./plugins/plugin-bridge.ts";
import { initAutoCover, scheduleAutoCovers } from "./preview/covers/auto-cover.ts";
import { initViewer, pauseViewerLoop, resumeViewerLoop } from "./preview/viewer/viewer.ts";
import { setupViewerDragOut } from "./preview/viewer/viewer-drag-out.ts";
import { initProductPackage } from "./products/package-dialog.ts";
import { initProductDetail } from "./products/product-detail.ts";
import { initSettings } from "./settings/settings.ts";
import { initCommandPalette } from "./shell/commands/command-palette.ts";
import { initKeyCaps } from "./shell/commands/key-caps.ts";
import { initShortcuts } from "./shell/commands/shortcuts.ts";
import { initShortcutsOverlay } from "./shell/commands/shortcuts-overlay.ts";
import { acceptDecimalCommas } from "./shell/decimal-comma.ts";
import { ignoreSecondClicks } from "./shell/double-click.ts";
import { byId } from "./shell/element.ts";
import { initActivityCenter } from "./shell/events/activity-center.ts";
import { watchForEndedSession } from "./shell/events/ended-session.ts";
import { followInboxCount, followServerEvents } from "./shell/events/server-event-fan-out.ts";
import { initLang, onLanguageChanged } from "./shell/i18n.ts";
import { initIcons } from "./shell/icons.ts";
import { reportFailedInitSteps, runInitStep } from "./shell/init-steps.ts";
import { initPaneLayout } from "./shell/layout/panel-layout.ts";
import { scrollPastNumbers } from "./shell/number-wheel.ts";
import { makeKeyboardClickable } from "./shell/overlays/a11y.ts";
import { initPrivacyNotice } from "./shell/overlays/privacy-notice.ts";
import { createAppContext } from "./shell/shared-state.ts";
import { libraryStore } from "./shell/store.ts";
import { initTheme } from "./shell/theme.ts";
import { initCrashOverlay } from "./shell/ui-init.ts";

// First of all, so that nothing fails unseen from here on.
initCrashOverlay();
initPaneLayout();
initCommandPalette();
initShortcutsOverlay();
initKeyCaps();

/** What the initialisers below are handed. Each module adds here what it does for the others. */
const app = createAppContext(libraryStore, {
  fetchModels,
  readOn,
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
  deselect,
  toggleSelectAll,
  updateBatchBar,
  openBatchEdit,
  closeBatchEdit,
  getHoveredAssetId,
  openCardContextMenu,
  getCtxTargetId,
  hideCtxMenu: closeContextMenu,
  openCollectionMenu,
  openSmartFolderMenu,
  openTagMenu,
  openDetail,
  openDetailById,
  closeRightPanel,
  navigateDetail,
  renderFiles,
  setModelRating,
  openLightbox,
  deleteModel,
  canOpenInSlicer,
  openSlicerPopup,
  hasDefaultSlicer,
  analyzeCtxModel,
  ungroupCtxModel,
  exportAssetsToComputer,
  exportCollection,
  openFolderView,
  leaveFolderView,
  getFolderViewAssetId,
  openModal,
  chooseFolderToImport,
  importDroppedItems,
  showActivityTimeline,
  hideActivityTimeline,
  pauseViewerLoop,
  resumeViewerLoop,
});

// Every initialiser of the page, in the order in which they need one another.
runInitStep("initViewer", () => initViewer(app, setupViewerDragOut));
byId("select-all-btn")?.addEventListener("click", app.toggleSelectAll);
bindSidebarButtons();
bindSidebarGroups();
runInitStep("initFetch", () => initFetch(app));
runInitStep("initModal", () => initModal(app));
runInitStep("initImportMenu", initImportMenu);
runInitStep("initWatchFolders", initWatchFolders);
runInitStep("initImportProgressDock", initImportProgressDock);
runInitStep("initDetail", () => initDetail(app));
runInitStep("initProductDetail", () => initProductDetail(app));
runInitStep("initSidebar", () => {
  initSidebar(app);
  initCollectionMenus(app);
  initTagMenu(app);
});
runInitStep("initSmartFolders", () => initSmartFolders(app));
runInitStep("initSelection", () => initSelection(app));
runInitStep("initExportToComputer", () => initExportToComputer(app));
runInitStep("initBatchEdit", () => initBatchEdit(app));
runInitStep("initProductPackage", () => initProductPackage(app));
runInitStep("initSearch", () => initSearch(app));
runInitStep("initTagBar", () => initTagBar(app));
runInitStep("initReviewMode", () => initReviewMode(app));
runInitStep("initRenderLibrary", () => initRenderLibrary(app));
runInitStep("initCtxMenu", () => initCtxMenu(app));
runInitStep("initModelActions", () => initModelActions(app));
runInitStep("initTrash", () => initTrash(app));
runInitStep("initLibraryActions", () => initLibraryActions(app));
runInitStep("initViewUI", () => initViewUI(app));
runInitStep("initActivityTimeline", () => initActivityTimeline(app));
runInitStep("initLibraryFilters", () => initLibraryFilters(app));
runInitStep("initLibraryFilterChips", () => initLibraryFilterChips(app));
runInitStep("initBrowserTabs", () => initBrowserTabs(app));
runInitStep("initSettings", initSettings);
runInitStep("initAiTags", () => initAiTags(app));
runInitStep("initFolderView", () => initFolderView(app));
runInitStep("initFolderRubberBand", initFolderRubberBand);
runInitStep("initImportUI", () => initImportUI(app));
runInitStep("initShortcuts", () => initShortcuts(app));
runInitStep("loadSlicers", detectInstalledSlicers);
onLanguageChanged(app.renderLibrary);
runInitStep("initLang", initLang);
runInitStep("initTheme", initTheme);
runInitStep("initPrivacyNotice", initPrivacyNotice);
runInitStep("initActivityCenter", initActivityCenter);
runInitStep("watchForEndedSession", watchForEndedSession);
runInitStep("acceptDecimalCommas", acceptDecimalCommas);
runInitStep("scrollPastNumbers", scrollPastNumbers);
runInitStep("ignoreSecondClicks", ignoreSecondClicks);
runInitStep("initIcons", initIcons);
app.switchView("library");
const firstRead = app.fetchModels();
window.addEventListener("qv:refresh-library", () => void app.fetchModels());
runInitStep("initAutoCover", () => initAutoCover(app));
scheduleAutoCovers(byId("main-content"));
runInitStep("initPluginBridge", initPluginBridge);
runInitStep("initAgentCanvas", initAgentCanvas);
runInitStep("initCopilot", () => initCopilot(app));
runInitStep("initWorkflowPanel", initWorkflowPanel);
runInitStep("initAgentInbox", initAgentInbox);
runInitStep("initPlatforms", () => initPlatforms(app));

reportFailedInitSteps();
window.fetchModels = app.fetchModels;
followInboxCount();
window._switchToTimeline = () => app.switchView("timeline");
followServerEvents(app, firstRead);

function bindSidebarButtons(): void {
  for (const id of ["sidebar-add-col-btn", "sidebar-add-smart-btn", "sb-add-bookmark-btn"]) {
    makeKeyboardClickable(byId(id));
  }
  byId("sb-add-bookmark-btn")?.addEventListener("click", (event) => {
    event.stopPropagation(); // the group around it would fold
    void openAddBookmark();
  });
}

declare global {
  interface Window {
    fetchModels?: typeof app.fetchModels;
    _switchToTimeline?: () => void;
  }
}
