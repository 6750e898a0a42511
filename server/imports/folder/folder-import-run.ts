import { setImmediate as nextTurn } from "node:timers/promises";
import type { PreviewRequest } from "../../assets/asset-pipeline.ts";
import { withRareCheckpoints } from "../../db/rare-checkpoints.ts";
import { createFileCopier } from "../../files/file-copy.ts";
import { endJob, isJobCancelRequested, reportJob } from "../../tasks/job-queue.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { readLibraryCatalog } from "../library-catalog.ts";
import { failureReason } from "../private-text.ts";
import { type RootCollection, removeUnusedCollection } from "./folder-collection.ts";
import type { FolderUnitResult } from "./folder-import-adapter.ts";
import { createFolderImportEvents } from "./folder-import-events.ts";
import {
  type FolderClaim,
  type FolderImportJob,
  type FolderImportJobs,
  folderImportProgress,
} from "./folder-import-jobs.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import { type FolderOutcomes, summarizeFailedImport, summarizeFolderImport } from "./folder-import-summary.ts";
import { type FolderLibrary, importFolderUnit, type UnitImportContext } from "./folder-unit-import.ts";
import type { FolderUnit } from "./folder-units.ts";
import type { ReportedRun } from "./reported-run.ts";

export interface FolderImportServices extends FolderLibrary {
  importRunStore: ImportRunStore;
  folderImportJobs: FolderImportJobs;
}

/** A folder import that has been planned and recorded. */
interface FolderImport extends FolderOutcomes {
  jobId: string;
  taskId: number;
  job: FolderImportJob;
  request: FolderImportRequest;
  collection: RootCollection;
  run: ReportedRun;
  claim: FolderClaim;
  /** Aborted when the job is to be cancelled. */
  cancellation: AbortSignal;
}

const CANCELLED = "IMPORT_CANCELLED";
const cancelledByUser = () => Object.assign(new Error("Import cancelled"), { code: CANCELLED });

/** Imports one unit after the other, and tells everybody how that went. Never fails itself. */
export async function runFolderImport(services: FolderImportServices, folderImport: FolderImport): Promise<void> {
  const { db, auditLog, emitEvent } = services;
  const { taskId, job, request, units, results, collection, run, claim, cancellation } = folderImport;
  const events = createFolderImportEvents(emitEvent, folderImport);
  const waitingCovers: PreviewRequest[] = [];
  try {
    await withRareCheckpoints(db, importUnits).finally(makeCovers);
    await run.waitWhilePaused(); // nothing may be awaited between here and the end of the run: no pause can slip in
    finish();
  } catch (error) {
    fail(error as Error);
  }

  /** Covers would compete with the import for the disk. Those that the end of the process prevents, its next start makes. */
  function makeCovers(): void {
    for (const request of waitingCovers) services.schedulePreview(request);
  }

  async function importUnits(): Promise<void> {
    const catalog = await readLibraryCatalog(db);
    const copyFileIndependent = createFileCopier();
    const collectionId = collection.id;
    const library = { ...services, schedulePreview: (cover: PreviewRequest) => waitingCovers.push(cover) };
    const context = { library, request, catalog, collectionId, passCheckPoint, copyFileIndependent };
    for (const unit of units) {
      const result = isCancelled() ? null : await importUnit(context, unit);
      if (!result) return;
      results.push(result);
      reportProgress(unit, result);
      await nextTurn();
    }
  }

  async function passCheckPoint(): Promise<void> {
    await run.waitWhilePaused();
    if (isCancelled()) throw cancelledByUser();
  }

  function isCancelled(): boolean {
    return cancellation.aborted || run.isCancelRequested() || isJobCancelRequested(db, taskId);
  }

  function reportProgress({ name }: FolderUnit, result: FolderUnitResult): void {
    job.progress = folderImportProgress(results.length, units.length);
    job.done = job.progress.done;
    const writeProgress = db.transaction(() => {
      run.report(result, results.length);
      reportJob(db, taskId, job.progress);
    });
    attempt(writeProgress.immediate);
    events.reportProgress(name, job.progress);
  }

  function finish(): void {
    const wasCancelled = isCancelled();
    const summary = summarizeFolderImport(folderImport, wasCancelled);
    const { imported, reused, ignored, review, failed, cancelled, processed, remaining, receipt } = summary;
    run.finish(receipt);
    if (wasCancelled) attempt(() => removeUnusedCollection(db, collection));
    const counts = { imported, reused, ignored, review, failed, cancelled, processed, remaining };
    auditLog(null, "SCAN_IMPORT", "models", null, null, counts);
    const status = wasCancelled ? "cancelled" : "done";
    const result = { ...summary, total: processed, cancelReason: receipt.cancelReason };
    endJob(db, taskId, { status, result, error: null, progress: job.progress });
    Object.assign(job, summary, { status, finishedAt: Date.now() });
    claim.release();
    events.reportEnd(job, summary);
    console.log(`[Import] ${wasCancelled ? "已取消" : "完成"}: 成功 ${imported}, 跳过 ${reused}`);
  }

  /** The disk may be full, so that no record can be kept; the job still has to end and to let go of the folder. */
  function fail(failure: Error): void {
    const error = failure.message;
    const summary = summarizeFailedImport(folderImport, job.collection.name, error);
    const { imported, reused, ignored, review, failed, receipt } = summary;
    attempt(() => run.fail(failure, receipt));
    const result = { ...summary, total: results.length };
    attempt(() => endJob(db, taskId, { status: "failed", result, error, progress: job.progress }));
    Object.assign(job, summary, { status: "failed", error, processed: results.length });
    claim.release();
    auditLog(null, "SCAN_IMPORT", "models", null, null, { imported, reused, ignored, review, failed });
    events.reportFailure(error, job.progress, summary);
    console.error(`[Import] 后台导入错误: ${error}`);
  }
}

/** Null when the import was cancelled in the middle of the unit. */
async function importUnit(context: UnitImportContext, unit: FolderUnit): Promise<FolderUnitResult | null> {
  try {
    return await importFolderUnit(context, unit);
  } catch (error) {
    const failure = error as NodeJS.ErrnoException;
    if (failure.code === CANCELLED) return null;
    return { itemId: unit.itemId, status: "failed", failed: true, name: unit.name, error: failureReason(failure) };
  }
}

/** For records that only tell of the import: that one can't be written doesn't stop it. */
function attempt(write: () => void): void {
  try {
    write();
  } catch {}
}
