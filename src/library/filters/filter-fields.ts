import type { LibraryFacets } from "../../../common/library-figures.ts";
import type { LibraryFilters, ListFilter } from "../../shell/assets/library-filter-state.ts";
import type { TextKey } from "../../shell/i18n.ts";
import type { LibraryStore } from "../../shell/store.ts";
import { colorLabels } from "../marks/color-labels.ts";
import { isProject } from "../sidebar/project-tree.ts";

/** A filter with a button and a popover of its own. */
export interface FilterField {
  /** The list of the filter record that it edits. */
  stateKey: ListFilter;
  buttonId: string;
  labelKey: TextKey;
  /** What can be chosen, before the selection is added. */
  offer: (library: LibraryStore) => Offered;
  hasCounts?: boolean;
  /** These stand in the row only when they were added, or when something is selected in them. */
  isOptional?: boolean;
}
type Offered = readonly { value: string; count?: number }[];

export const filterFields: readonly FilterField[] = [
  ofFacet("assetTypes", "filter-asset-type-btn", "libraryCommand.assetType"),
  ofFacet("fileFormats", "filter-file-format-btn", "libraryCommand.fileFormat"),
  ofFacet("fileStates", "filter-file-state-btn", "libraryCommand.fileState"),
  ofFacet("sources", "filter-source-btn", "libraryCommand.source"),
  { ...optional("tags", "filter-tags-btn", "libraryCommand.field.tags", countLoadedTags), hasCounts: true },
  optional("projects", "filter-projects-btn", "libraryCommand.field.projects", listProjects),
  optional("dateRanges", "filter-date-btn", "libraryCommand.field.date", always("1d", "7d", "30d", "365d")),
  optional("ratings", "filter-rating-btn", "libraryCommand.field.rating", always("0", "1", "2", "3", "4", "5")),
  optional(
    "colors",
    "filter-color-btn",
    "libraryCommand.field.color",
    always(...colorLabels.map(({ key }) => key), "none"),
  ),
  optional("favorites", "filter-favorite-btn", "libraryCommand.field.favorite", always("favorite", "not_favorite")),
  optional("inboxStates", "filter-inbox-btn", "libraryCommand.field.inbox", always("active", "inbox", "ignored")),
  optional(
    "analysisStates",
    "filter-analysis-btn",
    "libraryCommand.field.analysis",
    always("pending", "processing", "done", "error"),
  ),
  optional(
    "previewStates",
    "filter-preview-btn",
    "libraryCommand.field.preview",
    always("pending", "done", "failed", "skipped_large"),
  ),
  optional(
    "storageModes",
    "filter-storage-btn",
    "libraryCommand.field.storage",
    always("copy", "index", "managed", "external", "staged-download"),
  ),
];

/** Files of these types get a preview of their own; only meshes are analysed too. */
const TYPES_WITH_PREVIEW = new Set(
  "3d_model image video audio document spreadsheet archive font data ai_asset".split(" "),
);

/** The optional fields that mean something for the chosen asset types, in their order. */
export function availableOptionalFields({ assetTypes }: LibraryFilters): FilterField[] {
  const onlyType = assetTypes.length === 1 ? assetTypes[0]! : "";
  const isMeaningful: Partial<Record<ListFilter, boolean>> = {
    analysisStates: onlyType === "3d_model",
    previewStates: TYPES_WITH_PREVIEW.has(onlyType),
  };
  return filterFields.filter(({ stateKey, isOptional }) => isOptional && (isMeaningful[stateKey] ?? true));
}

/** The fields of the filter row, in their order. One in use stays, whether it is available or not. */
export function visibleFields(filters: LibraryFilters): FilterField[] {
  const available = availableOptionalFields(filters);
  return filterFields.filter(
    (field) => !field.isOptional || isInUse(field, filters) || (available.includes(field) && isAdded(field, filters)),
  );
}

export function isInUse({ stateKey }: FilterField, filters: LibraryFilters): boolean {
  return filters[stateKey].length > 0;
}

/** Whether the user has put an optional field into the row. The record keeps the names in small letters. */
export function isAdded({ stateKey }: FilterField, { optionalFields }: LibraryFilters): boolean {
  return optionalFields.some((name) => name.toLowerCase() === stateKey.toLowerCase());
}

function ofFacet(stateKey: ListFilter & keyof LibraryFacets, buttonId: string, labelKey: TextKey): FilterField {
  return { stateKey, buttonId, labelKey, offer: ({ libraryFacets }) => libraryFacets[stateKey], hasCounts: true };
}

function optional(
  stateKey: ListFilter,
  buttonId: string,
  labelKey: TextKey,
  offer: (library: LibraryStore) => Offered,
): FilterField {
  return { stateKey, buttonId, labelKey, offer, isOptional: true };
}

function always(...values: string[]): () => Offered {
  return () => values.map((value) => ({ value }));
}

function listProjects({ collections }: LibraryStore): Offered {
  return collections.filter(isProject).map(({ id }) => ({ value: id }));
}

/** The server counts no tags under the other filters, so the loaded assets have to do. */
function countLoadedTags({ models }: LibraryStore): Offered {
  const counts = new Map<string, number>();
  for (const { tags } of models) {
    for (const tag of new Set((tags ?? []).map((text) => text.trim().toLowerCase()))) {
      counts.set(tag, (counts.get(tag) ?? 0) + 1);
    }
  }
  return [...counts].map(([value, count]) => ({ value, count }));
}
