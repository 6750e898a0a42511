import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { ModelRow } from "../db/asset-record.ts";

/** The longest that a request has to wait for its turn. */
const TURN_MS = 5;

/**
 * Visits the assets that meet a condition (SQL of the caller's own), one after the other, and lets others have their turn
 * again and again. Each is read right before its visit: as long as that doesn't wait, it changes the asset as it is.
 */
export async function forEachAsset(
  db: Database,
  condition: string,
  visit: (asset: ModelRow) => unknown,
  signal?: AbortSignal,
): Promise<void> {
  const ids = db.prepare<[], string>(`SELECT id FROM models WHERE ${condition} ORDER BY rowid`).pluck().all();
  const readAsset = db.prepare<[string], ModelRow>(`SELECT * FROM models WHERE id = ? AND (${condition})`);
  let endOfTurn = 0;
  for (const id of ids) {
    if (performance.now() >= endOfTurn) {
      await nextTurn();
      endOfTurn = performance.now() + TURN_MS;
    }
    signal?.throwIfAborted();
    const asset = readAsset.get(id);
    if (asset) await visit(asset);
  }
}
