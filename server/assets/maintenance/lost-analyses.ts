import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { listAssetsWithJob } from "../../tasks/job-queue.ts";
import { addAnalysisJob } from "../asset-pipeline.ts";
import { forEachAsset } from "../library-walk.ts";
import { findMainPath } from "../main-file.ts";

interface Library {
  db: Database;
  DIRS: { downloads: string };
}

interface PendingAsset {
  modelId: string;
  filePath: string | null;
  addedAt: string;
}

/**
 * The assets that wait for an analysis which no job will ever make, and how to queue them again, the newest first. That has
 * to be done at once: later, somebody else may have done it.
 */
export async function findLostAnalyses({ db, DIRS }: Library, signal?: AbortSignal) {
  const pending: PendingAsset[] = [];
  const notePending = (asset: ModelRow) => {
    pending.push({ modelId: asset.id, filePath: findMainPath({ DIRS }, asset), addedAt: asset.addedAt ?? "" });
  };
  await forEachAsset(db, "deleted = 0 AND analysis_status = 'pending'", notePending, signal);
  const withJob = listAssetsWithJob(db, "analyze_asset");
  const lost = pending.filter(({ modelId }) => !withJob.has(modelId));
  const files = lost.filter(({ filePath }) => filePath !== null);
  return {
    total: pending.length,
    pendingNoJob: lost.length,
    noLocalFile: lost.length - files.length,
    queueable: files.length,
    queue: db.transaction(() => {
      for (const { modelId, filePath } of files.sort(newestFirst)) addAnalysisJob({ db, modelId, filePath: filePath! });
    }).immediate,
  };
}

/** Queues them all: a library that comes from a release without analyses waits for one of each asset. */
export async function queueLostAnalyses(library: Library, signal?: AbortSignal): Promise<void> {
  try {
    (await findLostAnalyses(library, signal)).queue();
  } catch (error) {
    if (!signal?.aborted) console.warn("[analysis] Lost analyses could not be queued:", (error as Error).message);
  }
}

function newestFirst(one: PendingAsset, other: PendingAsset): number {
  if (one.addedAt === other.addedAt) return 0;
  return one.addedAt < other.addedAt ? 1 : -1;
}
