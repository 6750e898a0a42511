import type { LibraryFilters, ListFilter, ScopeType } from "../../shell/assets/library-filter-state.ts";

export const LIBRARY_PAGE_SIZE = 500;

/** What the server calls the orders that can be chosen here. */
const SORTS: Readonly<Record<string, string>> = {
  addedAt_desc: "date",
  addedAt_asc: "date_asc",
  name_asc: "name",
  name_desc: "name_desc",
  print_desc: "print",
  order_asc: "order_asc",
};

/** What the server calls the filters that narrow the list, in the order in which their chips stand. */
export const FILTER_PARAMETERS: Readonly<Record<Exclude<ListFilter, "optionalFields">, string>> = {
  assetTypes: "asset_type",
  fileFormats: "file_format",
  fileStates: "file_state",
  coverStates: "cover_state",
  sources: "source",
  tags: "tag_any",
  projects: "project_any",
  dateRanges: "date_range",
  ratings: "rating_any",
  colors: "color_any",
  favorites: "favorite_state",
  inboxStates: "inbox_any",
  analysisStates: "analysis_any",
  previewStates: "preview_any",
  storageModes: "storage_mode",
};

/** The parameter that stands for a scope; its value is the scope's id unless it is written here. */
const SCOPE_PARAMETERS: Readonly<Record<ScopeType, readonly [parameter: string, value?: string] | null>> = {
  all: null,
  history: null,
  inbox: ["inbox_status", "inbox"],
  recent: ["collection", "recent"],
  nofiles: ["collection", "nofiles"],
  trash: ["trash", "1"],
  project: ["collection"],
  smart: ["collection"],
  tag: ["tags"],
  source: ["source"],
  color: ["color"],
};

/** What `GET /api/models` is asked for one page of the assets that the filters describe. */
export function buildModelQuery(
  filters: LibraryFilters,
  page = filters.page,
  limit = LIBRARY_PAGE_SIZE,
): URLSearchParams {
  const sort = Object.hasOwn(SORTS, filters.sortBy) ? SORTS[filters.sortBy]! : SORTS.addedAt_desc!;
  const query = new URLSearchParams({ page: String(page), limit: String(limit), sort });
  if (filters.query) query.set("q", filters.query);
  for (const [filter, parameter] of Object.entries(FILTER_PARAMETERS) as [ListFilter, string][]) {
    const values = filter === "dateRanges" ? widestRange(filters.dateRanges) : filters[filter];
    if (values.length > 0) query.set(parameter, values.join(","));
  }
  const [parameter, value = filters.scope.id] = SCOPE_PARAMETERS[filters.scope.type] ?? [];
  if (parameter && value) query.set(parameter, value); // in a source's scope, that source alone counts
  return query;
}

/** Whether the filters leave anything out, apart from what isn't in the chosen project or smart view. */
export function isNarrowed(filters: LibraryFilters): boolean {
  const query = buildModelQuery(filters);
  for (const parameter of ["page", "limit", "sort", "collection"]) query.delete(parameter);
  return query.size > 0;
}

/** The server takes one range, such as "30d"; the widest holds all others. */
function widestRange(ranges: readonly string[]): string[] {
  return [...ranges].sort((one, other) => Number.parseInt(other, 10) - Number.parseInt(one, 10)).slice(0, 1);
}
