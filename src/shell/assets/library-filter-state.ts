import { isPlainRecord, type UnknownRecord } from "../../../common/exact-record.ts";

export const SCOPE_TYPES = [
  "all",
  "inbox",
  "recent",
  "history",
  "trash",
  "project",
  "smart",
  "tag",
  "nofiles",
  "source",
  "color",
] as const;
export type ScopeType = (typeof SCOPE_TYPES)[number];

/** Which part of the library is shown; `id` names the project, smart view, tag, source or colour. */
export interface LibraryScope {
  type: ScopeType;
  id: string | null;
}

const DEFAULT_SORT = "addedAt_desc";

const lowerCased = (text: string) => text.toLowerCase();

/** The filters that are lists, and how a member of each is brought into its normal form. */
const LIST_FILTERS = {
  assetTypes: lowerCased,
  fileFormats: (text: string) => text.toLowerCase().replace(/^\.+/, ""),
  fileStates: lowerCased,
  coverStates: (text: string) => (text.toLowerCase() === "missing" ? "missing" : ""),
  sources: lowerCased,
  optionalFields: lowerCased,
  tags: lowerCased,
  projects: (text: string) => text,
  dateRanges: lowerCased,
  ratings: lowerCased,
  colors: lowerCased,
  favorites: lowerCased,
  inboxStates: lowerCased,
  analysisStates: lowerCased,
  previewStates: lowerCased,
  storageModes: lowerCased,
};
export type ListFilter = keyof typeof LIST_FILTERS;
export type ViewMode = "grid" | "list";

/** Everything that a request for the library is built from, always in normal form. */
export interface LibraryFilters extends Record<ListFilter, string[]> {
  scope: LibraryScope;
  query: string;
  sortBy: string;
  page: number;
  viewMode: ViewMode;
}

/** What narrows or reorders the list sends the reader back to its first page. */
const PAGE_RESETTING: ReadonlySet<string> = new Set(
  ["scope", "query", "sortBy", ...Object.keys(LIST_FILTERS)].filter((name) => name !== "optionalFields"),
);

export function normalizeLibraryFilters(value?: unknown): LibraryFilters {
  const given = isPlainRecord(value) ? value : {};
  return {
    scope: normalizeScope(given.scope),
    query: textOf(given.query).trim(),
    ...normalizeLists(given),
    sortBy: textOf(given.sortBy) || DEFAULT_SORT,
    page: Math.max(1, Number.parseInt(textOf(given.page), 10) || 1),
    viewMode: given.viewMode === "list" ? "list" : "grid",
  };
}

/** The normal form of a value of one of the lists; empty for what can't be one. */
export function normalizeFilterValue(filter: ListFilter, value: unknown): string {
  return LIST_FILTERS[filter](textOf(value).trim());
}

export function mergeLibraryFilters(
  current: LibraryFilters,
  patch: Partial<LibraryFilters>,
  { resetPage = true }: { resetPage?: boolean } = {},
): LibraryFilters {
  const startsOver = resetPage && Object.keys(patch).some((name) => PAGE_RESETTING.has(name));
  const page = startsOver ? 1 : (patch.page ?? current.page);
  return normalizeLibraryFilters({ ...current, ...patch, page });
}

function normalizeScope(value: unknown): LibraryScope {
  const scope = isPlainRecord(value) ? value : {};
  const type = SCOPE_TYPES.find((known) => known === textOf(scope.type).trim());
  return type ? { type, id: textOf(scope.id) || null } : { type: "all", id: null };
}

function normalizeLists(given: UnknownRecord): Record<ListFilter, string[]> {
  const lists = Object.entries(LIST_FILTERS).map(([name, normalizeMember]) => {
    const members = Array.isArray(given[name]) ? given[name] : [];
    const texts = members.map((member) => normalizeMember(textOf(member).trim()));
    return [name, [...new Set(texts)].filter(Boolean)];
  });
  return Object.fromEntries(lists);
}

function textOf(value: unknown): string {
  return String(value ?? "");
}
