import { el } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { closePopup, openPopup } from "../../shell/overlays/popup.ts";
import { libraryStore } from "../../shell/store.ts";
import { grouped } from "../../texts/wording.ts";
import type { FilterField } from "./filter-fields.ts";
import { filterText, filterValueText } from "./filter-texts.ts";
import { mergeFilterOptions, toggleFilterValue } from "./library-filter-options.ts";

/** The one popover in which every filter is set. `onChosen` gets the filter's new selection. */
export function createFilterPopover(onChosen: (field: FilterField, values: string[]) => void) {
  const popover = el("div", {
    id: "library-filter-popover",
    className: "menu",
    role: "dialog",
    hidden: true,
  });
  document.body.append(popover);
  let shownField: FilterField | null = null;
  for (const event of ["filters:changed", "facets:changed", "collections:changed"] as const) {
    libraryStore.on(event, render);
  }
  onLanguageChanged(render);
  return { toggle };

  function toggle(field: FilterField, opener: HTMLElement): void {
    const wasShown = shownField === field;
    closePopup(popover);
    if (wasShown) return;
    shownField = field;
    render();
    openPopup(popover, {
      opener,
      place: () => placeBelow(popover, opener),
      onClose: () => {
        shownField = null;
      },
    });
    focusValue("");
  }

  function render(): void {
    if (!shownField) return;
    if (popover.querySelector(":active")) {
      requestAnimationFrame(render); // a row that is replaced between press and release gets no click
      return;
    }
    const field = shownField;
    const { stateKey, hasCounts, offer } = field;
    const selected = libraryStore.filters[stateKey];
    const options = mergeFilterOptions(stateKey, offer(libraryStore), selected);
    const label = filterText(stateKey);
    const focused = popover.contains(document.activeElement) ? document.activeElement : null;
    const focusedValue = (focused as HTMLElement | null)?.dataset.value ?? "";

    const clear = el(
      "button",
      { type: "button", className: "btn btn-quiet btn-small", disabled: selected.length === 0 },
      translate("libraryCommand.clearFilter"),
    );
    clear.addEventListener("click", () => onChosen(field, []));
    popover.setAttribute("aria-label", label);
    popover.replaceChildren(
      el("div", { className: "menu-head" }, label, clear),
      optionRow({
        value: "",
        text: translate("libraryCommand.allValues"),
        isSelected: selected.length === 0,
        onChange: () => onChosen(field, []),
      }),
      el("hr"),
      ...options.map(({ value, count, isSelected }) =>
        optionRow({
          value,
          text: filterValueText(stateKey, value, libraryStore.collections),
          count: hasCounts ? count : undefined,
          isSelected,
          onChange: () => onChosen(field, toggleFilterValue(stateKey, selected, value)),
        }),
      ),
      ...(options.length > 0 ? [] : [el("p", { className: "menu-head" }, translate("libraryCommand.noOptions"))]),
    );
    if (focused) focusValue(focusedValue);
  }

  /** "All" has the empty value. */
  function focusValue(value: string): void {
    const boxes = [...popover.querySelectorAll<HTMLElement>("[data-value]")];
    (boxes.find((box) => box.dataset.value === value) ?? boxes[0])?.focus({ preventScroll: true });
  }
}

/** Puts a popover under its button, as high as the window allows. */
export function placeBelow(popover: HTMLElement, opener: HTMLElement): void {
  const button = opener.getBoundingClientRect();
  const width = Math.min(320, Math.max(236, button.width + 80));
  Object.assign(popover.style, {
    width: `${width}px`,
    left: `${Math.min(innerWidth - width - 10, Math.max(10, button.left))}px`,
    top: `${button.bottom + 6}px`,
    maxHeight: `${Math.max(180, Math.min(420, innerHeight - button.bottom - 10))}px`,
  });
}

function optionRow(option: {
  value: string;
  text: string;
  count?: number;
  isSelected: boolean;
  onChange: () => void;
}): HTMLElement {
  const box = el("input", { type: "checkbox", checked: option.isSelected, "data-value": option.value });
  box.addEventListener("change", option.onChange);
  return el(
    "label",
    { className: "menu-item" },
    box,
    el("span", { className: "cut", dir: "auto", title: option.text }, option.text),
    option.count !== undefined && el("span", { className: "count num" }, grouped(option.count)),
  );
}
