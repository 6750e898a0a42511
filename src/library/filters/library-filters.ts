import { type AppContext, standBy } from "../../shell/app-context.ts";
import type { LibraryFilters } from "../../shell/assets/library-filter-state.ts";
import { byId, el } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { libraryStore } from "../../shell/store.ts";
import { type FilterField, filterFields, visibleFields } from "./filter-fields.ts";
import { createFilterPopover } from "./filter-popover.ts";
import { filterText, filterValueText } from "./filter-texts.ts";
import { bindMoreFieldsMenu } from "./more-fields-menu.ts";
import { bindQuickFilters } from "./quick-filters.ts";

/** Several quick changes cost one request. */
const RELOAD_DELAY_MS = 120;

let app: Pick<AppContext, "fetchModels"> = standBy;
let popover: ReturnType<typeof createFilterPopover> | null = null;
let reloadTimer: ReturnType<typeof setTimeout> | undefined;
/** Each field keeps its button, so that a change never takes one from under the focus. */
const buttons = new Map<FilterField, HTMLElement>();

export function initLibraryFilters(given: typeof app): void {
  app = given;
  popover = createFilterPopover((field, values) => change({ [field.stateKey]: values }));
  bindQuickFilters(change);
  bindMoreFieldsMenu({ onAdded: addField, onRemoved: removeField });
  libraryStore.on("filters:changed", showFields);
  libraryStore.on("collections:changed", showFields);
  onLanguageChanged(showFields);
  showFields();
}

function change(patch: Partial<LibraryFilters>, options?: { resetPage?: boolean }): void {
  libraryStore.setFilter(patch, options);
  clearTimeout(reloadTimer);
  reloadTimer = setTimeout(() => void app.fetchModels(1), RELOAD_DELAY_MS);
}

function addField(field: FilterField): void {
  const optionalFields = [...libraryStore.filters.optionalFields, field.stateKey];
  libraryStore.setFilter({ optionalFields }, { resetPage: false });
  const button = buttons.get(field);
  button?.scrollIntoView({ block: "nearest", inline: "nearest" });
  if (button) popover?.toggle(field, button);
}

function removeField({ stateKey }: FilterField): void {
  const name = stateKey.toLowerCase();
  const optionalFields = libraryStore.filters.optionalFields.filter((other) => other.toLowerCase() !== name);
  change({ optionalFields, [stateKey]: [] }, { resetPage: false });
}

/** Puts the buttons of the visible fields into the row, in order, and says on each what is selected. */
function showFields(): void {
  const visible = visibleFields(libraryStore.filters);
  for (const field of filterFields) {
    if (!visible.includes(field)) buttons.get(field)?.remove();
  }
  for (const field of visible) {
    const button = buttons.get(field) ?? createButton(field);
    if (!button.isConnected) placeInOrder(field, button, visible);
    showSelection(field, button);
  }
}

function createButton(field: FilterField): HTMLElement {
  const button =
    byId(field.buttonId) ??
    el(
      "button",
      {
        id: field.buttonId,
        type: "button",
        className: "filter",
        "aria-haspopup": "dialog",
        "aria-controls": "library-filter-popover",
        "aria-expanded": false,
      },
      el("span", { className: "label" }),
      icon("chevron-down", 12),
    );
  button.addEventListener("click", () => popover?.toggle(field, button));
  buttons.set(field, button);
  return button;
}

function placeInOrder(field: FilterField, button: HTMLElement, visible: readonly FilterField[]): void {
  const next = visible.slice(visible.indexOf(field) + 1).find((other) => buttons.get(other)?.isConnected);
  const place = next ? buttons.get(next) : byId("library-more-fields-btn");
  place?.before(button);
}

function showSelection({ stateKey }: FilterField, button: HTMLElement): void {
  const selected = libraryStore.filters[stateKey];
  const name = filterText(stateKey);
  const label = button.querySelector(".label");
  if (label) label.textContent = name + selectionText();
  button.classList.toggle("active", selected.length > 0);
  if (selected.length > 0) {
    button.setAttribute("aria-label", `${name}, ${translate("libraryCommand.selectedCount", selected.length)}`);
  } else button.removeAttribute("aria-label");

  function selectionText() {
    if (selected.length === 0) return "";
    if (selected.length > 1) return ` · ${selected.length}`;
    return `: ${filterValueText(stateKey, selected[0]!, libraryStore.collections)}`;
  }
}
