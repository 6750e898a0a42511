/*
 * Builds the one context record through which modules reach the library's state and each other's
 * actions. Part of the state lives in a closure here, the rest in the library store, and the
 * accessors hide which is which. They read at the moment of the call, so a caller that holds a
 * getter still sees the latest value, while a value it has kept may be out of date.
 */
import type { LibraryStats } from "../../common/library-figures.ts";
import type { ActionAliases, AppContext, SharedActions, SharedState } from "./app-context.ts";
import { byId } from "./element.ts";
import { readStoredJson } from "./page-storage.ts";
import type { LibraryStore } from "./store.ts";

const MAX_HISTORY = 200;

/** Joins the shared state and what the modules offer one another into the record that the initialisers are handed. */
export function createAppContext(store: LibraryStore, actions: SharedActions): AppContext {
  // Second names for the same functions. They are copied once, so replacing an action on the given
  // object later changes neither name in the context.
  const aliases: ActionAliases = {
    refreshLibrary: actions.fetchModels,
    onCoverDone: actions.fetchModels,
    reopenDetail: actions.openDetail,
    getSortedFiltered: actions.sortedFiltered,
  };
  // On equal names the later spread wins: state accessors over aliases, aliases over actions.
  return { ...actions, ...aliases, ...createSharedState(store) };
}

/** What the library store doesn't keep is kept here, and reached by these accessors only. */
function createSharedState(store: LibraryStore): SharedState {
  const state = {
    currentModelId: null as string | null,
    browseHistory: storedHistory(),
    serverStats: null as LibraryStats | null,
    scopeSummary: { assets: 0, files: 0 },
    historyCount: null as number | null,
    lastClickedId: null as string | null,
  };
  // The type of the value follows from the name: setter("historyCount") takes a number or null and
  // nothing else.
  const setter =
    <Name extends keyof typeof state>(name: Name) =>
    (value: (typeof state)[Name]) => {
      state[name] = value;
    };
  return {
    getCurrentModelId: () => state.currentModelId,
    setCurrentModelId: setter("currentModelId"),
    getBrowseHistory: () => state.browseHistory,
    setBrowseHistory: setter("browseHistory"),
    getServerStats: () => state.serverStats,
    setServerStats: setter("serverStats"),
    getScopeSummary: () => state.scopeSummary,
    setScopeSummary: setter("scopeSummary"),
    getHistoryCount: () => state.historyCount,
    setHistoryCount: setter("historyCount"),
    getLastClickedId: () => state.lastClickedId,
    setLastClickedId: setter("lastClickedId"),

    getModels: () => store.models,
    setModels: (models, counts) => store.setModels(models, counts),
    getCollections: () => store.collections,
    setCollections: (collections) => store.setCollections(collections),
    getTrashModels: () => store.trashModels,
    setTrashModels: (models) => {
      store.trashModels = models;
    },
    getTrashLength: () => store.trashModels.length,
    getServerTotal: () => store.serverTotal,
    setServerTotal: (total) => {
      store.serverTotal = total;
    },
    getServerPages: () => store.serverPages,
    setServerPages: (pages) => {
      store.serverPages = pages;
    },
    getFilterState: () => store.filters,
    getCurrentPage: () => store.filters.page,
    // The page is the very thing being set, so the merge is told not to reset it.
    setCurrentPage: (page) => store.setFilter({ page }, { resetPage: false }),
    getSortBy: () => store.filters.sortBy,
    setSortBy: (sortBy) => store.setFilter({ sortBy }),
    getActiveView: () => store.filters.scope,
    setActiveView: (scope) => store.setFilter({ scope }),
    getSearchQuery: () => store.filters.query,
    setSearchQuery: (query) => store.setFilter({ query }),
    getViewMode: () => store.filters.viewMode,
    // The store copies the mode into its filters as well, and that is where getViewMode reads it.
    setViewMode: (mode) => store.setView({ mode }),
    getCardSize: () => store.view.cardSize,
    setCardSize: (cardSize) => store.setView({ cardSize }),
    setLibraryFacets: (facets) => store.setLibraryFacets(facets),
    getSelectedIds: () => store.selectedIds,
    // Read from the class on the page, not from a field; a page without that element counts as
    // closed.
    isRpOpen: () => byId("app-body")?.classList.contains("rp-open") ?? false,
  };
}

function storedHistory(): string[] {
  const stored = readStoredJson("qb_history");
  // Filtering comes before cutting, so broken entries take no places: of 250 entries with 30 that
  // aren't strings, 220 remain and the first 200 are kept. Anything but an array, such as the null
  // of an empty storage, gives an empty history.
  return Array.isArray(stored) ? stored.filter((id) => typeof id === "string").slice(0, MAX_HISTORY) : [];
}
