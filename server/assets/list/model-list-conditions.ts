import type { Database } from "better-sqlite3";
import type { LibraryFacets } from "../../../common/library-figures.ts";
import { spellingsOf } from "../../files/name-spelling.ts";
import { sanitizeFts } from "./full-text-query.ts";
import type { FacetScopes } from "./model-facets.ts";
import {
  appendAssetTypeFilter,
  appendCoverStateFilter,
  appendFileFormatFilter,
  appendFileStateFilter,
  appendSourceFilter,
  HAS_FILE_ROW,
  normalizeMultiValue,
  placeholders,
} from "./model-filter-query.ts";
import type { Scope } from "./scope-census.ts";
import { appendSmartRules } from "./smart-rules.ts";

/** The query keys as they arrive: a text, or a list when a key was repeated. */
export type ModelListQuery = Readonly<Record<string, unknown>>;

interface Conditions {
  conds: string[];
  params: unknown[];
}

const DAY_MS = 86_400_000;
const DAYS_OF_RANGE: Record<string, number> = { "1d": 1, "7d": 7, "30d": 30, "365d": 365 };
export const INBOX_STATES = ["active", "inbox", "ignored"];
const ANALYSIS_STATES = ["pending", "processing", "done", "error"];
const PREVIEW_STATES = ["pending", "done", "failed", "skipped_large"];
const STORAGE_MODES = ["copy", "index", "managed", "external", "staged-download"];

const BUILT_IN_COLLECTIONS: Record<string, string> = {
  unprinted: "models.printCount = 0",
  printed: "models.printCount > 0",
  nofiles: `NOT ${HAS_FILE_ROW}`,
};

/** The trigram index finds nothing shorter, and most Chinese words are. */
const SHORTEST_INDEXED = 3;

/** What each key of the query adds; a value that it can't use adds nothing. */
const FILTERS: Record<string, (to: Conditions, value: unknown, db: Database) => void> = {
  trash(to, value) {
    // The plus keeps SQLite off the index on `deleted`: nearly all assets are live, and would be fetched one by one.
    add(to, firstText(value) ? "models.deleted = 1" : "+models.deleted = 0");
  },
  collection: addCollection,
  q: addSearch,
  tags: addAllTags,
  status(to, value) {
    const status = firstText(value);
    if (status) add(to, "models.status = ?", Number.parseInt(status, 10) || 2);
  },
  inbox_status: (to, value) =>
    addInboxStates(
      to,
      [firstText(value)].filter((state) => INBOX_STATES.includes(state)),
    ),
  rating(to, value) {
    const rating = Number.parseInt(firstText(value), 10);
    if (!Number.isNaN(rating)) add(to, "models.rating >= ?", rating);
  },
  color(to, value) {
    const color = firstText(value);
    if (color) add(to, "models.colorLabel = ?", color);
  },
  tag_any(to, value) {
    const tags = normalizeMultiValue(value);
    if (tags.length === 0) return;
    add(to, `models.id IN (SELECT modelId FROM model_tags WHERE tag IN (${placeholders(tags)}))`, ...tags);
  },
  project_any(to, value) {
    const ids = normalizeMultiValue(value, { lowercase: false });
    if (ids.length === 0) return;
    const members = `SELECT modelId FROM model_collections WHERE collectionId IN (${placeholders(ids)})`;
    add(to, `(models.collectionId IN (${placeholders(ids)}) OR models.id IN (${members}))`, ...ids, ...ids);
  },
  date_range(to, value) {
    const range = firstText(value).trim().toLowerCase();
    if (Object.hasOwn(DAYS_OF_RANGE, range)) add(to, "models.addedAt >= ?", daysAgo(DAYS_OF_RANGE[range]!));
  },
  rating_any(to, value) {
    const ratings = normalizeMultiValue(value).map((rating) => Number.parseInt(rating, 10));
    addOneOf(
      to,
      "COALESCE(models.rating, 0)",
      ratings.filter((rating) => rating >= 0 && rating <= 5),
    );
  },
  color_any(to, value) {
    const colors = normalizeMultiValue(value);
    if (colors.length === 0) return;
    const named = colors.filter((color) => color !== "none");
    const unlabelled = colors.includes("none") ? " OR COALESCE(models.colorLabel, '') = ''" : "";
    add(to, `(models.colorLabel IN (${placeholders(named)})${unlabelled})`, ...named);
  },
  favorite_state(to, value) {
    const states = allowedValues(value, ["favorite", "not_favorite"]);
    if (states.length === 1) add(to, "COALESCE(models.isFavorite, 0) = ?", states[0] === "favorite" ? 1 : 0);
  },
  inbox_any: (to, value) => addInboxStates(to, allowedValues(value, INBOX_STATES)),
  analysis_any: (to, value) => addOneOf(to, "models.analysis_status", allowedValues(value, ANALYSIS_STATES)),
  preview_any: (to, value) => addOneOf(to, "models.preview_status", allowedValues(value, PREVIEW_STATES)),
  storage_mode: (to, value) => addOneOf(to, "models.storageMode", allowedValues(value, STORAGE_MODES)),
  cover_state: ({ conds }, value) => appendCoverStateFilter(conds, value),
};

const FACET_FILTERS: Record<keyof LibraryFacets, (to: Conditions, query: ModelListQuery) => void> = {
  sources: ({ conds, params }, query) => appendSourceFilter(conds, params, query.source),
  assetTypes: ({ conds, params }, query) => appendAssetTypeFilter(conds, params, query.asset_type),
  fileFormats: ({ conds, params }, query) => appendFileFormatFilter(conds, params, query.file_format),
  fileStates: ({ conds, params }, query) => appendFileStateFilter(conds, params, query.file_state),
};

/**
 * What a query selects, and the assets that each facet counts: those that the filters of the other facets leave, so
 * that it shows every value that could still be chosen beside the chosen ones.
 */
export function readListScopes(db: Database, query: ModelListQuery): { matching: Scope; facets: FacetScopes } {
  const base: Conditions = { conds: [], params: [] };
  for (const [key, filter] of Object.entries(FILTERS)) filter(base, query[key], db);

  const scopeWithout = (left?: keyof LibraryFacets): Scope => {
    const conditions = { conds: [...base.conds], params: [...base.params] };
    for (const [facet, filter] of Object.entries(FACET_FILTERS)) {
      if (facet !== left) filter(conditions, query);
    }
    // With no condition but the first, only the trash is left out.
    const isWholeLibrary = conditions.conds.length === 1 && !firstText(query.trash);
    return {
      where: `WHERE ${conditions.conds.join(" AND ")}`,
      params: conditions.params,
      allBut: isWholeLibrary ? { where: "WHERE models.deleted > 0" } : undefined,
    };
  };
  return {
    matching: scopeWithout(),
    facets: {
      assetTypes: scopeWithout("assetTypes"),
      fileFormats: scopeWithout("fileFormats"),
      fileStates: scopeWithout("fileStates"),
      sources: scopeWithout("sources"),
    },
  };
}

function addCollection(to: Conditions, value: unknown, db: Database): void {
  const id = firstText(value);
  if (!id) return;
  if (Object.hasOwn(BUILT_IN_COLLECTIONS, id)) add(to, BUILT_IN_COLLECTIONS[id]!);
  else if (id === "recent") add(to, "models.addedAt >= ?", daysAgo(7));
  else addStoredCollection(to, id, db);
}

function addStoredCollection(to: Conditions, id: string, db: Database): void {
  const collection = db
    .prepare<[string], { type: string | null; rules: string | null }>(
      "SELECT type, rules FROM collections WHERE id = ?",
    )
    .get(id);
  if (collection?.type === "smart") appendSmartRules(to.conds, to.params, collection.rules);
  else add(to, "models.collectionId = ?", id);
}

/** The search runs once, here; the statements of the answer only look at what it found. */
function addSearch(to: Conditions, value: unknown, db: Database): void {
  const query = firstText(value);
  if (!query) return;
  // Names that come from a Mac have "ö" as two letters, an "o" and its dots, where keyboards write one.
  const found = spellingsOf(query).flatMap((spelling) => findAssets(db, spelling));
  add(to, "models.rowid IN (SELECT value FROM json_each(?))", JSON.stringify(found));
}

function findAssets(db: Database, query: string): number[] {
  const find = (sql: string, ...params: string[]) =>
    db
      .prepare<string[], number>(sql)
      .pluck()
      .all(...params);
  const containsQuery = `%${query}%`;
  const phrase = sanitizeFts(query);
  if (!phrase) return find("SELECT rowid FROM models WHERE name LIKE ? OR code LIKE ?", containsQuery, containsQuery);

  const words = phrase.slice(1, -1);
  if ([...words].length < SHORTEST_INDEXED) {
    const sql = "SELECT rowid FROM models WHERE name LIKE ? OR notes LIKE ? OR tags LIKE ? OR code LIKE ?";
    return find(sql, ...Array(3).fill(`%${words}%`), containsQuery);
  }
  const sql = `
    SELECT rowid FROM models_fts WHERE models_fts MATCH ?
    UNION ALL
    SELECT rowid FROM models WHERE code LIKE ?
  `;
  const found = find(sql, phrase, containsQuery);
  // The index is asked without the signs that it takes for syntax, and so misses "X-Wing (2)" when just that is typed.
  if (words === query.trim()) return found;
  const sameText = "SELECT rowid FROM models WHERE name LIKE ? OR notes LIKE ? OR tags LIKE ?";
  return [...found, ...find(sameText, ...Array(3).fill(`%${query.trim()}%`))];
}

function addAllTags(to: Conditions, value: unknown): void {
  const tags = [...new Set(firstText(value).split(",").map(trimmedLowerCase).filter(Boolean))];
  if (tags.length === 0) return;
  add(
    to,
    `models.id IN (
      SELECT modelId FROM model_tags
      WHERE tag IN (SELECT value FROM json_each(?))
      GROUP BY modelId
      HAVING COUNT(*) = ?
    )`,
    JSON.stringify(tags),
    tags.length,
  );
}

function add(to: Conditions, condition: string, ...values: unknown[]): void {
  to.conds.push(condition);
  to.params.push(...values);
}

function addOneOf(to: Conditions, expression: string, values: readonly (string | number)[]): void {
  if (values.length > 0) add(to, `${expression} IN (${placeholders(values)})`, ...values);
}

/** Nearly all assets are active. The index holds the others only, and SQLite has to be told that they are enough. */
function addInboxStates(to: Conditions, states: readonly string[]): void {
  addOneOf(to, "models.inbox_status", states);
  if (states.length > 0 && !states.includes("active")) add(to, "models.inbox_status != 'active'");
}

function allowedValues(value: unknown, allowed: readonly string[]): string[] {
  return normalizeMultiValue(value).filter((item) => allowed.includes(item));
}

/** The value of a key that takes one; of a repeated key the first counts. */
export function firstText(value: unknown): string {
  return String((Array.isArray(value) ? value[0] : value) ?? "");
}

const trimmedLowerCase = (text: string) => text.trim().toLowerCase();
const daysAgo = (days: number) => new Date(Date.now() - days * DAY_MS).toISOString();
