/*
 * Runs searches and shows their results as cards with page buttons and a selection.
 * `showSearchPage` does the work for keyword searches and takes what a hot list needs as options.
 * It claims the view with `_beginSearchView`, asks the cloud, and draws only if
 * `_isSearchViewCurrent` still holds when the answer comes. What is shown is kept in `_search`,
 * the claim in `_searchOwner` and the ticked ids in `_selected`. Any path that claims the view
 * must end in `_finishSearchView` or `_cancelSearchView`, or the search button stays disabled.
 */
import { el } from "../../shared/element.ts";
import { needsSignIn } from "../cloud/cloud-refusals.ts";
import {
  type Drawer,
  type MakerWorld,
  type MakerWorldDesignSummary,
  type MakerWorldError,
  PAGE,
  type SearchSort,
} from "../makerworld.ts";
import { isDrawerShown, readValue, setEnabled, setHidden, setText, spinner } from "./drawer-elements.ts";

type SearchView = Pick<
  Drawer,
  | "_beginSearchView"
  | "_cancelSearchView"
  | "_isSearchViewCurrent"
  | "_finishSearchView"
  | "_doSearch"
  | "_renderGrid"
  | "_renderPag"
  | "_selectAll"
  | "_updateBatchBtn"
>;

/** Answers may come late and in any order. Only that of the view that began last is shown, while nothing else has changed. */
export const searchView: SearchView & ThisType<MakerWorld> = {
  _beginSearchView(key) {
    const region = this._activeRegion();
    const panel = this._panel;
    const owner = this._searchOwner;
    // The same page is on its way already. Region and panel count too: a rebuilt panel is empty
    // and needs an answer of its own.
    if (owner?.key === key && owner.region === region && owner.panel === panel) return null;
    const generation = (this._searchGeneration ?? 0) + 1;
    this._searchGeneration = generation;
    // A new object each time. Replacing it is what outdates the search before, since owners are
    // compared by identity.
    this._searchOwner = { key, region, generation, panel };
    showSearching(this, true);
    return this._searchOwner;
  },

  _cancelSearchView() {
    // The request itself goes on, but its owner no longer matches, so its answer is dropped.
    this._searchGeneration = (this._searchGeneration ?? 0) + 1;
    this._searchOwner = null;
    showSearching(this, false);
  },

  _isSearchViewCurrent(owner) {
    return (
      owner === this._searchOwner &&
      !this._deactivating &&
      owner.panel === this._panel &&
      isDrawerShown(this) &&
      this._tab === "search" &&
      owner.region === this._activeRegion()
    );
  },

  _finishSearchView(owner) {
    // An outdated search that ends late must not enable the button while a newer one is still
    // waiting.
    if (owner !== this._searchOwner) return;
    this._searchOwner = null;
    showSearching(this, false);
  },

  /** Without a keyword, the pages are those of the hot list that is shown. */
  async _doSearch(page = 1) {
    const keyword = readValue(this, "mwp-q").trim();
    if (!keyword) {
      if (this._search.hotSort) await this._doHotSearch(this._search.hotSort, page);
      return;
    }
    await showSearchPage(this, {
      keyword,
      sort: readValue(this, "mwp-sort") as SearchSort,
      page,
      loadingText: "makerworld.searching",
      // Keyword and page are those the search began with, whatever has been typed since.
      titleOf: (total, pages) => this._t("makerworld.resultsHeader", keyword, total, page, pages),
      onFailed: (error) => {
        if (needsSignIn(error)) this._showLoginForm(error.region ?? "global");
      },
    });
  },

  _renderGrid(list) {
    const grid = this._q("mwp-grid");
    if (!grid) return;
    // The old cards' images are let go before the cards are replaced, and observing starts again
    // only once the new cards are in the grid.
    this._releaseImages("grid");
    this._q("mwp-body")?.scrollTo({ top: 0 });
    this._imgObserver?.disconnect();
    this._imgObserver = null;
    // No id may stay selected whose card is gone.
    clearSelection(this);
    if (list.length === 0) {
      showLine(grid, this._t("makerworld.noResultsFound"));
      return;
    }
    grid.replaceChildren(...list.map((design) => createCard(this, design)));
    this._observeImages("grid");
  },

  _renderPag(pages) {
    for (const id of ["mwp-pag-top", "mwp-pag"]) {
      const row = this._q(id);
      if (!row) continue;
      // Replacing the buttons would lose the keyboard focus, so it is noted first and then given
      // to the current page's button.
      const hadFocus = row.contains(document.activeElement);
      row.replaceChildren(...createPageButtons(this, pages));
      row.hidden = false;
      if (hadFocus) row.querySelector<HTMLElement>(".cur")?.focus();
    }
  },

  /** Unticks them all when all are ticked. */
  _selectAll() {
    // With one of two ticked, `every` is false and both get ticked; a second press unticks both.
    // Without cards it is true, and nothing happens.
    tickAll(this, !tickBoxes(this).every((box) => box.checked));
    this._updateBatchBtn();
  },

  /** The label is set whole: a batch download shows there how far it is. */
  _updateBatchBtn() {
    const button = this._q("mwp-batch-dl");
    if (!button) return;
    const count = el("span", { id: "mwp-sel-cnt" }, String(this._selected.size));
    button.replaceChildren(this._t("makerworld.downloadSelectedPrefix"), count, ")");
    button.hidden = this._selected.size === 0;
  },
};

interface SearchPage {
  /** Empty for a hot list. */
  keyword: string;
  sort: SearchSort;
  /**
   * Counted from 1.
   */
  page: number;
  hotSort?: SearchSort;
  /** The key of the text that stands in an empty grid until the answer comes. */
  loadingText: string;
  /**
   * Called only once the answer is there and still wanted.
   */
  titleOf(total: number, pages: number): string;
  /** When the view has really begun: while the same page is on its way, nothing does. */
  onBegun?(): void;
  onFailed?(error: Partial<MakerWorldError>): void;
}

/** Shows one page of what the cloud finds. The grid keeps what it has until the answer is there. */
export async function showSearchPage(plugin: MakerWorld, options: SearchPage): Promise<void> {
  // `hotSort` becomes null, not undefined, when it is left out, and so ends a hot list shown
  // before.
  const { keyword, sort, page, hotSort = null, loadingText, titleOf, onBegun, onFailed } = options;
  // As JSON, the parts can't run together, whatever the keyword contains. A hot list has an empty
  // keyword, so it never shares a key with a keyword search.
  const owner = plugin._beginSearchView(JSON.stringify([keyword, sort, page]));
  if (!owner) return;
  // Written before the answer comes, because `_renderPag` reads the current page from here. The
  // total follows with the answer.
  Object.assign(plugin._search, { hotSort, q: keyword, sort, page });
  clearSelection(plugin);
  onBegun?.();
  setHidden(plugin, "mwp-results-header", false);
  const grid = plugin._q("mwp-grid");
  if (grid?.childElementCount === 0) showLine(grid, spinner(), plugin._t(loadingText));

  try {
    // Page 1 starts at 0, and with 48 to a page, page 3 starts at 96.
    const request = { region: owner.region, limit: PAGE, offset: (page - 1) * PAGE, sort };
    const { list, total } = await plugin._makerWorldSearch(keyword, request);
    // The state may have changed during the wait. The `finally` below still runs and frees the
    // claim if it is this search's own.
    if (!plugin._isSearchViewCurrent(owner)) return;
    // No results still make one page, so the page row has a current button.
    const pages = Math.max(1, Math.ceil(total / PAGE));
    plugin._search.total = total;
    setText(plugin, "mwp-results-title", titleOf(total, pages));
    plugin._renderPag(pages);
    plugin._renderGrid(list);
  } catch (error) {
    // A failure nobody waits for any more is neither shown nor allowed to open the login form.
    if (!plugin._isSearchViewCurrent(owner)) return;
    plugin._releaseImages("grid");
    if (grid) showLine(grid, el("span", { className: "mwp-err" }, `✗ ${plugin._errorMessage(error)}`));
    onFailed?.(error as Partial<MakerWorldError>);
  } finally {
    plugin._finishSearchView(owner);
  }
}

function showSearching(plugin: MakerWorld, isSearching: boolean): void {
  const button = plugin._q<HTMLButtonElement>("mwp-search-btn");
  if (!button) return;
  setEnabled(button, !isSearching);
  button.textContent = plugin._t(isSearching ? "makerworld.searching" : "browserTabs.searchBtn");
}

/** In the place of all cards. */
function showLine(grid: HTMLElement, ...content: (Node | string)[]): void {
  grid.replaceChildren(el("p", { className: "mwp-grid-line" }, ...content));
}

function createCard(plugin: MakerWorld, design: MakerWorldDesignSummary): HTMLElement {
  const { id, region, slug, title, cover, likeCount, creator } = design;
  const select = plugin._t("makerworld.selectTitle");
  const box = el("input", { type: "checkbox", className: "mwp-card-sel", title: select, ariaLabel: select });
  // The browser sends `change` only when the user ticks the box, not when code sets `checked`.
  // That is why `tickAll` calls `noteTick` itself.
  box.addEventListener("change", () => {
    noteTick(plugin, box);
    plugin._updateBatchBtn();
  });
  const picture = el("img", { className: "mwp-card-img", alt: "" });
  // Kept apart from `src`, so creating a card loads no picture.
  picture.dataset.src = cover ?? "";
  // The handler names the button it belongs to, which works because it runs only after the
  // constant is set.
  const download = el(
    "button",
    { type: "button", className: "btn btn-small mwp-card-dl", onclick: () => void plugin._grabOne(design, download) },
    plugin._t("makerworld.downloadToLibraryBtn"),
  );
  const card = el(
    "article",
    { className: "mwp-card", ariaLabel: title },
    box,
    picture,
    el("div", { className: "mwp-card-title", title }, title),
    el("div", { className: "mwp-card-meta" }, `❤ ${likeCount.toLocaleString()} · ${creator || "?"}`),
    download,
  );
  // `noteTick` reads the id from here. Data attributes hold strings, so the selection does too:
  // "2", not 2.
  Object.assign(card.dataset, { id, region, slug, title });
  return card;
}

function tickBoxes(plugin: MakerWorld): HTMLInputElement[] {
  // Without a panel there are no boxes, and callers simply do nothing.
  return [...(plugin._panel?.querySelectorAll<HTMLInputElement>(".mwp-card-sel") ?? [])];
}

function tickAll(plugin: MakerWorld, isTicked: boolean): void {
  for (const box of tickBoxes(plugin)) {
    box.checked = isTicked;
    noteTick(plugin, box);
  }
}

/** A card counts as selected when its box is ticked. */
export function noteTick({ _selected }: MakerWorld, box: HTMLInputElement): void {
  const card = box.closest<HTMLElement>(".mwp-card")!;
  card.classList.toggle("selected", box.checked);
  if (box.checked) _selected.add(card.dataset.id!);
  else _selected.delete(card.dataset.id!);
}

/** The cards may stay until the next ones come, and mustn't look ticked meanwhile. */
function clearSelection(plugin: MakerWorld): void {
  tickAll(plugin, false);
  // The set is cleared as well, for ids whose cards are no longer in the panel.
  plugin._selected.clear();
  plugin._updateBatchBtn();
}

function createPageButtons(plugin: MakerWorld, pages: number): HTMLElement[] {
  const { page: current } = plugin._search;
  // First, last and two on either side of the current page. The set drops duplicates and the
  // filter what lies outside: page 1 of 2 gives 1, -1, 0, 1, 2, 3, 2 and ends as 1, 2.
  const near = [1, current - 2, current - 1, current, current + 1, current + 2, pages];
  const numbers = [...new Set(near)].filter((page) => page >= 1 && page <= pages).sort((one, other) => one - other);
  const numbered = numbers.flatMap((page, index) => {
    // Page 5 of 10 gives 1, 3, 4, 5, 6, 7, 10, with a gap before 3 and before 10.
    const hasGap = index > 0 && page > numbers[index - 1]! + 1;
    const button = createButton(String(page), page);
    if (page === current) {
      button.classList.add("cur");
      button.ariaCurrent = "page";
    }
    return hasGap ? [el("span", {}, "…"), button] : [button];
  });
  const previous = createButton("‹", current - 1, "makerworld.previousPage");
  const next = createButton("›", current + 1, "makerworld.nextPage");
  previous.disabled = current === 1;
  // Also holds when the current page lies beyond the last one, as when the total has shrunk.
  next.disabled = current >= pages;
  return [previous, ...numbered, next];

  function createButton(sign: string, page: number, name?: string): HTMLButtonElement {
    const button = el("button", { type: "button", className: "btn btn-small", onclick: turnTo }, sign);
    // The arrows need a name for screen readers, while the numbers speak for themselves.
    if (name) button.ariaLabel = plugin._t(name);
    return button;

    function turnTo(): void {
      void plugin._doSearch(page);
      // The old cards stay until the answer comes, so the list goes to its top at once.
      plugin._q("mwp-body")?.scrollTo({ top: 0 });
    }
  }
}
