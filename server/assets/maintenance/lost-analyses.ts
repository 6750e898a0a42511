import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { findFileOfRow } from "../../files/asset-files.ts";
import { listAssetsWithJob } from "../../tasks/job-queue.ts";
import { addAnalysisJob } from "../asset-pipeline.ts";

type PendingAsset = Pick<ModelRow, "id" | "folder" | "assetType"> & {
  /** Of its oldest downloaded file. */
  localName: string | null;
};

/** The assets that wait for an analysis which no job will ever make, and how to queue them again. */
export function findLostAnalyses({ db, DIRS }: { db: Database; DIRS: { downloads: string } }) {
  const pending = listPending(db);
  const withJob = listAssetsWithJob(db, "analyze_asset");
  const lost = pending.filter(({ id }) => !withJob.has(id));
  const withFile = lost.filter(({ localName }) => localName);
  return {
    total: pending.length,
    pendingNoJob: lost.length,
    noLocalFile: lost.length - withFile.length,
    queueable: withFile.length,
    queue: db.transaction(() => {
      for (const asset of withFile) queueAnalysis(asset);
    }).immediate,
  };

  function queueAnalysis({ id, localName, assetType, ...asset }: PendingAsset): void {
    const filePath = findFileOfRow(DIRS, asset, { localName }) ?? join(DIRS.downloads, localName!);
    addAnalysisJob({ db, modelId: id, filePath, filename: localName, assetType });
  }
}

function listPending(db: Database): PendingAsset[] {
  return db
    .prepare<[], PendingAsset>(`
      SELECT id, folder, assetType,
        (
          SELECT localName FROM model_files
          WHERE modelId = models.id AND downloaded = 1
          ORDER BY addedAt
          LIMIT 1
        ) AS localName
      FROM models
      WHERE deleted = 0 AND analysis_status = 'pending'
      ORDER BY addedAt DESC
    `)
    .all();
}
