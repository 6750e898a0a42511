import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { LibraryFilters, ListFilter } from "../../shell/assets/library-filter-state.ts";
import { byId, el } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { libraryStore } from "../../shell/store.ts";
import { FILTER_PARAMETERS } from "../listing/model-query.ts";
import { filterText, filterValueText } from "./filter-texts.ts";

const CHIP_FILTERS = Object.keys(FILTER_PARAMETERS) as ListFilter[];

let app: Pick<AppContext, "fetchModels"> = standBy;

/** Shows every condition that narrows the list as a chip that takes it away. */
export function initLibraryFilterChips(given: typeof app): void {
  app = given;
  byId("clear-all-library-filters")?.addEventListener("click", clearAll);
  libraryStore.on("filters:changed", renderChips);
  libraryStore.on("collections:changed", renderChips); // a project's chip has its name
  onLanguageChanged(renderChips);
  renderChips();
}

function renderChips(): void {
  const row = byId("active-filter-chips");
  const list = byId("active-filter-chip-list");
  if (!row || !list) return;
  const { filters, collections } = libraryStore;
  const chips = CHIP_FILTERS.flatMap((filter) =>
    filters[filter].map((value) =>
      createChip(filterText(filter), filterValueText(filter, value, collections), () => removeValue(filter, value)),
    ),
  );
  if (filters.query) chips.unshift(createChip(translate("libraryCommand.search"), filters.query, clearSearch));
  const focusedPlace = [...list.children].indexOf(document.activeElement!);
  list.replaceChildren(...chips);
  row.hidden = chips.length === 0;
  // Whoever takes chips away with the keyboard goes on at the next one.
  if (focusedPlace >= 0) (chips[focusedPlace] ?? chips.at(-1) ?? byId("library-more-fields-btn"))?.focus();
}

function createChip(name: string, value: string, onRemove: () => void): HTMLElement {
  const text = `${name}: ${value}`;
  const chip = el(
    "button",
    { type: "button", className: "chip", title: text, "aria-label": translate("libraryCommand.removeCondition", text) },
    el("span", {}, el("b", {}, `${name}: `), el("bdi", {}, value)),
    icon("x", 14),
  );
  chip.addEventListener("click", onRemove);
  return chip;
}

function removeValue(filter: ListFilter, value: string): void {
  libraryStore.setFilter({ [filter]: libraryStore.filters[filter].filter((other) => other !== value) });
  void app.fetchModels(1);
}

function clearAll(): void {
  const nothing = Object.fromEntries(CHIP_FILTERS.map((filter) => [filter, []]));
  libraryStore.setFilter(nothing as Partial<LibraryFilters>);
  if (libraryStore.filters.query) clearSearch();
  else {
    byId("library-more-fields-btn")?.focus(); // the button that had it has gone with the chips
    void app.fetchModels(1);
  }
}

/** The search box clears itself, and reads the library again. */
function clearSearch(): void {
  const clear = byId("inline-search-clear");
  if (clear) {
    clear.click();
    return;
  }
  libraryStore.setFilter({ query: "" });
  void app.fetchModels(1);
}
