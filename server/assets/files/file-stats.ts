import type { Database } from "better-sqlite3";

/** The files of the whole library by their kind, and the live assets by theirs; the most frequent first. */
export function readFileStats(db: Database) {
  const byFileType = db.prepare(`
    SELECT fileType, COUNT(*) AS count, SUM(size) AS totalBytes, SUM(downloaded) AS downloaded
    FROM model_files
    WHERE isCurrentVer = 1
    GROUP BY fileType
    ORDER BY count DESC
  `);
  const byAssetType = db.prepare(`
    SELECT assetType, COUNT(*) AS count
    FROM models
    WHERE deleted = 0
    GROUP BY assetType
    ORDER BY count DESC
  `);
  return { byFileType: byFileType.all(), byAssetType: byAssetType.all() };
}
