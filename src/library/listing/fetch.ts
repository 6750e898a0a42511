import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { LibraryScope } from "../../shell/assets/library-filter-state.ts";
import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { showToast } from "../../shell/toast.ts";
import { scrollLibraryToTop } from "../grid/render-library.ts";
import { applyCollapsedGroups } from "../sidebar/folding.ts";
import { chooseListed, joinWithoutTwins } from "./listed-assets.ts";
import { buildModelQuery, LIBRARY_PAGE_SIZE } from "./model-query.ts";
import { type AssetList, readLibrary, readPage, readStats } from "./read-library.ts";

const FAILURE_NOTICE_MS = 5000;
/** The server answers with figures that it counted up to this long ago. */
const COUNTS_KEPT_MS = 5000;
/** After a failure, scrolling alone doesn't ask again for this long. */
const READ_ON_PAUSE_MS = 5000;

let app: Pick<
  AppContext,
  | "getCurrentPage"
  | "setCurrentPage"
  | "getActiveView"
  | "setActiveView"
  | "getSearchQuery"
  | "getFilterState"
  | "getModels"
  | "setModels"
  | "setCollections"
  | "getTrashModels"
  | "setTrashModels"
  | "getServerTotal"
  | "setServerStats"
  | "setScopeSummary"
  | "setLibraryFacets"
  | "setHistoryCount"
  | "getBrowseHistory"
  | "getSelectedIds"
  | "getSearchOverride"
  | "renderTagBar"
  | "renderSidebar"
  | "renderLibrary"
> = standBy;

const answers = createLateAnswerGuard();
/** What the loaded assets were asked for with, and how many pages of them have been read. */
let loaded = { question: "", pageCount: 0 };
let pageUnderWay = "";
let readsOnAfter = 0;
let countsTimer: ReturnType<typeof setTimeout> | undefined;

export function initFetch(given: typeof app): void {
  app = given;
}

/** The assets that the grid lists, in their order. */
export function sortedFiltered(): Asset[] {
  return app.getSearchOverride() ?? chooseListed(app);
}

/**
 * Reads the library again and shows it. With a page the list starts anew there; without one as much of it is read as
 * was there before, and the reader keeps their place. Reports its own failures.
 */
export async function fetchModels(page?: number): Promise<void> {
  if (page !== undefined && page !== app.getCurrentPage()) {
    app.getSelectedIds().clear();
    app.setCurrentPage(page);
  }
  const question = currentQuestion();
  const isSameList = page === undefined && question === loaded.question;
  const pageCount = isSameList ? loaded.pageCount : 1;
  const isNewest = answers.ask();
  const counts = () => question === currentQuestion() && isNewest();
  try {
    const library = await readLibrary(app, pageCount);
    if (!counts()) return;
    if (isWithoutCollection(app.getActiveView(), library.collections)) {
      app.setActiveView({ type: "all", id: null });
      await fetchModels(1);
      return;
    }
    // What was read on meanwhile stays.
    const rest = isSameList && loaded.pageCount > pageCount ? app.getModels().slice(pageCount * LIBRARY_PAGE_SIZE) : [];
    if (rest.length === 0) loaded = { question, pageCount };
    keepLibrary({ ...library, models: joinWithoutTwins(library.models, rest) });
    if (!isSameList) scrollLibraryToTop();
    showLoadError("");
    redraw();
    clearTimeout(countsTimer);
    countsTimer = setTimeout(() => void refreshCounts(), COUNTS_KEPT_MS);
  } catch (error) {
    if (counts()) reportFailure(error);
  }
}

/** Another window, or the assistant, may have deleted the project that is shown here. */
function isWithoutCollection({ type, id }: LibraryScope, collections: readonly Collection[]): boolean {
  return (type === "project" || type === "smart") && !collections.some((collection) => collection.id === id);
}

/** What has changed just before the library was read may be missing in the figures that came with it. */
async function refreshCounts(): Promise<void> {
  const stats = await readStats();
  if (!stats) return;
  app.setServerStats(stats);
  redraw();
}

/** Reads the next page of the listed assets and adds it to them; for a list whose end comes into view. */
export async function readOn(): Promise<void> {
  const question = currentQuestion();
  const { pageCount } = loaded;
  const page = `${question} ${pageCount}`;
  if (!hasMore() || question !== loaded.question || page === pageUnderWay || performance.now() < readsOnAfter) return;
  pageUnderWay = page;
  try {
    const next = await readPage(app.getFilterState(), app.getCurrentPage() + pageCount);
    if (question !== currentQuestion() || question !== loaded.question || pageCount !== loaded.pageCount) return;
    loaded = { question, pageCount: pageCount + 1 };
    keepModels({ ...next, models: joinWithoutTwins(app.getModels(), next.models ?? []) });
    app.renderLibrary();
  } catch (error) {
    readsOnAfter = performance.now() + READ_ON_PAUSE_MS;
    console.error("fetchModels error:", error);
    showToast(translate("fetchModule.dataLoadFailedMsg"), "error", FAILURE_NOTICE_MS);
  } finally {
    if (pageUnderWay === page) pageUnderWay = "";
  }
}

/** Trash, history and search results are always there as a whole. */
function hasMore(): boolean {
  const { type } = app.getActiveView();
  if (app.getSearchOverride() || type === "trash" || type === "history") return false;
  return (app.getCurrentPage() - 1 + loaded.pageCount) * LIBRARY_PAGE_SIZE < app.getServerTotal();
}

/** Whether the loaded assets, or the results in their place, answer what is asked for now. */
export function isListCurrent(): boolean {
  return !loaded.question || app.getSearchOverride() !== null || loaded.question === currentQuestion();
}

/** All that decides which assets are listed, in which order. */
export function currentQuestion(): string {
  return `${app.getActiveView().type} ${buildModelQuery(app.getFilterState(), 1)}`;
}

function keepLibrary(library: Awaited<ReturnType<typeof readLibrary>>): void {
  const { total = 0, summary, facets, collections } = library;
  keepModels(library);
  app.setCollections(collections);
  app.setTrashModels(library.trash);
  app.setServerStats(library.stats);
  app.setScopeSummary(summary ?? { assets: total, files: 0 });
  app.setLibraryFacets(facets);
  app.setHistoryCount(library.historyCount);
}

function keepModels({ models = [], total = 0, pages = 1 }: AssetList): void {
  app.setModels(models, { total, pages });
}

function redraw(): void {
  app.renderTagBar();
  app.renderSidebar();
  applyCollapsedGroups();
  app.renderLibrary();
}

/** The last grid stays, with the reason above it. */
function reportFailure(error: unknown): void {
  console.error("fetchModels error:", error);
  showLoadError(translate("fetchModule.loadFailedPrefix") + errorMessage(error));
  showToast(translate("fetchModule.dataLoadFailedMsg"), "error", FAILURE_NOTICE_MS);
}

function showLoadError(message: string): void {
  const line = byId("library-load-error");
  if (!line) return;
  line.textContent = message;
  line.title = message;
  line.hidden = message === "";
}
