import type { Database } from "better-sqlite3";
import type { ModelRow } from "../db/asset-record.ts";
import { createTurnTaking } from "../db/turn-taking.ts";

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
  const giveWay = createTurnTaking();
  for (const id of ids) {
    await giveWay();
    signal?.throwIfAborted();
    const asset = readAsset.get(id);
    if (asset) await visit(asset);
  }
}
