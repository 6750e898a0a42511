import type { Database } from "better-sqlite3";
import { createCensusTaker } from "./scope-census.ts";

export interface ModelScopeSummary {
  assets: number;
  files: number;
}

/** How many assets a WHERE clause over `models` selects, and how many files they have. */
export function readModelScopeSummary(
  db: Database,
  where: string,
  params: readonly unknown[] = [],
  takeCensus = createCensusTaker(db),
): ModelScopeSummary {
  const census = takeCensus({ where, params });
  return { assets: census.assets, files: census.files.rows };
}
