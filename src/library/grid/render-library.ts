/*
 * Draws the listed assets as cards in a virtual list, or a message in their place when there are
 * none, together with the heading, the counts and the buttons that depend on the scope.
 * initRenderLibrary has to run first: it takes the app, creates the list and waits for the first
 * models:changed, before which renderLibrary does nothing. Each later run asks for the assets once
 * and hands them to the steps below. Cards are made by drawCard when the list wants them, and the
 * selection is marked on the present ones afterwards.
 */
import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { LibraryScope, ScopeType } from "../../shell/assets/library-filter-state.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { byId, setHidden, setText } from "../../shell/element.ts";
import { currentLanguage, translate } from "../../shell/i18n.ts";
import { bindRubberBand } from "../../shell/lists/rubber-band.ts";
import { createVirtualList } from "../../shell/lists/virtual-list.ts";
import { libraryStore } from "../../shell/store.ts";
import { isListedHere } from "../listing/listed-assets.ts";
import { colorLabels } from "../marks/color-labels.ts";
import { emptyTrash } from "../trash.ts";
import { type CardPlace, createAssetCard, markCardSelected } from "./asset-card.ts";
import { bindCardGestures, type CardGestureContext } from "./card-gestures.ts";
import { createEmptyState, type EmptyReason, whyEmpty } from "./empty-library.ts";

/**
 * Names just the members used here, so a caller needn't have a whole AppContext. The gestures get
 * the same object, which is why their context is part of it.
 */
type Given = CardGestureContext &
  Pick<
    AppContext,
    | "getActiveView"
    | "getFilterState"
    | "getServerTotal"
    | "getServerStats"
    | "getCollections"
    | "getModels"
    | "updateStats"
    | "canOpenInSlicer"
    | "getFolderViewAssetId"
    | "leaveFolderView"
    | "chooseFolderToImport"
    | "openModal"
    | "readOn"
    | "getSearchOverride"
    | "updateBatchBar"
  >;

/**
 * Holds the scopes with a fixed name; the others are named after their id in scopeName. With
 * `satisfies` a wrong scope is an error, while the text keys keep their literal types for
 * translate.
 */
const SCOPE_NAMES = {
  all: "allModels",
  trash: "specialTrash",
  recent: "specialRecent",
  history: "specialHistory",
  inbox: "detail.inboxLabel",
  nofiles: "html.sbNofiles",
} as const satisfies Partial<Record<ScopeType, string>>;

let app: Given = standBy;
let cards: ReturnType<typeof createVirtualList<Asset>> | null = null;
/** Before the first answer there is neither anything to show nor to miss. */
let isLibraryKnown = false;
let shownSearchResults: Asset[] | null = null;

export function initRenderLibrary(given: Given): void {
  app = given;
  const grid = byId("card-grid");
  const scroller = byId("library-scroll-region");
  if (!grid || !scroller) return;
  cards = createVirtualList<Asset>({
    root: grid,
    scroller,
    keyOf: (asset) => asset.id,
    draw: drawCard,
    // An asset that stays the same gets another stamp when it is shown in the trash instead of the
    // library, or in another language. The selection is not part of it, which is why showCards
    // marks that separately.
    stampOf: (asset) => `${cardPlace()} ${currentLanguage()} ${JSON.stringify(asset)}`,
    onNearEnd: () => void app.readOn(),
  });
  bindCardGestures(grid, app);
  byId("empty-trash-btn")?.addEventListener("click", () => void emptyTrash());
  // Needed only once. The callback may use stopWaiting because the event comes after `on` has
  // returned; called any earlier it would throw.
  const stopWaiting = libraryStore.on("models:changed", () => {
    isLibraryKnown = true;
    stopWaiting();
  });
}

/** Shows the listed assets, with everything above them that speaks of them. */
export function renderLibrary(): void {
  if (!isLibraryKnown) return;
  const assets = app.sortedFiltered();
  // Has to come before the folder view is asked about below: once it has been left, this same run
  // shows the counts of the library again.
  leaveForeignFolderView();
  showHead();
  showCards(assets);
  if (!app.getFolderViewAssetId()) showCounts(assets); // otherwise the files of one asset are counted there
  app.updateBatchBar();
}

export function scrollLibraryToTop(): void {
  const scroller = byId("library-scroll-region");
  if (scroller) scroller.scrollTop = 0;
}

/** Scrolls to the card of a listed asset; null when it isn't listed. */
export function revealAssetCard(id: string): HTMLElement | null {
  return cards?.reveal(id) ?? null;
}

/** Lets a frame drawn between the cards select what it touches. */
export function initGridRubberBand(): void {
  const area = byId("library-scroll-region"); // the room below the last card, too
  if (!area) return;
  bindRubberBand({
    area,
    itemSelector: ".asset-card",
    minSizePx: 8,
    onCaught(caught, keepsOthers) {
      // This is the app's own set and not a copy, so changing it changes the selection. With Lamp
      // selected and Car caught, the result is both if the others are kept, else Car alone.
      const selected = app.getSelectedIds();
      if (!keepsOthers) selected.clear();
      for (const { dataset } of caught) if (dataset.id) selected.add(dataset.id);
      renderLibrary();
    },
  });
}

/** The files of an asset that is no longer listed have no place to go back to. */
function leaveForeignFolderView(): void {
  const id = app.getFolderViewAssetId();
  if (id && !app.getModels().some((asset) => asset.id === id)) app.leaveFolderView();
}

function showHead(): void {
  const scope = app.getActiveView();
  const label = byId("library-scope-label");
  const name = scopeName(scope);
  if (label) {
    label.textContent = name;
    label.title = name;
  }
  // Only null means that there is no search; a search without hits is an empty array and hides the
  // quick filters, too.
  setHidden("library-quick-filters", app.getSearchOverride() !== null || !["all", "project"].includes(scope.type));
  setHidden("empty-trash-btn", scope.type !== "trash");
}

function scopeName({ type, id }: LibraryScope): string {
  if (type === "tag") return `#${id}`;
  if (type === "project" || type === "smart") {
    // A collection that isn't loaded yet is shown by its id, and without an id by the type:
    // project "p" reads "p" until its name is known.
    return app.getCollections().find((collection) => collection.id === id)?.name ?? id ?? type;
  }
  if (type === "source") return id ?? type;
  // False for other scopes and undefined for an unknown key; both go on to the last line, where
  // such a colour is shown as "color".
  const color = type === "color" && colorLabels.find(({ key }) => key === id);
  if (color) return translate(color.textKey);
  return type in SCOPE_NAMES ? translate(SCOPE_NAMES[type as keyof typeof SCOPE_NAMES]) : type;
}

function showCards(assets: readonly Asset[]): void {
  const searchResults = app.getSearchOverride();
  // Compared by identity: a new search brings a new array and begins at the top even with the same
  // hits, while drawing the same results again keeps the place.
  if (searchResults !== shownSearchResults) scrollLibraryToTop();
  shownSearchResults = searchResults;
  const emptyReason = assets.length === 0 ? findEmptyReason() : null;
  // Set before the early return and on every run, so the class also goes away once there are
  // assets.
  byId("library-head")?.classList.toggle("first-run", emptyReason === "first-run");
  if (emptyReason) {
    showEmptyState(emptyReason);
    return;
  }
  cards?.show(assets);
  const selected = app.getSelectedIds();
  // Reaches the cards that are in the grid now. Those that the list draws later, on scrolling, get
  // their mark in drawCard.
  for (const card of byId("card-grid")?.querySelectorAll<HTMLElement>(".asset-card") ?? []) {
    markCardSelected(card, selected.has(card.dataset.id ?? ""));
  }
}

function findEmptyReason(): EmptyReason {
  return whyEmpty({
    filters: app.getFilterState(),
    total: app.getServerTotal(),
    stats: app.getServerStats(),
    hasSearchResults: app.getSearchOverride() !== null,
  });
}

function showEmptyState(reason: EmptyReason): void {
  const grid = byId("card-grid");
  const stamp = `${reason} ${currentLanguage()}`;
  const shown = grid?.firstElementChild as HTMLElement | null | undefined;
  if (!grid || shown?.dataset.stamp === stamp) return; // its buttons may have the focus
  // The list has to let go of its cards before the grid's content is exchanged, or it would go on
  // counting on elements that are gone.
  cards?.show([]);
  const message = createEmptyState(reason, app);
  message.dataset.stamp = stamp;
  grid.replaceChildren(message);
}

/** The counts of a query come with its answer; lists that are made here are counted here. */
function showCounts(assets: Asset[]): void {
  const isOwnList = isListedHere(app);
  // While a query is read bit by bit, the list is shorter than what was found, so its length would
  // be too small. For the trash it is the other way round: five assets listed there are 5 results,
  // whatever the server's total says.
  const total = isOwnList ? assets.length : app.getServerTotal();
  setText("library-result-count", translate("libraryCommand.resultCount", total));
  if (isOwnList) app.updateStats(assets, assets.length);
  else app.updateStats();
}

function drawCard(asset: Asset): HTMLElement {
  const card = createAssetCard(asset, { place: cardPlace(), canSlice: app.canOpenInSlicer(asset) });
  // A card made while scrolling comes without a renderLibrary, so it has to bring its marks along.
  markCardSelected(card, app.getSelectedIds().has(asset.id));
  card.classList.toggle("selected-preview", app.getCurrentModelId() === asset.id);
  return card;
}

/**
 * Only the trash and the inbox have cards of their own kind; projects, tags, searches and the rest
 * share those of the library.
 */
function cardPlace(): CardPlace {
  const { type } = app.getActiveView();
  return type === "trash" || type === "inbox" ? type : "library";
}
