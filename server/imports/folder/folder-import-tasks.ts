import type { Database } from "better-sqlite3";
import { IMPORT_RECEIPT_CONTRACT, type ImportPlan } from "../../../common/import-contracts.ts";
import type { JobRow } from "../../tasks/batch-task.ts";
import { addJob, endJob, type JobEnd, listRunningJobs } from "../../tasks/job-queue.ts";

/** The type of the jobs by which folder imports outlive the process. */
const TASK_TYPE = "asset_import";

/** What is left to say of an import whose cancellation the program's end forestalled. */
const CANCELLED_BY_RESTART = {
  receiptVersion: IMPORT_RECEIPT_CONTRACT,
  cancelled: true,
  cancelReason: "application_restart_after_cancel_request",
  imported: 0,
  reused: 0,
  ignored: 0,
  review: 0,
  skipped: 0,
  failed: 0,
  processed: 0,
  remaining: null,
  total: 0,
  receiptTotal: 0,
  files: [],
};

/**
 * Answers the id of the new job. The units are left out of its plan: SQLite rewrites a row whole at every change, and
 * this one changes with every unit.
 */
export function addFolderImportTask(
  db: Database,
  request: {
    folderPath: string;
    mode: string;
    storageMode: string;
    jobId: string;
    plan: ImportPlan;
    unitCount: number;
  },
): number {
  const { folderPath, mode, storageMode, jobId, plan, unitCount } = request;
  const { items, ...importPlan } = plan;
  return addJob(db, {
    type: TASK_TYPE,
    status: "running",
    payload: { folderPath, mode, storageMode, legacyJobId: jobId, importPlan },
    progress: { done: 0, total: unitCount, percent: 0 },
  });
}

/** Ends the jobs of imports that the previous process didn't bring to an end: no import goes on after a restart. */
export function endInterruptedFolderImports(db: Database): void {
  try {
    for (const job of listRunningJobs(db, [TASK_TYPE])) endJob(db, job.id, interruptedEnd(job));
  } catch {
    // These jobs only tell what happened; the server starts without them being right.
  }
}

function interruptedEnd({ status, result }: JobRow): JobEnd {
  const progress = { done: 0, total: null, percent: 100 };
  if (status === "running") {
    return { status: "failed", error: "Asset import was interrupted by an application restart.", progress };
  }
  return { status: "cancelled", error: null, result: result === null ? CANCELLED_BY_RESTART : undefined, progress };
}
