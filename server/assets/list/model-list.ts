import type { Database } from "better-sqlite3";
import type { LibraryFacets, ScopeSummary } from "../../../common/library-figures.ts";
import { type AssetRecord, type ModelRow, rowToModel } from "../../db/asset-record.ts";
import { readModelFacets } from "./model-facets.ts";
import { registerModelFilters } from "./model-filter-query.ts";
import { firstText, type ModelListQuery, readListScopes } from "./model-list-conditions.ts";
import { readModelScopeSummary } from "./model-scope-summary.ts";
import { createCensusTaker, type Scope } from "./scope-census.ts";

export interface ModelListResult {
  models: AssetRecord[];
  total: number;
  page: number;
  pages: number;
  summary: ScopeSummary;
  facets: LibraryFacets;
}

export const DEFAULT_LIMIT = 48;
const MAX_LIMIT = 10_000;

interface Order {
  by: string;
  /** The same order from its end. */
  reversed: string;
  /** Leads through the assets in this order, but for those that are alike in its first column. */
  index?: string;
}

/** Every order ends with the id, so that pages neither repeat nor skip an asset. */
const ORDERS: Record<string, Order> = {
  date: { by: "addedAt DESC, id", reversed: "addedAt, id DESC", index: "idx_m_addedAt" },
  date_asc: { by: "addedAt, id DESC", reversed: "addedAt DESC, id", index: "idx_m_addedAt" },
  name: { by: "name COLLATE NOCASE, id", reversed: "name COLLATE NOCASE DESC, id DESC", index: "idx_m_name" },
  name_desc: { by: "name COLLATE NOCASE DESC, id DESC", reversed: "name COLLATE NOCASE, id", index: "idx_m_name" },
  rating: { by: "rating DESC, addedAt DESC, id", reversed: "rating, addedAt, id DESC" },
  size: { by: "COALESCE(volumeCm3, 0) DESC, id", reversed: "COALESCE(volumeCm3, 0), id DESC" },
  print: { by: "printCount DESC, id", reversed: "printCount, id DESC" },
  order_asc: { by: "sortOrder, addedAt DESC, id", reversed: "sortOrder DESC, addedAt, id DESC" },
};

/** Answers one page of assets for any combination of filters, with counts of everything that matches. */
export function createModelList(db: Database): (query: ModelListQuery) => ModelListResult {
  registerModelFilters(db);
  // One transaction: the page and the counts are of the same moment, even while other programs write.
  return db.transaction((query) => {
    const { matching, facets } = readListScopes(db, query);
    const takeCensus = createCensusTaker(db);
    const summary = readModelScopeSummary(db, matching, [], takeCensus);
    const limit = Math.min(positiveInteger(query.limit, DEFAULT_LIMIT), MAX_LIMIT);
    // Outside agents count in assets instead of pages.
    const offset = firstText(query.page)
      ? (positiveInteger(query.page, 1) - 1) * limit
      : Math.max(0, Number.parseInt(firstText(query.offset), 10) || 0);
    return {
      models: readPage(db, matching, {
        sort: firstText(query.sort),
        limit,
        offset,
        matches: summary.assets,
      }),
      total: summary.assets,
      page: Math.floor(offset / limit) + 1,
      pages: Math.ceil(summary.assets / limit),
      summary,
      facets: readModelFacets(db, facets, [], takeCensus),
    };
  });
}

/** The assets that a query selects, in its order, without the figures that the list has beside them. */
export function findModels(
  db: Database,
  query: ModelListQuery,
  range: { limit: number; offset?: number },
): AssetRecord[] {
  const find = db.transaction(() => {
    const { matching } = readListScopes(db, query);
    const matches = countAssets(db, matching);
    return readPage(db, matching, { sort: firstText(query.sort), offset: 0, ...range, matches });
  });
  return find();
}

interface PageRange {
  sort: string;
  limit: number;
  offset: number;
  /** How many assets the scope has. */
  matches: number;
}

/** Sorts nothing but the numbers of the rows, from the nearer end, and then fetches the rows of the page alone. */
function readPage(db: Database, { where, params = [] }: Scope, range: PageRange): AssetRecord[] {
  const { sort, offset, matches } = range;
  const limit = Math.min(range.limit, matches - offset);
  if (limit <= 0) return [];
  const order = Object.hasOwn(ORDERS, sort) ? ORDERS[sort]! : ORDERS.date!;
  const fromEnd = matches - offset - limit;
  const isNearEnd = fromEnd < offset;
  const skipped = isNearEnd ? fromEnd : offset;
  const walksIndex = order.index && isSoonFound(db, { wanted: skipped + limit, matches });
  const rowids = db
    .prepare<unknown[], number>(`
      SELECT rowid FROM models ${walksIndex ? `INDEXED BY ${order.index}` : ""}
      ${where}
      ORDER BY ${isNearEnd ? order.reversed : order.by}
      LIMIT ? OFFSET ?
    `)
    .pluck()
    .all(...params, limit, skipped);
  if (isNearEnd) rowids.reverse();
  // The cross join keeps the order of the list.
  return db
    .prepare<[string], ModelRow>(
      "SELECT models.* FROM json_each(?) AS row CROSS JOIN models ON models.rowid = row.value",
    )
    .all(JSON.stringify(rowids))
    .map((row) => rowToModel(row));
}

/** Whether walking through the library until enough assets match looks at fewer than there are matches to be sorted. */
function isSoonFound(db: Database, { wanted, matches }: { wanted: number; matches: number }): boolean {
  const walked = (wanted / matches) * countAssets(db, { where: "" });
  return walked < matches;
}

function countAssets(db: Database, { where, params = [] }: Scope): number {
  return db
    .prepare<unknown[], number>(`SELECT COUNT(*) FROM models ${where}`)
    .pluck()
    .get(...params)!;
}

function positiveInteger(value: unknown, usual: number): number {
  return Math.max(1, Number.parseInt(firstText(value), 10) || usual);
}
