import type { LibraryFacets, LibraryStats, ScopeSummary } from "../../common/library-figures.ts";
import {
  type LibraryFilters,
  type LibraryScope,
  normalizeLibraryFilters,
  type ViewMode,
} from "./assets/library-filter-state.ts";
import type { Asset, Collection } from "./assets/library-records.ts";

export type ViewName = "library" | "__browser__" | "timeline";

/** The page's shared state; each key means the same in every module. */
export interface SharedState {
  /** The loaded assets of the library. */
  getModels(): Asset[];
  /** The counts are those of all assets that the server would list. */
  setModels(models: Asset[], counts?: { total: number; pages: number }): void;
  getCollections(): Collection[];
  setCollections(collections: Collection[]): void;
  getTrashModels(): Asset[];
  setTrashModels(models: Asset[]): void;
  getTrashLength(): number;
  /** The asset that is open in the detail panel. */
  getCurrentModelId(): string | null;
  setCurrentModelId(id: string | null): void;
  /** Recently opened assets, the newest first. */
  getBrowseHistory(): string[];
  setBrowseHistory(ids: string[]): void;
  getServerTotal(): number;
  setServerTotal(total: number): void;
  getServerPages(): number;
  setServerPages(pages: number): void;
  getServerStats(): LibraryStats | null;
  setServerStats(stats: LibraryStats | null): void;
  getScopeSummary(): ScopeSummary;
  setScopeSummary(summary: ScopeSummary): void;
  /** How many assets of the browse history still exist; null when that isn't known. */
  getHistoryCount(): number | null;
  setHistoryCount(count: number | null): void;
  /** Where a range selection begins. */
  getLastClickedId(): string | null;
  setLastClickedId(id: string | null): void;

  getFilterState(): LibraryFilters;
  getCurrentPage(): number;
  setCurrentPage(page: number): void;
  getSortBy(): string;
  setSortBy(sortBy: string): void;
  getActiveView(): LibraryScope;
  setActiveView(scope: LibraryScope): void;
  getSearchQuery(): string;
  setSearchQuery(query: string): void;
  getViewMode(): ViewMode;
  setViewMode(mode: ViewMode): void;
  getCardSize(): number;
  setCardSize(sizePx: number): void;
  setLibraryFacets(facets: LibraryFacets | null | undefined): void;
  /** One and the same set for everybody: change it in place. */
  getSelectedIds(): Set<string>;
  /** Whether the detail panel is open. */
  isRpOpen(): boolean;
}

/** What modules do for one another. */
export interface SharedActions {
  /** Reads the library again; with a page, that page. */
  fetchModels(page?: number): Promise<void>;
  renderLibrary(): void;
  renderSidebar(): void;
  updateStats(assets?: Asset[], total?: number): void;
  switchView(view: ViewName): void;
  /** False when there is no such asset, or the open one refuses to be left. */
  openDetail(id: string): boolean;
  openDetailById(id: string): Promise<boolean>;
  closeRightPanel(): boolean;
  navigateDetail(step: number): void;
  renderFiles(asset: Asset): void;
  trackHistory(id: string): void;
  /** The listed assets in their order. */
  sortedFiltered(): Asset[];
  /** Adds the next assets of the list to those that are loaded; its end has come into view. */
  readOn(): Promise<void>;
  /** What a search has put in the place of the loaded assets. */
  getSearchOverride(): Asset[] | null;
  renderTagBar(): void;
  openBatchEdit(): void;
  closeBatchEdit(): void;
  toggleSelection(id: string): void;
  clearSelection(): void;
  /** For after a request: what was selected since stays. */
  deselect(ids: readonly string[]): void;
  toggleSelectAll(): void;
  /** Brings everything that speaks of the selection in line with it. */
  updateBatchBar(): void;
  /** The asset whose menu was opened last. */
  getCtxTargetId(): string | null;
  hideCtxMenu(): void;
  /** With an anchor, the focus goes into the menu and later back to the anchor. */
  openCardContextMenu(event: MouseEvent, id: string, anchor?: HTMLElement): void;
  openCollectionMenu(event: MouseEvent, project: Collection): void;
  openSmartFolderMenu(event: MouseEvent, smartView: Collection): void;
  openTagMenu(event: MouseEvent, tag: string): void;

  /** The asset whose card is under the pointer. */
  getHoveredAssetId(): string | null;
  setModelRating(asset: Asset, rating: number): unknown;
  /** Shows a picture as large as the window. */
  openLightbox(address: string): void;

  /** Asks first, then moves the asset to the trash. */
  deleteModel(id: string, name: string): Promise<void>;
  canOpenInSlicer(asset: Asset): boolean;
  /** The popup opens at the anchor: the button that was pressed, or the place of a click. */
  openSlicerPopup(asset: Asset, anchor?: Element | MouseEvent, preferredLocalName?: string, alwaysAsk?: boolean): void;
  hasDefaultSlicer(): boolean;
  /** Measures the asset whose menu was opened last. */
  analyzeCtxModel(): Promise<void>;
  /** Asks first, then dissolves the kit of the asset whose menu was opened last. */
  ungroupCtxModel(): Promise<void>;
  /** Copies the assets' files to a folder that the user chooses; the label names it. */
  exportAssetsToComputer(assets: Asset[], scope: "asset" | "selection" | "collection", label: string): Promise<unknown>;
  exportCollection(collection: Collection): Promise<unknown>;
  /** The files of one asset, in the place of the grid. */
  openFolderView(id: string): void;
  leaveFolderView(): void;
  getFolderViewAssetId(): string | null;
  openModal(mode?: "upload" | "folder"): void;
  chooseFolderToImport(): void;
  importDroppedItems(dropped: DataTransfer, project: { id: string; name: string } | null): Promise<void>;
  showActivityTimeline(): void;
  hideActivityTimeline(): void;
  /** The 3D view draws only while it can be seen. */
  pauseViewerLoop(): void;
  resumeViewerLoop(): void;
}

/** The names under which some modules know these actions. */
export interface ActionAliases {
  refreshLibrary: SharedActions["fetchModels"];
  onCoverDone: SharedActions["fetchModels"];
  reopenDetail: SharedActions["openDetail"];
  getSortedFiltered: SharedActions["sortedFiltered"];
}

/** Everything that an initialiser can be handed; each takes its own `Pick` of it. */
export interface AppContext extends SharedState, SharedActions, ActionAliases {}

const nothing = () => {};
const none = () => null;

/** What a module works with until its initialiser has run; also the ground for a test's own context. */
export const standBy: Readonly<AppContext> = {
  getModels: () => [],
  setModels: nothing,
  getCollections: () => [],
  setCollections: nothing,
  getTrashModels: () => [],
  setTrashModels: nothing,
  getTrashLength: () => 0,
  getCurrentModelId: none,
  setCurrentModelId: nothing,
  getBrowseHistory: () => [],
  setBrowseHistory: nothing,
  getServerTotal: () => 0,
  setServerTotal: nothing,
  getServerPages: () => 1,
  setServerPages: nothing,
  getServerStats: none,
  setServerStats: nothing,
  getScopeSummary: () => ({ assets: 0, files: 0 }),
  setScopeSummary: nothing,
  getHistoryCount: none,
  setHistoryCount: nothing,
  getLastClickedId: none,
  setLastClickedId: nothing,
  getFilterState: () => normalizeLibraryFilters(),
  getCurrentPage: () => 1,
  setCurrentPage: nothing,
  getSortBy: () => normalizeLibraryFilters().sortBy,
  setSortBy: nothing,
  getActiveView: () => ({ type: "all", id: null }),
  setActiveView: nothing,
  getSearchQuery: () => "",
  setSearchQuery: nothing,
  getViewMode: () => "grid",
  setViewMode: nothing,
  getCardSize: () => 180,
  setCardSize: nothing,
  setLibraryFacets: nothing,
  getSelectedIds: () => new Set(),
  isRpOpen: () => false,

  fetchModels: async () => {},
  renderLibrary: nothing,
  renderSidebar: nothing,
  updateStats: nothing,
  switchView: nothing,
  openDetail: () => false,
  openDetailById: async () => false,
  closeRightPanel: () => true,
  navigateDetail: nothing,
  renderFiles: nothing,
  trackHistory: nothing,
  sortedFiltered: () => [],
  readOn: async () => {},
  getSearchOverride: none,
  renderTagBar: nothing,
  openBatchEdit: nothing,
  closeBatchEdit: nothing,
  toggleSelection: nothing,
  clearSelection: nothing,
  deselect: nothing,
  toggleSelectAll: nothing,
  updateBatchBar: nothing,
  getCtxTargetId: none,
  hideCtxMenu: nothing,
  openCardContextMenu: nothing,
  openCollectionMenu: nothing,
  openSmartFolderMenu: nothing,
  openTagMenu: nothing,
  getHoveredAssetId: none,
  setModelRating: nothing,
  openLightbox: nothing,

  deleteModel: async () => {},
  canOpenInSlicer: () => false,
  openSlicerPopup: nothing,
  hasDefaultSlicer: () => false,
  analyzeCtxModel: async () => {},
  ungroupCtxModel: async () => {},
  exportAssetsToComputer: async () => null,
  exportCollection: async () => null,
  openFolderView: nothing,
  leaveFolderView: nothing,
  getFolderViewAssetId: none,
  openModal: nothing,
  chooseFolderToImport: nothing,
  importDroppedItems: async () => {},
  showActivityTimeline: nothing,
  hideActivityTimeline: nothing,
  pauseViewerLoop: nothing,
  resumeViewerLoop: nothing,

  refreshLibrary: async () => {},
  onCoverDone: async () => {},
  reopenDetail: () => false,
  getSortedFiltered: () => [],
};
