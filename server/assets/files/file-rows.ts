import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { IS_KEPT, type ThinAssetRecord } from "../../db/asset-record.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { type AssetPlace, createRowFinder } from "../../files/asset-files.ts";

/** The rows of an asset's files, the oldest first; older versions only when they are asked for. */
export function listFileRows(db: Database, assetId: string, { withOldVersions = true } = {}): ModelFileRow[] {
  return db
    .prepare<[string, number], ModelFileRow>(`
      SELECT * FROM model_files
      WHERE modelId = ? AND (? OR isCurrentVer = 1 OR versionOf IS NULL)
      ORDER BY addedAt, rowid
    `)
    .all(assetId, Number(withOldVersions));
}

/** Undefined also for a row of another asset, and when the asset is being purged. */
export function findFileRow(db: Database, assetId: string, fileId: string): ModelFileRow | undefined {
  return db
    .prepare<[string, string], ModelFileRow>(`
      SELECT * FROM model_files
      WHERE modelId = ? AND id = ?
        AND EXISTS (SELECT 1 FROM models WHERE models.id = model_files.modelId AND ${IS_KEPT})
    `)
    .get(assetId, fileId);
}

/**
 * The entries whose files a new download may replace. A file of which a later version was saved stays: no site has that
 * version.
 */
export function listWithoutLaterVersions(db: Database, asset: ThinAssetRecord): AssetFileEntry[] {
  const findRowOf = createEntryMatcher(asset, listFileRows(db, asset.id));
  return asset.files.filter((entry) => (findRowOf(entry)?.versionNum ?? 1) === 1);
}

/** Answers for an entry of the asset's file list the row of the same file. What has no local file is told by its address. */
export function createEntryMatcher(asset: AssetPlace, rows: readonly ModelFileRow[]) {
  const findLocalRow = createRowFinder(asset, rows);
  return function findRowOf(entry: AssetFileEntry): ModelFileRow | undefined {
    if (entry.localName) return findLocalRow(entry);
    return rows.find((row) => !row.localName && row.name === entry.name && row.url === (entry.url ?? null));
  };
}
