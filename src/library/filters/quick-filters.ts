import type { LibraryFilters } from "../../shell/assets/library-filter-state.ts";
import { byId } from "../../shell/element.ts";
import { libraryStore } from "../../shell/store.ts";

const MISSING = "missing";

/** The formats behind each button; those of one kind go together. */
const FORMATS: Readonly<Record<string, readonly string[]>> = {
  "3mf": ["3mf"],
  stl: ["stl"],
  step: ["step", "stp"],
  gcode: ["gcode", "gco"],
};

type Change = Partial<Pick<LibraryFilters, "fileFormats" | "coverStates">>;

/** The row of buttons for the most usual questions. */
export function bindQuickFilters(onChosen: (change: Change) => void): void {
  const row = byId("library-quick-filters");
  if (!row) return;
  row.addEventListener("click", ({ target }) => {
    const name = (target as Element).closest<HTMLElement>("[data-quick-filter]")?.dataset.quickFilter;
    if (name) onChosen(changeBy(name, libraryStore.filters));
  });
  libraryStore.on("filters:changed", showStates);
  showStates();

  function showStates() {
    for (const button of row!.querySelectorAll<HTMLElement>("[data-quick-filter]")) {
      button.setAttribute("aria-pressed", pressedState(button.dataset.quickFilter!, libraryStore.filters));
    }
  }
}

/** What a click on a quick filter changes. */
export function changeBy(name: string, { fileFormats, coverStates }: LibraryFilters): Change {
  if (name === MISSING) return { coverStates: coverStates.includes(MISSING) ? [] : [MISSING] };
  const group = FORMATS[name];
  if (!group) return { fileFormats: [] }; // all formats
  const isWhole = group.every((format) => fileFormats.includes(format));
  return {
    fileFormats: isWhole ? fileFormats.filter((format) => !group.includes(format)) : [...fileFormats, ...group],
  };
}

export function pressedState(name: string, { fileFormats, coverStates }: LibraryFilters): "true" | "false" | "mixed" {
  if (name === MISSING) return coverStates.includes(MISSING) ? "true" : "false";
  const group = FORMATS[name];
  if (!group) return fileFormats.length === 0 ? "true" : "false";
  const count = group.filter((format) => fileFormats.includes(format)).length;
  if (count === group.length) return "true";
  return count > 0 ? "mixed" : "false";
}
