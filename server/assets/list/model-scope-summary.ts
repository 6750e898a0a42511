import type { Database } from "better-sqlite3";
import type { ScopeSummary } from "../../../common/library-figures.ts";
import { createCensusTaker, type Scope } from "./scope-census.ts";

/** How many assets a scope or a WHERE clause over `models` selects, and how many files they have. */
export function readModelScopeSummary(
  db: Database,
  scopeOrWhere: Scope | string,
  params: readonly unknown[] = [],
  takeCensus = createCensusTaker(db),
): ScopeSummary {
  const census = takeCensus(typeof scopeOrWhere === "string" ? { where: scopeOrWhere, params } : scopeOrWhere);
  return { assets: census.assets, files: census.files().rows };
}
