import type { Database } from "better-sqlite3";
import type { LibraryFacets, ScopeSummary } from "../../../common/library-figures.ts";
import { type AssetRecord, type ModelRow, rowToModel } from "../../db/asset-record.ts";
import { readModelFacets } from "../../db/model-facets.ts";
import { registerModelFilters } from "../../db/model-filter-query.ts";
import { readModelScopeSummary } from "../../db/model-scope-summary.ts";
import { createCensusTaker, type Scope } from "../../db/scope-census.ts";
import { firstText, type ModelListQuery, readListScopes } from "./model-list-conditions.ts";

export interface ModelListResult {
  models: AssetRecord[];
  total: number;
  page: number;
  pages: number;
  summary: ScopeSummary;
  facets: LibraryFacets;
}

const DEFAULT_LIMIT = 48;
const MAX_LIMIT = 10_000;

/** Every order ends with the id, so that pages neither repeat nor skip an asset. */
const ORDERS = {
  date: "addedAt DESC, id",
  date_asc: "addedAt, id DESC",
  name: "name COLLATE NOCASE, id",
  name_desc: "name COLLATE NOCASE DESC, id DESC",
  rating: "rating DESC, addedAt DESC, id",
  size: "COALESCE(volumeCm3, 0) DESC, id",
  print: "printCount DESC, id",
  order_asc: "sortOrder, addedAt DESC, id",
};

/** Answers one page of assets for any combination of filters, with counts of everything that matches. */
export function createModelList(db: Database): (query: ModelListQuery) => ModelListResult {
  registerModelFilters(db);
  return function listModels(query) {
    const { matching, facets } = readListScopes(db, query);
    const takeCensus = createCensusTaker(db);
    const summary = readModelScopeSummary(db, matching, [], takeCensus);
    const page = positiveInteger(query.page, 1);
    const limit = Math.min(positiveInteger(query.limit, DEFAULT_LIMIT), MAX_LIMIT);
    return {
      models: readPage(db, matching, { sort: firstText(query.sort), limit, offset: (page - 1) * limit }),
      total: summary.assets,
      page,
      pages: Math.ceil(summary.assets / limit),
      summary,
      facets: readModelFacets(db, facets, [], takeCensus),
    };
  };
}

/** The assets that a query selects, in its order, without the figures that the list has beside them. */
export function findModels(
  db: Database,
  query: ModelListQuery,
  range: { limit: number; offset?: number },
): AssetRecord[] {
  return readPage(db, readListScopes(db, query).matching, { sort: firstText(query.sort), offset: 0, ...range });
}

function readPage(
  db: Database,
  { where, params = [] }: Scope,
  { sort, limit, offset }: { sort: string; limit: number; offset: number },
): AssetRecord[] {
  const order = Object.hasOwn(ORDERS, sort) ? ORDERS[sort as keyof typeof ORDERS] : ORDERS.date;
  const rows = db
    .prepare<unknown[], ModelRow>(`
      SELECT * FROM models
      ${where}
      ORDER BY ${order}
      LIMIT ? OFFSET ?
    `)
    // A larger offset than SQLite can count to is an error there.
    .all(...params, limit, Math.min(offset, Number.MAX_SAFE_INTEGER));
  return rows.map((row) => rowToModel(row));
}

function positiveInteger(value: unknown, usual: number): number {
  return Math.max(1, Number.parseInt(firstText(value), 10) || usual);
}
