import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { listAssetsWithJob } from "../../tasks/job-queue.ts";
import { addAnalysisJob } from "../asset-pipeline.ts";
import { findMainPath } from "../main-file.ts";

type PendingAsset = Pick<ModelRow, "id" | "folder" | "files">;

/** The assets that wait for an analysis which no job will ever make, and how to queue them again. */
export function findLostAnalyses({ db, DIRS }: { db: Database; DIRS: { downloads: string } }) {
  const pending = listPending(db);
  const withJob = listAssetsWithJob(db, "analyze_asset");
  const lost = pending.filter(({ id }) => !withJob.has(id));
  const files = lost.flatMap((asset) => {
    const filePath = findMainPath({ DIRS }, asset);
    return filePath ? [{ modelId: asset.id, filePath }] : [];
  });
  return {
    total: pending.length,
    pendingNoJob: lost.length,
    noLocalFile: lost.length - files.length,
    queueable: files.length,
    queue: db.transaction(() => {
      for (const file of files) addAnalysisJob({ db, ...file });
    }).immediate,
  };
}

function listPending(db: Database): PendingAsset[] {
  return db
    .prepare<[], PendingAsset>(`
      SELECT id, folder, files FROM models
      WHERE deleted = 0 AND analysis_status = 'pending'
      ORDER BY addedAt DESC
    `)
    .all();
}
