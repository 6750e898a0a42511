import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { topLayer } from "../../shell/layers.ts";
import type { Asset } from "../../shell/library-records.ts";
import { matchesShortcut } from "../../shell/shortcut-registry.ts";
import { libraryStore } from "../../shell/store.ts";
import { buildModelQuery } from "../listing/model-query.ts";
import { isNaturalLanguageQuery } from "./natural-language.ts";
import { bindSearchEventRefresh } from "./search-events.ts";

const TYPING_PAUSE_MS = 300;
/** A question costs more than a word, so it waits until it is more likely to be finished. */
const QUESTION_PAUSE_MS = 550;
const MAX_SEMANTIC_RESULTS = 30;

/** A search that brings its own results, from the moment it is asked. */
interface OwnSearch {
  /** Scope, filters and text: as soon as one of them changes, the results mean nothing any more. */
  question: string;
  results: Asset[] | null;
}

let app: Pick<
  AppContext,
  | "fetchModels"
  | "renderLibrary"
  | "renderSidebar"
  | "setCollections"
  | "getServerTotal"
  | "setServerTotal"
  | "setServerPages"
  | "setCurrentPage"
  | "getSearchQuery"
  | "setSearchQuery"
> = standBy;
let ownSearch: OwnSearch | null = null;
/** What stands in the box, as it was typed. */
let currentText = "";
let pendingRun: ReturnType<typeof setTimeout> | undefined;

export function initSearch(given: typeof app): void {
  app = given;
  bindSearchEventRefresh(app);
  bindSearchInput();
  libraryStore.on("filters:changed", () => {
    if (ownSearch && ownSearch.question !== currentQuestion()) endOwnSearch();
  });
}

/** The results that a search has put in the place of the loaded assets. */
export function getSearchOverride(): Asset[] | null {
  return ownSearch?.results ?? null;
}

/** Brings the search box in line with the search, unless somebody is typing there. */
export function showSearchText(): void {
  const box = searchBox();
  const text = app.getSearchQuery();
  if (box && box !== document.activeElement && box.value !== text) box.value = text;
  showClearButton();
}

// ---------- searching ----------

async function runSearch(text: string): Promise<void> {
  if (text !== currentText) return;
  if (isNaturalLanguageQuery(text)) {
    await runNaturalLanguageSearch(text);
    return;
  }
  await app.fetchModels(1);
  if (text.trim() && text === currentText && app.getServerTotal() === 0) await runSemanticSupplement(text);
}

/** Lets the server's language model read the question; without one it is searched like any text. */
async function runNaturalLanguageSearch(text: string): Promise<void> {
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
async function runSemanticSupplement(text: string): Promise<void> {
  const search = beginOwnSearch();
  const query = new URLSearchParams({ q: text, limit: String(MAX_SEMANTIC_RESULTS) });
  try {
    const { results, count } = await apiClient.get<SemanticAnswer>(`/api/search/semantic?${query}`);
    if (!results || search !== ownSearch) return;
    showResults(search, results, count);
    showSearchHint(translate("search.semanticSupplementMsg", count ?? results.length));
  } catch {
    // It was only an attempt to find more.
  }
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

function beginOwnSearch(): OwnSearch {
  ownSearch = { question: currentQuestion(), results: null };
  return ownSearch;
}

function endOwnSearch(): void {
  ownSearch = null;
  hideSearchHint();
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

// ---------- the hint above the cards ----------

function showSearchHint(text: string): void {
  const hint = byId("smart-search-hint");
  const line = byId("smart-search-hint-text");
  if (!hint || !line) return;
  line.textContent = text;
  line.title = text;
  hint.hidden = false;
}

function hideSearchHint(): void {
  const hint = byId("smart-search-hint");
  if (hint) hint.hidden = true;
}

/** Goes back to what the plain text finds. */
function dismissSearchOverride(): void {
  const wasSearching = ownSearch !== null;
  endOwnSearch();
  if (wasSearching) void app.fetchModels(1);
}

// ---------- the search box ----------

function bindSearchInput(): void {
  const box = searchBox();
  if (!box) return;
  box.addEventListener("input", ({ isComposing }) => {
    if (!isComposing) typeText(box.value);
  });
  box.addEventListener("compositionend", () => typeText(box.value)); // only now are the characters there
  box.addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.isComposing) return;
    event.preventDefault();
    if (box.value) clearSearch();
    box.blur();
  });
  byId("inline-search-clear")?.addEventListener("click", () => {
    clearSearch();
    box.focus();
  });
  byId("smart-search-hint-dismiss")?.addEventListener("click", dismissSearchOverride);
  document.addEventListener("keydown", (event) => {
    if (event.defaultPrevented || topLayer() || !matchesShortcut(event, "focusSearch")) return;
    event.preventDefault();
    box.focus();
    box.select();
  });
}

function typeText(text: string): void {
  currentText = text;
  app.setSearchQuery(text);
  showClearButton();
  endOwnSearch();
  clearTimeout(pendingRun);
  const pauseMs = isNaturalLanguageQuery(text) ? QUESTION_PAUSE_MS : TYPING_PAUSE_MS;
  pendingRun = setTimeout(() => void runSearch(text), pauseMs);
}

function clearSearch(): void {
  const box = searchBox();
  if (box) box.value = "";
  currentText = "";
  clearTimeout(pendingRun);
  app.setSearchQuery("");
  showClearButton();
  endOwnSearch();
  void app.fetchModels(1);
}

function showClearButton(): void {
  const clear = byId("inline-search-clear");
  if (clear) clear.hidden = app.getSearchQuery() === "";
}

function searchBox(): HTMLInputElement | null {
  return byId<HTMLInputElement>("inline-search-input");
}
