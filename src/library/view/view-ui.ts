import { showLibrarySidebar } from "../../browser/browser-sidebar.ts";
import { btEnsureInit } from "../../browser/browser-tabs.ts";
import { type AppContext, standBy, type ViewName } from "../../shell/app-context.ts";
import { desktopBridge } from "../../shell/desktop-bridge.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { checkDuplicates } from "./duplicates-check.ts";
import { applyCardSize, applyViewMode, initViewSettings, toggleViewMode } from "./view-settings.ts";

type Given = Pick<
  AppContext,
  | "fetchModels"
  | "getSortBy"
  | "setSortBy"
  | "getViewMode"
  | "setViewMode"
  | "getCardSize"
  | "setCardSize"
  | "closeRightPanel"
  | "getFolderViewAssetId"
  | "leaveFolderView"
  | "showActivityTimeline"
  | "hideActivityTimeline"
  | "pauseViewerLoop"
  | "resumeViewerLoop"
>;
let app: Given = standBy;

/** Binds the controls that order and lay out the assets. */
export function initViewUI(given: Given): void {
  app = given;
  initViewSettings(app);
  const sort = byId<HTMLSelectElement>("sort-select");
  if (sort) sort.value = app.getSortBy();
  sort?.addEventListener("change", () => {
    app.setSortBy(sort.value);
    void app.fetchModels(1);
  });
  byId("dup-check-btn")?.addEventListener("click", () => void checkDuplicates());
  const slider = byId<HTMLInputElement>("card-size-slider");
  slider?.addEventListener("input", () => applyCardSize(Number.parseInt(slider.value, 10)));
  byId("view-toggle-btn")?.addEventListener("click", toggleViewMode);
  applyCardSize(app.getCardSize());
  applyViewMode();
}

/** Shows one of the page's main views in the place of the others. */
export function switchView(view: ViewName): void {
  const isLibrary = view === "library";
  const isBrowser = view === "__browser__";
  if (!isBrowser) hideNativeBrowserView();
  byId("app-body")?.classList.toggle("browser-workspace", isBrowser);
  byId("browser-view")?.classList.toggle("active", isBrowser);
  if (isBrowser) void btEnsureInit();
  else showLibrarySidebar();
  if (app.getFolderViewAssetId()) app.leaveFolderView();
  if (!isLibrary) app.closeRightPanel();
  setHidden("add-btn", !isLibrary);
  if (view === "timeline") app.showActivityTimeline();
  else app.hideActivityTimeline();
  if (isLibrary) app.resumeViewerLoop();
  else app.pauseViewerLoop();
}

function hideNativeBrowserView(): void {
  const hidden = desktopBridge()?.browserWorkspace?.command("layout", { visible: false });
  hidden?.catch(() => {}); // what can't be hidden isn't there
}

declare global {
  interface Window {
    toggleViewMode?: typeof toggleViewMode;
  }
}
window.toggleViewMode = toggleViewMode;
