import type { Database } from "better-sqlite3";
import { type AssetRecord, type ModelRow, rowToModel } from "../../db/asset-record.ts";
import { placeholders } from "../list/model-filter-query.ts";

export const MAX_EXPORTED_ASSETS = 50_000;

const IDS_PER_QUERY = 500;
const MAX_HISTORY = 200;

/** The ids of a selection as texts, each once. */
export function readSelection(ids: readonly unknown[]): string[] {
  return [...new Set(ids.map((id) => String(id || "").trim()).filter(Boolean))];
}

// In both statements, the plus keeps SQLite off the index on `deleted`: nearly all assets are live.

/** Which assets of a selection exist outside the trash, in the order of the selection. */
export function resolveSelection(db: Database, ids: readonly string[]) {
  const found = new Map<string, AssetRecord>();
  for (let start = 0; start < ids.length; start += IDS_PER_QUERY) {
    const rows = db
      .prepare<[string], ModelRow>("SELECT * FROM models WHERE +deleted = 0 AND id IN (SELECT value FROM json_each(?))")
      .all(JSON.stringify(ids.slice(start, start + IDS_PER_QUERY)));
    for (const row of rows) found.set(row.id, rowToModel(row));
  }
  return {
    requested: ids.length,
    resolved: found.size,
    missingIds: ids.filter((id) => !found.has(id)),
    models: ids.flatMap((id) => found.get(id) ?? []),
  };
}

/** How many of the assets that somebody looked at lately still exist outside the trash. */
export function countRemaining(db: Database, history: readonly unknown[]): number {
  const ids = history.slice(0, MAX_HISTORY);
  if (ids.length === 0) return 0;
  return db
    .prepare<unknown[], number>(`SELECT COUNT(*) FROM models WHERE +deleted = 0 AND id IN (${placeholders(ids)})`)
    .pluck()
    .get(...ids)!;
}
