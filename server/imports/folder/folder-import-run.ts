import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import { oneAtATime } from "../../../common/one-at-a-time.ts";
import type { PreviewRequest } from "../../assets/asset-pipeline.ts";
import { createSidecarThread } from "../../assets/sidecar-thread.ts";
import { withRareCheckpoints } from "../../db/rare-checkpoints.ts";
import { changeWithSpareRoom } from "../../db/spare-room.ts";
import { syncStoredRows } from "../../db/stored-rows.ts";
import { createTurnTaking } from "../../db/turn-taking.ts";
import { syncFolders } from "../../files/disk-sync.ts";
import { createFileThread } from "../../files/ordered-copies.ts";
import { postponeOwnJobs } from "../../tasks/job-processor.ts";
import { endJob, isJobCancelRequested, reportJob } from "../../tasks/job-queue.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { readLibraryCatalog } from "../library-catalog.ts";
import { type RootCollection, removeUnusedCollection } from "./folder-collection.ts";
import { createFolderImportEvents } from "./folder-import-events.ts";
import {
  type FolderClaim,
  type FolderImportJob,
  type FolderImportJobs,
  folderImportProgress,
} from "./folder-import-jobs.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import { type FolderOutcomes, summarizeFailedImport, summarizeFolderImport } from "./folder-import-summary.ts";
import {
  type FolderLibrary,
  failedUnit,
  type PreparedUnit,
  prepareFolderUnit,
  type UnitImportContext,
} from "./folder-unit-import.ts";
import { watchParallelImports } from "./parallel-imports.ts";
import { createPlanKeeper } from "./plan-keeper.ts";
import type { ReportedRun } from "./reported-run.ts";
import { createUnitBatch, type UnitBatch } from "./unit-batch.ts";
import { type DecidedUnit, decideGroup, MAX_GROUP_UNITS } from "./unit-group.ts";
import { createWaitingUnits } from "./waiting-units.ts";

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

/** A large file may take hours to copy. */
const MAX_WAIT_FOR_OTHERS_MS = 1000;

/** A fast disk is done with a whole group of units in less, and shorter turns would only make it wait. */
const TURN_MS = 25;

const CANCELLED = "IMPORT_CANCELLED";
const cancelledByUser = () => Object.assign(new Error("Import cancelled"), { code: CANCELLED });

/** Imports the units in their order, and tells everybody how that went. Never fails itself. */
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

  /**
   * Covers would compete with the import for the disk, so they wait for its end or for a pause. Those that the end of the
   * process prevents, its next start makes.
   */
  function makeCovers(): void {
    const covers = waitingCovers.splice(0);
    if (covers.length === 0 || !db.open) return; // the server may have stopped meanwhile
    void withRareCheckpoints(db, async () => {
      await Promise.all(covers.map(services.schedulePreview));
    });
  }

  async function waitWhilePaused(): Promise<void> {
    if (run.isPaused()) makeCovers();
    await run.waitWhilePaused();
  }

  async function importUnits(): Promise<void> {
    const otherImports = watchParallelImports(db);
    const catalog = await readLibraryCatalog(db, request);
    const library = { ...services, schedulePreview: (cover: PreviewRequest) => waitingCovers.push(cover) };
    const collectionId = collection.id;
    const inspectInTurn = oneAtATime();
    const thread = createFileThread(passCheckPoint);
    const steps = { library, request, catalog, ...thread };
    const giveWay = createTurnTaking(TURN_MS);
    const context = { library, request, collectionId, passCheckPoint, giveWay, inspectInTurn, ...thread };
    const writeSidecars = createSidecarThread(services);
    const sidecars: Promise<void>[] = [];
    const findLive = db.prepare("SELECT 1 FROM models WHERE id = ? AND deleted = 0");
    const keepUp = createPlanKeeper(catalog, (id) => findLive.get(id) !== undefined);
    const left = [...units];
    const waiting = createWaitingUnits();
    const batch = createUnitBatch(db, otherImports, (ended) => {
      const decided = ended.filter(keepUp); // the others are looked at anew
      left.unshift(...ended.filter((unit) => !decided.includes(unit)).map(({ unit }) => unit));
      const settled = decided.filter((unit) => !waiting.keep(unit));
      tellOf(settled);
      if (run.isPaused()) makeCovers(); // the pause has begun while they were copied
      sidecars.push(writeSidecars(settled.flatMap(({ asset }) => asset?.id ?? [])));
    });
    let groupSize = 1; // the user soon sees the first asset
    while (left.length > 0 || waiting.first()) {
      await waitWhilePaused();
      if (isCancelled()) break;
      if (left.length === 0) {
        makeCovers();
        const { name } = waiting.first()!; // the user sees what the import still waits for
        attempt(() => events.reportProgress(name, job.progress));
        left.push(...(await waiting.takeNext()));
        continue;
      }
      otherImports.catchUp(catalog);
      const group = await decideGroup(steps, left.slice(0, groupSize));
      left.splice(0, group.length);
      await importGroup(context, group, batch);
      await batch.settle();
      groupSize = Math.min(2 * groupSize, MAX_GROUP_UNITS);
      await nextTurn();
    }
    await Promise.all(sidecars);
    await syncFolders([services.DIRS.downloads]);
    await syncStoredRows(db);
  }

  async function passCheckPoint(): Promise<void> {
    await waitWhilePaused();
    if (isCancelled()) throw cancelledByUser();
  }

  function isCancelled(): boolean {
    return cancellation.aborted || run.isCancelRequested() || isJobCancelRequested(db, taskId);
  }

  /** All at once: each row by itself would wait for the disk. What can't be written doesn't stop the import. */
  function tellOf(settled: readonly PreparedUnit[]): void {
    postponeOwnJobs(db); // the analyses of new assets would compete with the import, as their covers would
    let isTold = false;
    attempt(db.transaction(tell).immediate);
    if (!isTold) tell();

    function tell(): void {
      isTold = true;
      for (const unit of settled) tellOfOne(unit);
      attempt(() => reportJob(db, taskId, job.progress));
    }
  }

  function tellOfOne({ unit, result, asset }: PreparedUnit): void {
    asset?.announce();
    results.push(result);
    job.progress = folderImportProgress(results.length, units.length);
    job.done = job.progress.done;
    attempt(() => run.report(result, results.length));
    attempt(() => events.reportProgress(unit.name, job.progress));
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
    const result = { ...summary, total: results.length };
    const end = { status: "failed", error, progress: job.progress } as const;
    attempt(() => endJob(db, taskId, { ...end, result }));
    // On a full disk only this has room: a list of thousands of units would take what is needed to undo them.
    attempt(() => changeWithSpareRoom(db.name, () => endJob(db, taskId, end)));
    attempt(() => run.fail(failure, receipt));
    Object.assign(job, summary, { status: "failed", error, processed: results.length });
    claim.release();
    auditLog(null, "SCAN_IMPORT", "models", null, null, { imported, reused, ignored, review, failed });
    events.reportFailure(error, job.progress, summary);
    console.error(`[Import] 后台导入错误: ${error}`);
  }
}

/**
 * Copies new units side by side; the others wait for their turn, to be told of as they are then. When the import is
 * cancelled, those behind the first that isn't ready stay out.
 */
async function importGroup(context: UnitImportContext, group: readonly DecidedUnit[], batch: UnitBatch): Promise<void> {
  const copying = group.map((unit) => (unit.planned ? prepareUnit(context, unit) : null));
  const allCopied = Promise.all(copying);
  // To write and to wait in turn takes the disk several times as long, so the copies wait together.
  const settling = copying.map(async (copy) => {
    const unit = await copy;
    if (unit) await Promise.race([allCopied, wait(MAX_WAIT_FOR_OTHERS_MS, undefined, { ref: false })]);
    await context.giveWay();
    return unit && settleUnit(unit);
  });
  let isCancelled = false;
  for (const [position, decided] of group.entries()) {
    const unit = await (decided.planned ? settling[position]! : prepareUnit(context, decided));
    await context.giveWay();
    isCancelled ||= unit === null;
    if (isCancelled) unit?.asset?.close();
    else batch.add(unit!);
  }
  batch.store();
}

/** Null when the import was cancelled in the middle of the unit. */
async function prepareUnit(context: UnitImportContext, decided: DecidedUnit): Promise<PreparedUnit | null> {
  try {
    return await prepareFolderUnit(context, decided);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === CANCELLED ? null : failedUnit(decided, error as Error);
  }
}

async function settleUnit(unit: PreparedUnit): Promise<PreparedUnit> {
  try {
    await unit.asset?.writer.settle();
    return unit;
  } catch (error) {
    unit.asset!.close();
    return failedUnit(unit, error as Error);
  }
}

/** For records that only tell of the import: that one can't be written doesn't stop it. */
function attempt(write: () => void): void {
  try {
    write();
  } catch {}
}
