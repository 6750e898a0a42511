/*
 * Holds the state behind the library view and tells listeners when it changes. The usual path is a
 * method that first changes the fields and then emits an event; listeners get little or no detail
 * and read the new state from the store itself. View mode and card size also go to the page
 * storage and are read back when the module loads. The mode stands both in the view and in the
 * filters, and setView is what carries it from one to the other.
 */
import type { LibraryFacets } from "../../common/library-figures.ts";
import {
  type LibraryFilters,
  mergeLibraryFilters,
  normalizeLibraryFilters,
  type ViewMode,
} from "./assets/library-filter-state.ts";
import type { Asset, Collection } from "./assets/library-records.ts";
import { readStored, writeStored } from "./page-storage.ts";

/** One row of the activity list. */
export interface ActivityEntry {
  id: string;
  type: "job" | "agent";
  label: string;
  status: "running" | "done" | "error";
  /** Epoch milliseconds. */
  startedAt: number;
  detail?: string;
}

interface LibraryView {
  mode: string;
  /** Pixels. */
  cardSize: number;
  sidebarSection: string;
}

/** What the store announces, and with which detail. */
export interface StoreEvents {
  "models:changed": undefined;
  "model:updated": { id: string };
  "collections:changed": undefined;
  "filters:changed": undefined;
  "facets:changed": undefined;
  "view:changed": undefined;
  "selection:changed": undefined;
  "activity:changed": undefined;
}

const MAX_ACTIVITIES = 50;

/**
 * Read once, when the module loads; every store made later starts from this mode.
 */
const storedMode = readStored("qb_view_mode") || "grid";
const defaultFilters = normalizeLibraryFilters({ viewMode: storedMode });
/**
 * A missing or unreadable size parses to NaN and becomes 180, as does a stored 0; "240" gives 240.
 */
const defaultView: LibraryView = {
  mode: storedMode,
  cardSize: Number.parseInt(readStored("qb_card_size") ?? "", 10) || 180,
  sidebarSection: "all",
};
/**
 * A function and not a constant, so that no two holders share the same arrays.
 */
const noFacets = (): LibraryFacets => ({ assetTypes: [], fileFormats: [], fileStates: [], sources: [] });

/** The state of the library view; every change is announced as an event. */
export class LibraryStore extends EventTarget {
  models: Asset[] = [];
  collections: Collection[] = [];
  trashModels: Asset[] = [];
  filters: LibraryFilters = normalizeLibraryFilters(defaultFilters);
  view: LibraryView = { ...defaultView };
  /** This very set is shared by every module that works with the selection. */
  readonly selectedIds = new Set<string>();
  agentActivities: ActivityEntry[] = [];
  serverTotal = 0;
  serverPages = 1;
  libraryFacets: LibraryFacets = noFacets();

  /**
   * Without counts, the total and the page number of the last answer stay as they are.
   */
  setModels(models: Asset[], counts?: { total: number; pages: number }): void {
    this.models = models;
    if (counts) {
      this.serverTotal = counts.total;
      this.serverPages = counts.pages;
    }
    this.emit("models:changed");
  }

  setLibraryFacets(facets: LibraryFacets | null | undefined): void {
    this.libraryFacets = facets ?? noFacets();
    this.emit("facets:changed");
  }

  /**
   * Changes the loaded record in place, so whoever holds that object sees the patch too. An id
   * that isn't loaded changes and announces nothing.
   */
  patchModel(id: string, patch: Partial<Asset>): void {
    const model = this.models.find((candidate) => candidate.id === id);
    if (!model) return;
    Object.assign(model, patch);
    this.emit("model:updated", { id });
  }

  /**
   * The id leaves the selection as well, so that no asset removed here stays selected. The event
   * goes out even for an unknown id.
   */
  removeModel(id: string): void {
    this.models = this.models.filter((model) => model.id !== id);
    this.selectedIds.delete(id);
    this.emit("models:changed");
  }

  setCollections(collections: Collection[]): void {
    this.collections = collections;
    this.emit("collections:changed");
  }

  setFilter(patch: Partial<LibraryFilters>, options?: { resetPage?: boolean }): void {
    this.filters = mergeLibraryFilters(this.filters, patch, options);
    this.emit("filters:changed");
  }

  resetFilters(): void {
    this.filters = normalizeLibraryFilters(defaultFilters);
    this.emit("filters:changed");
  }

  /**
   * Fields left out of the patch keep their values, and only a given mode or card size is written
   * to the storage. View and filters are both up to date before the event goes out, so a listener
   * may read either. The page stays, because another way of drawing the same assets doesn't change
   * which ones are listed.
   */
  setView(patch: Partial<LibraryView>): void {
    this.view = { ...this.view, ...patch };
    if (patch.mode !== undefined) {
      writeStored("qb_view_mode", patch.mode);
      const viewMode = patch.mode as ViewMode;
      this.filters = mergeLibraryFilters(this.filters, { viewMode }, { resetPage: false });
    }
    if (patch.cardSize !== undefined) writeStored("qb_card_size", String(patch.cardSize));
    this.emit("view:changed");
  }

  toggleSelect(id: string): void {
    // delete tells whether the id was there: if so it is now deselected, if not it gets added.
    if (!this.selectedIds.delete(id)) this.selectedIds.add(id);
    this.emit("selection:changed");
  }

  selectAll(): void {
    // Covers the loaded assets only, and adds to what was selected before.
    for (const model of this.models) this.selectedIds.add(model.id);
    this.emit("selection:changed");
  }

  clearSelection(): void {
    this.selectedIds.clear();
    this.emit("selection:changed");
  }

  addActivity(entry: ActivityEntry): void {
    // The newest comes first, so the cut drops the oldest: the 51st entry pushes out the first.
    this.agentActivities = [entry, ...this.agentActivities].slice(0, MAX_ACTIVITIES);
    this.emit("activity:changed");
  }

  updateActivity(id: string, patch: Partial<ActivityEntry>): void {
    const entry = this.agentActivities.find((candidate) => candidate.id === id);
    if (!entry) return;
    Object.assign(entry, patch);
    this.emit("activity:changed");
  }

  emit<Name extends keyof StoreEvents>(name: Name, detail?: StoreEvents[Name]): void {
    // Dispatching is synchronous: the listeners have run by the time the changing method returns.
    this.dispatchEvent(new CustomEvent(name, { detail }));
  }

  /** Gives the way to stop listening. */
  on<Name extends keyof StoreEvents>(name: Name, handler: (event: CustomEvent<StoreEvents[Name]>) => void): () => void {
    this.addEventListener(name, handler as EventListener);
    return () => this.removeEventListener(name, handler as EventListener);
  }
}

export const libraryStore = new LibraryStore();
