import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import type { Asset, Collection, LibraryFacets, LibraryStats, ScopeSummary } from "../../shell/library-records.ts";
import { libraryStore } from "../../shell/store.ts";
import { showToast } from "../../shell/toast.ts";
import { scrollLibraryToTop } from "../grid/render-library.ts";
import { applyCollapsedGroups } from "../sidebar/sidebar.ts";
import { chooseListed, joinWithoutTwins } from "./listed-assets.ts";
import { buildModelQuery, isNarrowed, LIBRARY_PAGE_SIZE } from "./model-query.ts";

/** The server puts at most this many assets into one answer. */
const MAX_ANSWER_SIZE = 10_000;
const FAILURE_NOTICE_MS = 5000;
/** The server answers with figures that it counted up to this long ago. */
const COUNTS_KEPT_MS = 5000;
/** After a failure, scrolling alone doesn't ask again for this long. */
const READ_ON_PAUSE_MS = 5000;

interface AssetList {
  models?: Asset[];
  total?: number;
  pages?: number;
  summary?: ScopeSummary;
  facets?: LibraryFacets;
}

let app: Pick<
  AppContext,
  | "getCurrentPage"
  | "setCurrentPage"
  | "getActiveView"
  | "getSearchQuery"
  | "getFilterState"
  | "getModels"
  | "setModels"
  | "setCollections"
  | "getTrashModels"
  | "setTrashModels"
  | "getServerTotal"
  | "setServerTotal"
  | "setServerPages"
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
    const library = await readLibrary(pageCount);
    if (!counts()) return;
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
  if (!hasMore() || question !== loaded.question || page === pageUnderWay || Date.now() < readsOnAfter) return;
  pageUnderWay = page;
  try {
    const next = await readPage(app.getCurrentPage() + pageCount);
    if (question !== currentQuestion() || question !== loaded.question || pageCount !== loaded.pageCount) return;
    loaded = { question, pageCount: pageCount + 1 };
    keepModels({ ...next, models: joinWithoutTwins(app.getModels(), next.models ?? []) });
    app.renderLibrary();
  } catch (error) {
    readsOnAfter = Date.now() + READ_ON_PAUSE_MS;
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

/** All that decides which assets are listed, in which order. */
function currentQuestion(): string {
  return `${app.getActiveView().type} ${buildModelQuery(app.getFilterState(), 1)}`;
}

// ---------- reading ----------

async function readLibrary(pageCount: number) {
  const [list, viewed, collections, trash, stats, historyCount] = await Promise.all([
    app.getCurrentPage() === 1 ? readPages(pageCount) : readPage(app.getCurrentPage()),
    readViewedAssets(),
    apiClient.get<Collection[]>("/api/collections"),
    apiClient.get<Asset[]>("/api/trash"),
    readStats(),
    countHistory(),
  ]);
  return { ...list, models: viewed ?? list.models ?? [], collections, trash, stats, historyCount };
}

function readPage(page: number, limit?: number): Promise<AssetList> {
  return apiClient.get<AssetList>(`/api/models?${buildModelQuery(app.getFilterState(), page, limit)}`);
}

/** Reads the first pages in as few requests as the server allows. */
async function readPages(pageCount: number): Promise<AssetList & { models: Asset[] }> {
  const requestCount = Math.ceil((pageCount * LIBRARY_PAGE_SIZE) / MAX_ANSWER_SIZE);
  const limit = Math.ceil(pageCount / requestCount) * LIBRARY_PAGE_SIZE;
  const requests = Array.from({ length: requestCount }, (_, index) => readPage(index + 1, limit));
  const lists = await Promise.all(requests);
  const models = lists.reduce<Asset[]>((joined, list) => joinWithoutTwins(joined, list.models ?? []), []);
  const total = lists[0]?.total ?? 0;
  return { ...lists[0], models, pages: Math.ceil(total / LIBRARY_PAGE_SIZE) || 1 };
}

/** Recently viewed assets may lie anywhere in the library, so they are asked for by their ids. */
async function readViewedAssets(): Promise<Asset[] | null> {
  const ids = app.getBrowseHistory();
  if (app.getActiveView().type !== "history" || ids.length === 0 || isNarrowed(app.getFilterState())) return null;
  try {
    return (await apiClient.post<{ models: Asset[] }>("/api/models/export-resolve", { ids })).models;
  } catch {
    return null; // those among the loaded assets will do
  }
}

async function readStats(): Promise<LibraryStats | null> {
  try {
    return await apiClient.get<LibraryStats>("/api/stats");
  } catch {
    return null; // the sidebar then counts what is loaded
  }
}

async function countHistory(): Promise<number | null> {
  const ids = app.getBrowseHistory();
  if (ids.length === 0) return 0;
  try {
    return (await apiClient.post<{ count: number }>("/api/models/history-count", { ids })).count;
  } catch {
    return null; // see the stats
  }
}

// ---------- keeping and showing ----------

function keepLibrary(library: Awaited<ReturnType<typeof readLibrary>>): void {
  const { total = 0, summary, facets, collections } = library;
  keepModels(library);
  libraryStore.setCollections(collections);
  app.setCollections(collections);
  app.setTrashModels(library.trash);
  app.setServerStats(library.stats);
  app.setScopeSummary(summary ?? { assets: total, files: 0 });
  app.setLibraryFacets(facets);
  app.setHistoryCount(library.historyCount);
}

function keepModels({ models = [], total = 0, pages = 1 }: AssetList): void {
  libraryStore.setModels(models, { total, pages });
  app.setModels(models);
  app.setServerTotal(total);
  app.setServerPages(pages);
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
