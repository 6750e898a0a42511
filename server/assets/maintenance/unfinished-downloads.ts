/*
 * Finds imported assets that still have no files half an hour after they were added, and moves
 * them to the trash. Listing changes nothing; the list is handed to the second function, which
 * checks each asset again before it trashes and records it.
 */
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";

type UnfinishedAsset = Pick<ModelRow, "id" | "name">;

/**
 * A younger asset may still be downloading.
 */
const GIVEN_UP_AFTER_MS = 30 * 60_000;

/** Imports from MakerWorld make the asset first and then download its files; these never got theirs. */
export function listUnfinishedDownloads(db: Database): UnfinishedAsset[] {
  // A missing file list counts as an empty one. `addedAt` is compared as text, which follows time
  // for ISO strings in UTC.
  return db
    .prepare<[string], UnfinishedAsset>(`
      SELECT id, name FROM models
      WHERE deleted = 0 AND source = 'makerworld' AND COALESCE(files, '[]') = '[]' AND addedAt < ?
      ORDER BY addedAt DESC
    `)
    .all(new Date(Date.now() - GIVEN_UP_AFTER_MS).toISOString());
}

export function trashUnfinishedDownloads(
  library: ChangeServices & { db: Database },
  assets: readonly UnfinishedAsset[],
  actor?: EventActor,
): void {
  // One of them may have got its files since it was listed.
  const trash = library.db.prepare(`
    UPDATE models SET deleted = 1, deletedAt = ?
    WHERE id = ? AND COALESCE(files, '[]') = '[]'
  `);
  // If recording one asset throws, the rows trashed before it are restored too.
  const trashAll = library.db.transaction(() => {
    for (const { id, name } of assets) {
      // No row changed means that files have arrived, so no deletion may be recorded.
      if (trash.run(new Date().toISOString(), id).changes === 0) continue;
      recordAssetChange(library, {
        actor,
        id,
        before: { id, name },
        after: { reason: "stale-makerworld-ghost" },
        audit: "DELETE",
        event: { type: "model.deleted", payload: { id, name } },
      });
    }
  });
  trashAll.immediate();
}
