import type { Database } from "better-sqlite3";
import { modelToRow, prepareModelInsert, type UncheckedAssetRecord } from "../server/db/asset-record.ts";
import { createMirrorWriter } from "../server/db/mirror-rows.ts";

/** Puts an asset into a library: its row, and unless told otherwise the rows of its files, tags and collection. */
export function addAsset(
  db: Database,
  record: UncheckedAssetRecord & { id: string; files?: unknown[]; tags?: unknown[] },
  { isMirrored = true } = {},
): string {
  const row = modelToRow({ name: record.id, ...record });
  prepareModelInsert(db).run(row);
  if (isMirrored) {
    const { id, folder, files = [], tags = [], collectionId } = record;
    createMirrorWriter(db).addMissingMirrors({ id, folder, files, tags, collectionId, addedAt: row.addedAt });
  }
  return record.id;
}
