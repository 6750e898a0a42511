import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { libraryStore } from "../../shell/store.ts";
import { buildModelQuery } from "../listing/model-query.ts";

const MAX_SEMANTIC_RESULTS = 30;

/** A search that brings its own results, from the moment it is asked. */
interface OwnSearch {
  /** Scope, filters and text: as soon as one of them changes, the results mean nothing any more. */
  question: string;
  results: Asset[] | null;
  /** Asked for again whenever the library has changed. */
  ids?: readonly string[];
}

let app: Pick<
  AppContext,
  | "fetchModels"
  | "renderLibrary"
  | "renderSidebar"
  | "setActiveView"
  | "setServerTotal"
  | "setServerPages"
  | "setCurrentPage"
  | "switchView"
> = standBy;
let ownSearch: OwnSearch | null = null;

export function bindOwnSearch(given: typeof app): void {
  app = given;
  byId("smart-search-hint-dismiss")?.addEventListener("click", dismissSearchOverride);
  libraryStore.on("filters:changed", () => {
    if (ownSearch && ownSearch.question !== currentQuestion()) endOwnSearch();
  });
  libraryStore.on("models:changed", () => {
    if (ownSearch) void readListed(ownSearch);
  });
}

/** The results that a search has put in the place of the loaded assets. */
export function getSearchOverride(): Asset[] | null {
  return ownSearch?.results ?? null;
}

export function isOwnSearchUnderWay(): boolean {
  return ownSearch !== null && ownSearch.results === null;
}

/** From now on the loaded assets are listed again. */
export function endOwnSearch(): void {
  ownSearch = null;
  hideSearchHint();
}

/** Results of a text stay as long as it does; given assets are left by any choice, also of the scope that they stand in. */
export function leaveGivenAssets(): void {
  if (ownSearch?.ids) endOwnSearch();
}

/** Lets the server's language model read the question; without one it is searched like any text. */
export async function runNaturalLanguageSearch(text: string): Promise<void> {
  const search = beginOwnSearch();
  showSearchHint(translate("search.aiThinkingMsg"));
  try {
    const answer = await apiClient.post<NaturalLanguageAnswer>("/api/search/nl", { q: text });
    if (search !== ownSearch) return;
    const results = answer.models ?? answer.results ?? [];
    showResults(search, results, answer.count);
    showSearchHint(translate("search.aiUnderstood", describeUnderstanding(answer.parsed_params) || text));
  } catch {
    if (search !== ownSearch) return;
    endOwnSearch();
    await app.fetchModels(1);
  }
}

/** Looks for what means the same where no asset has the words. */
export async function runSemanticSupplement(text: string): Promise<void> {
  const search = beginOwnSearch();
  const query = new URLSearchParams({ q: text, limit: String(MAX_SEMANTIC_RESULTS) });
  const answer = await apiClient.get<SemanticAnswer>(`/api/search/semantic?${query}`).catch(() => null);
  if (search !== ownSearch) return;
  if (!answer?.results) {
    endOwnSearch(); // it was only an attempt to find more
    return;
  }
  const { results, count } = answer;
  showResults(search, results, count);
  showSearchHint(translate("search.semanticSupplementMsg", count ?? results.length));
}

/** Lists these assets, with the reason above them. Those that are deleted meanwhile leave the list. */
export async function listAssets(ids: readonly string[], reason: string): Promise<void> {
  app.switchView("library");
  app.setActiveView({ type: "all", id: null });
  app.renderSidebar();
  const search = beginOwnSearch(ids);
  await readListed(search);
  if (search === ownSearch) showSearchHint(reason);
}

async function readListed(search: OwnSearch): Promise<void> {
  const { ids } = search;
  if (!ids) return;
  const isWanted = ({ id }: Asset) => ids.includes(id);
  const results = await apiClient.post<{ models: Asset[] }>("/api/models/export-resolve", { ids }).then(
    ({ models }) => models,
    () => libraryStore.models.filter(isWanted), // a browser on another computer may not ask that
  );
  if (search === ownSearch) showResults(search, results);
}

interface NaturalLanguageAnswer {
  models?: Asset[];
  results?: Asset[];
  count?: number;
  parsed_params?: Record<string, unknown>;
}

interface SemanticAnswer {
  results?: Asset[];
  count?: number;
}

function beginOwnSearch(ids?: readonly string[]): OwnSearch {
  ownSearch = { question: currentQuestion(), results: null, ids };
  return ownSearch;
}

function showResults(search: OwnSearch, results: Asset[], count = results.length): void {
  search.results = results;
  app.setServerTotal(count);
  app.setServerPages(1);
  app.setCurrentPage(1);
  app.renderLibrary();
}

/** rating=4, source="web" */
function describeUnderstanding(parameters: Record<string, unknown> = {}): string {
  return Object.entries(parameters)
    .filter(([, value]) => value !== null && value !== undefined && value !== "")
    .map(([name, value]) => `${name}=${JSON.stringify(value)}`)
    .join(", ");
}

function currentQuestion(): string {
  const query = buildModelQuery(libraryStore.filters, 1);
  query.delete("sort"); // results have an order of their own
  return `${libraryStore.filters.scope.type} ${query}`;
}

function showSearchHint(text: string): void {
  const hint = byId("smart-search-hint");
  const line = byId("smart-search-hint-text");
  if (!hint || !line) return;
  line.textContent = text;
  line.title = text;
  hint.hidden = false;
}

function hideSearchHint(): void {
  setHidden("smart-search-hint", true);
}

/** Goes back to what the plain text finds. */
function dismissSearchOverride(): void {
  const wasSearching = ownSearch !== null;
  endOwnSearch();
  if (wasSearching) void app.fetchModels(1);
}
