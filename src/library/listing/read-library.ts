import type { LibraryFacets, LibraryStats, ScopeSummary } from "../../../common/library-figures.ts";
import { apiClient } from "../../shell/api.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { LibraryFilters } from "../../shell/assets/library-filter-state.ts";
import type { Asset, Collection } from "../../shell/assets/library-records.ts";
import { joinWithoutTwins } from "./listed-assets.ts";
import { buildModelQuery, isNarrowed, LIBRARY_PAGE_SIZE } from "./model-query.ts";

/** One page of assets, or several of them joined. */
export interface AssetList {
  models?: Asset[];
  total?: number;
  pages?: number;
  summary?: ScopeSummary;
  facets?: LibraryFacets;
}

/** Where the reader is in the library. */
type View = Pick<AppContext, "getCurrentPage" | "getActiveView" | "getFilterState" | "getBrowseHistory">;

/** The server puts at most this many assets into one answer. */
const MAX_ANSWER_SIZE = 10_000;

/** Reads all that the library view shows. The first page comes with those that follow it, up to the given count. */
export async function readLibrary(view: View, pageCount: number) {
  const page = view.getCurrentPage();
  const filters = view.getFilterState();
  const [list, viewed, collections, trash, stats, historyCount] = await Promise.all([
    page === 1 ? readPages(filters, pageCount) : readPage(filters, page),
    readViewedAssets(view),
    apiClient.get<Collection[]>("/api/collections"),
    apiClient.get<Asset[]>("/api/trash"),
    readStats(),
    countHistory(view.getBrowseHistory()),
  ]);
  return { ...list, models: viewed ?? list.models ?? [], collections, trash, stats, historyCount };
}

export function readPage(filters: LibraryFilters, page: number, limit?: number): Promise<AssetList> {
  return apiClient.get<AssetList>(`/api/models?${buildModelQuery(filters, page, limit)}`);
}

export async function readStats(): Promise<LibraryStats | null> {
  try {
    return await apiClient.get<LibraryStats>("/api/stats");
  } catch {
    return null; // the sidebar then counts what is loaded
  }
}

/** Reads the first pages in as few requests as the server allows. */
async function readPages(filters: LibraryFilters, pageCount: number): Promise<AssetList> {
  const requestCount = Math.ceil((pageCount * LIBRARY_PAGE_SIZE) / MAX_ANSWER_SIZE);
  const limit = Math.ceil(pageCount / requestCount) * LIBRARY_PAGE_SIZE;
  const requests = Array.from({ length: requestCount }, (_, index) => readPage(filters, index + 1, limit));
  const lists = await Promise.all(requests);
  const models = lists.reduce<Asset[]>((joined, list) => joinWithoutTwins(joined, list.models ?? []), []);
  const total = lists[0]?.total ?? 0;
  return { ...lists[0], models, pages: Math.ceil(total / LIBRARY_PAGE_SIZE) || 1 };
}

/** Recently viewed assets may lie anywhere in the library, so they are asked for by their ids. */
async function readViewedAssets({ getActiveView, getFilterState, getBrowseHistory }: View): Promise<Asset[] | null> {
  const ids = getBrowseHistory();
  if (getActiveView().type !== "history" || ids.length === 0 || isNarrowed(getFilterState())) return null;
  try {
    return (await apiClient.post<{ models: Asset[] }>("/api/models/export-resolve", { ids })).models;
  } catch {
    return null; // those among the loaded assets will do
  }
}

async function countHistory(ids: readonly string[]): Promise<number | null> {
  if (ids.length === 0) return 0;
  try {
    return (await apiClient.post<{ count: number }>("/api/models/history-count", { ids })).count;
  } catch {
    return null; // see the stats
  }
}
