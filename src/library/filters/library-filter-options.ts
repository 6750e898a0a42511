import type { FacetValue } from "../../../common/library-figures.ts";
import { type ListFilter, normalizeFilterValue } from "../../shell/assets/library-filter-state.ts";

/** One line of a filter's popover. */
interface FilterOption extends FacetValue {
  isSelected: boolean;
}

/** The selection with a value added to it, or taken out. */
export function toggleFilterValue(filter: ListFilter, selected: readonly string[], value: string): string[] {
  const known = normalizeValues(filter, selected);
  const wanted = normalizeFilterValue(filter, value);
  if (known.includes(wanted)) return known.filter((other) => other !== wanted);
  return wanted ? [...known, wanted] : known;
}

/** What can be chosen, each value once. What is selected but no longer offered comes first, so that it can be undone. */
export function mergeFilterOptions(
  filter: ListFilter,
  offered: readonly { value: string; count?: number }[],
  selected: readonly string[],
): FilterOption[] {
  const counts = new Map<string, number>();
  for (const { value, count = 0 } of offered) {
    const normalized = normalizeFilterValue(filter, value);
    if (normalized) counts.set(normalized, Math.max(0, count));
  }
  const chosen = normalizeValues(filter, selected);
  const gone = chosen.filter((value) => !counts.has(value));
  return [...gone, ...counts.keys()].map((value) => ({
    value,
    count: counts.get(value) ?? 0,
    isSelected: chosen.includes(value),
  }));
}

function normalizeValues(filter: ListFilter, values: readonly string[]): string[] {
  return [...new Set(values.map((value) => normalizeFilterValue(filter, value)))].filter(Boolean);
}
