import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { LibraryScope } from "../../shell/assets/library-filter-state.ts";
import type { Collection } from "../../shell/assets/library-records.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { grouped } from "../../texts/wording.ts";
import { colorLabels } from "../marks/color-labels.ts";
import { leaveGivenAssets } from "../search/own-search.ts";
import { applyViewSettings, currentViewSettings, loadViewSettings, saveViewSettings } from "../view/view-settings.ts";
import { foldedProjects, toggleProject } from "./folding.ts";
import { type ProjectRow, projectRows } from "./project-tree.ts";
import { countFixedScopes, countProject, countSmartView } from "./scope-counts.ts";
import { keyOfScope, scopeOfKey } from "./scope-keys.ts";
import { bindSidebarDrops } from "./sidebar-drops.ts";
import { createRow, showRows } from "./sidebar-rows.ts";
import { tagIcon } from "./tag-icon.ts";

/** Without a filter only tags that say something about several assets are listed, and not too many. */
const MIN_TAG_COUNT = 2;
const MAX_TAGS = 12;

type Given = Pick<
  AppContext,
  | "getModels"
  | "getCollections"
  | "getTrashModels"
  | "getServerStats"
  | "getBrowseHistory"
  | "getHistoryCount"
  | "getActiveView"
  | "setActiveView"
  | "getSelectedIds"
  | "deselect"
  | "switchView"
  | "fetchModels"
  | "importDroppedItems"
  | "openCollectionMenu"
  | "openSmartFolderMenu"
  | "openTagMenu"
>;
let app: Given = standBy;
let filter = "";

export function initSidebar(given: Given): void {
  app = given;
  const sidebar = byId("sidebar");
  sidebar?.addEventListener("click", chooseRow);
  sidebar?.addEventListener("contextmenu", openRowMenu);
  byId("sidebar-projects-list")?.addEventListener("keydown", foldByKey);
  byId<HTMLInputElement>("sb-filter-input")?.addEventListener("input", (event) => {
    filter = (event.target as HTMLInputElement).value.trim().toLowerCase();
    renderSidebar();
  });
  // The boot announces the language too, before there is anything to count.
  onLanguageChanged(() => app.getServerStats() && renderSidebar());
  bindSidebarDrops(app);
}

/** Shows the counts, projects, smart views, tags and colours, and where the reader is. */
export function renderSidebar(): void {
  const counts = countFixedScopes(app);
  for (const [type, count] of Object.entries(counts)) {
    const element = document.querySelector(`#sidebar .sb-item[data-key="${type}"] .count`);
    if (element) element.textContent = grouped(count);
  }
  showInboxBadge(counts.inbox);
  renderProjects();
  renderSmartViews();
  renderTags();
  renderColorSwatches();
  highlightActiveItem();
}

/** Goes to another part of the library. Every project remembers how it was looked at. */
export function setScope(scope: LibraryScope): void {
  leaveGivenAssets();
  const left = app.getActiveView();
  if (left.type === "project" && left.id) saveViewSettings(left.id, currentViewSettings());
  app.setActiveView(scope);
  if (scope.type === "project" && scope.id) applyViewSettings(loadViewSettings(scope.id));
}

/** Marks the row that stands for the present scope. */
function highlightActiveItem(): void {
  const key = keyOfScope(app.getActiveView());
  for (const row of document.querySelectorAll<HTMLElement>("#sb-library-panel [data-key]")) {
    const isActive = row.dataset.key === key;
    row.classList.toggle("active", isActive);
    if (isActive) row.setAttribute("aria-current", "true");
    else row.removeAttribute("aria-current");
  }
}

function renderProjects(): void {
  const list = byId("sidebar-projects-list");
  if (!list) return;
  const rows = projectRows(app.getCollections(), { filter, folded: foldedProjects });
  const counted = rows.map((row) => ({ ...row, count: countProject(row.project, app) }));
  showRows(list, counted, drawProject);
}

function drawProject({ project, count, ...tree }: ProjectRow & { count: number }): HTMLElement {
  const { id, name, color, pinned } = project;
  const title = translate("sidebar.importDropTarget", name);
  const dot = el("i", { className: "dot" });
  if (color) dot.style.setProperty("--c", color);
  const row = createRow({ key: id, name, count, title, tree, isPinned: Boolean(pinned) }, dot);
  row.draggable = true;
  row.dataset.importTarget = "collection";
  return row;
}

function renderSmartViews(): void {
  const list = byId("sidebar-smart-list");
  if (!list) return;
  const views = app.getCollections().filter(({ type, name }) => type === "smart" && matchesFilter(name));
  const rows = views.map((view) => ({ key: view.id, name: view.name, count: countSmartView(view, app) }));
  showRows(list, rows, (row) => createRow(row, icon("star")));
}

function renderTags(): void {
  const list = byId("sidebar-tags-list");
  const known = app.getServerStats()?.tags;
  if (!list || !known) return; // the last tags stay when the figures can't be read
  const tags = filter
    ? known.filter(({ tag }) => matchesFilter(tag))
    : known.filter(({ cnt }) => cnt >= MIN_TAG_COUNT).slice(0, MAX_TAGS);
  setHidden("sb-tags-group", tags.length === 0);
  showRows(list, tags, ({ tag, cnt }) => createRow({ key: `tag:${tag}`, name: tag, count: cnt }, tagIcon(tag)));
}

function renderColorSwatches(): void {
  const list = byId("sidebar-colors");
  if (!list) return;
  showRows(list, colorLabels, ({ key, hex, textKey }) => {
    const title = translate(textKey);
    const style = `--c:${hex}`;
    return el("button", { type: "button", className: "swatch", title, style, "data-key": `color:${key}` });
  });
}

function showInboxBadge(count: number): void {
  const badge = byId("sb-inbox-badge");
  if (!badge) return;
  badge.textContent = grouped(count);
  badge.hidden = count === 0;
}

function matchesFilter(name: string): boolean {
  return name.toLowerCase().includes(filter);
}

function findCollection(id: string): Collection | undefined {
  return app.getCollections().find((collection) => collection.id === id);
}

function chooseRow(event: MouseEvent): void {
  const target = event.target as Element;
  const row = target.closest<HTMLElement>("[data-key]");
  const scope = row && scopeOfKey(row.dataset.key ?? "", app.getCollections());
  if (!row || !scope) return;
  if (target.closest(".twist")?.firstElementChild) {
    foldProject(row);
    return;
  }
  const isChosenColor = scope.type === "color" && row.classList.contains("active");
  goTo(isChosenColor ? { type: "all", id: null } : scope);
}

function goTo(scope: LibraryScope): void {
  app.switchView("library");
  setScope(scope);
  renderSidebar();
  void app.fetchModels(1);
}

function foldProject(row: HTMLElement): void {
  toggleProject(row.dataset.key ?? "");
  renderSidebar();
}

/** The arrow that folds a project can't have the focus, since it lies in the project's own button. */
function foldByKey(event: KeyboardEvent): void {
  const row = (event.target as Element).closest<HTMLElement>("[aria-expanded]");
  const opens = event.key === "ArrowRight";
  if (!row || event.altKey || (!opens && event.key !== "ArrowLeft")) return;
  event.preventDefault();
  if ((row.getAttribute("aria-expanded") === "true") !== opens) foldProject(row);
}

function openRowMenu(event: MouseEvent): void {
  const row = (event.target as Element).closest<HTMLElement>(".sb-item[data-key]");
  const scope = row && scopeOfKey(row.dataset.key ?? "", app.getCollections());
  const collection = findCollection(scope?.id ?? "");
  if (scope?.type === "tag" && scope.id) app.openTagMenu(event, scope.id);
  else if (scope?.type === "project" && collection) app.openCollectionMenu(event, collection);
  else if (scope?.type === "smart" && collection) app.openSmartFolderMenu(event, collection);
}
