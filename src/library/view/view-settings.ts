import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { ViewMode } from "../../shell/assets/library-filter-state.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { iconSvg } from "../../shell/icons.ts";
import { readStoredJson, writeStoredJson } from "../../shell/page-storage.ts";

/** How the assets are ordered and shown. */
interface ViewSettings {
  sortBy: string;
  /** Pixels. */
  cardSize: number;
  viewMode: ViewMode;
}

const defaultViewSettings: ViewSettings = { sortBy: "addedAt_desc", cardSize: 180, viewMode: "grid" };

const MODES = {
  grid: { icon: "layout-grid", switchText: "viewUi.switchToListView" },
  list: { icon: "list", switchText: "viewUi.switchToGridView" },
} as const satisfies Record<ViewMode, unknown>;

let app: Pick<AppContext, "getSortBy" | "setSortBy" | "getViewMode" | "setViewMode" | "getCardSize" | "setCardSize"> =
  standBy;

export function initViewSettings(given: typeof app): void {
  app = given;
}

/** Every project keeps settings of its own; what it has none for is as usual. */
export function loadViewSettings(projectId: string): ViewSettings {
  const stored = readStoredJson(`qv-view-${projectId}`);
  return { ...defaultViewSettings, ...(stored && typeof stored === "object" ? stored : {}) };
}

export function saveViewSettings(projectId: string, settings: ViewSettings): void {
  writeStoredJson(`qv-view-${projectId}`, settings);
}

export function currentViewSettings(): ViewSettings {
  return { sortBy: app.getSortBy(), cardSize: app.getCardSize(), viewMode: app.getViewMode() };
}

export function applyViewSettings({ sortBy, cardSize, viewMode }: Partial<ViewSettings>): void {
  if (sortBy) applySort(sortBy);
  if (cardSize) applyCardSize(cardSize);
  if (viewMode) {
    app.setViewMode(viewMode);
    applyViewMode();
  }
}

export function applySort(sortBy: string): void {
  app.setSortBy(sortBy);
  const select = byId<HTMLSelectElement>("sort-select");
  if (select) select.value = sortBy;
}

export function applyCardSize(sizePx: number): void {
  app.setCardSize(sizePx);
  const slider = byId<HTMLInputElement>("card-size-slider");
  if (slider) slider.value = String(sizePx);
  document.documentElement.style.setProperty("--card-size", `${sizePx}px`);
}

export function toggleViewMode(): void {
  app.setViewMode(app.getViewMode() === "list" ? "grid" : "list");
  applyViewMode();
}

/** Lays the cards out as a grid or as rows; the button shows what they are and says what it makes of them. */
export function applyViewMode(): void {
  const mode = app.getViewMode();
  byId("card-grid")?.classList.toggle("list", mode === "list");
  const button = byId("view-toggle-btn");
  if (!button) return;
  const { icon, switchText } = MODES[mode];
  button.dataset.icon = icon;
  button.innerHTML = iconSvg(icon);
  button.dataset.i18nTitle = switchText;
  button.title = translate(switchText);
}
