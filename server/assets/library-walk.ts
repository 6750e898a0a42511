import type { Database } from "better-sqlite3";
import type { ModelRow } from "../db/asset-record.ts";
import { createTurnTaking } from "../db/turn-taking.ts";

/** So many rows are looked through in a moment; those of a large library would hold up everybody. */
const ROWS_AT_ONCE = 5000;

/**
 * Visits the assets that meet a condition (SQL of the caller's own), one after the other, and lets others have their turn
 * again and again. Each is read right before its visit: as long as that doesn't wait, it changes the asset as it is.
 * Assets that come in meanwhile aren't visited. A visit that asks the disk for each file gives way itself, too.
 */
export async function forEachAsset(
  db: Database,
  condition: string,
  visit: (asset: ModelRow, giveWay: () => Promise<void>) => unknown,
  signal?: AbortSignal,
): Promise<void> {
  const lastRow = db.prepare<[], number | null>("SELECT MAX(rowid) FROM models").pluck().get() ?? 0;
  // An index on the condition would lead through the whole library again for each part of it.
  const findAssets = db
    .prepare<[number, number], string>(`
      SELECT id FROM models NOT INDEXED
      WHERE rowid > ? AND rowid <= ? AND (${condition})
      ORDER BY rowid
    `)
    .pluck();
  const readAsset = db.prepare<[string], ModelRow>(`SELECT * FROM models WHERE id = ? AND (${condition})`);
  const takeTurns = createTurnTaking();
  for (let row = 0; row < lastRow; row += ROWS_AT_ONCE) {
    await giveWay();
    for (const id of findAssets.all(row, Math.min(row + ROWS_AT_ONCE, lastRow))) {
      await giveWay();
      const asset = readAsset.get(id);
      if (asset) await visit(asset, giveWay);
    }
  }

  async function giveWay(): Promise<void> {
    await takeTurns();
    signal?.throwIfAborted();
  }
}
