import type { Database } from "better-sqlite3";
import { IMPORT_RECEIPT_CONTRACT, type ImportPlan } from "../../../common/import-contracts.ts";
import type { FolderImportProgress, FolderImportSummary } from "./folder-import-jobs.ts";

/** How a folder import has ended, as its row keeps it. */
interface FolderImportEnd {
  status: "done" | "cancelled" | "failed";
  /** `total` is the number of unit results. */
  result: FolderImportSummary & { total: number; cancelReason?: string | null };
  /** What made the job itself fail. */
  error: string | null;
  progress: FolderImportProgress;
}

const UNKNOWN_PROGRESS = JSON.stringify({ done: 0, total: null, percent: 100 });

/** What is left to say of an import whose cancellation the program's end forestalled. */
const CANCELLED_BY_RESTART = JSON.stringify({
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
});

/** The rows that folder imports have in the job queue, where they outlive the process. */
export function createFolderImportTasks(db: Database) {
  const findCancelRequest = db.prepare<[number], number>("SELECT cancelRequested FROM job_queue WHERE id = ?").pluck();
  const writeProgress = db.prepare("UPDATE job_queue SET progress = ? WHERE id = ?");
  return {
    begin,
    report: (taskId: number, progress: FolderImportProgress) => {
      writeProgress.run(JSON.stringify(progress), taskId);
    },
    requestCancel: (taskId: number) => {
      db.prepare("UPDATE job_queue SET status = 'cancel_requested', cancelRequested = 1 WHERE id = ?").run(taskId);
    },
    isCancelRequested: (taskId: number) => Boolean(findCancelRequest.get(taskId)),
    end,
  };

  /**
   * Answers the id of the new row. The units are left out of its plan: SQLite rewrites a row whole at every change, and
   * this one changes with every unit.
   */
  function begin(request: {
    folderPath: string;
    mode: string;
    storageMode: string;
    jobId: string;
    plan: ImportPlan;
    unitCount: number;
  }): number {
    const { folderPath, mode, storageMode, jobId, plan, unitCount } = request;
    const { items, ...importPlan } = plan;
    const payload = { folderPath, mode, storageMode, legacyJobId: jobId, importPlan };
    const { lastInsertRowid } = db
      .prepare(`
        INSERT INTO job_queue (type, status, payload, progress, actor_type, actor_id)
        VALUES ('asset_import', 'running', ?, ?, 'user', 'local')
      `)
      .run(JSON.stringify(payload), JSON.stringify({ done: 0, total: unitCount, percent: 0 }));
    return Number(lastInsertRowid);
  }

  function end(taskId: number, { status, result, error, progress }: FolderImportEnd): void {
    db.prepare(`
      UPDATE job_queue
      SET status = ?, result = ?, error = ?, progress = ?, doneAt = datetime('now')
      WHERE id = ?
    `).run(status, JSON.stringify(result), error, JSON.stringify(progress), taskId);
  }
}

/** Ends the rows of imports that the previous process didn't bring to an end: no import goes on after a restart. */
export function endInterruptedFolderImports(db: Database): void {
  for (const endRows of [failRunning, cancelRequested]) {
    try {
      endRows(db);
    } catch {
      // These rows only tell what happened; the server starts without them being right.
    }
  }
}

function failRunning(db: Database): void {
  db.prepare(`
    UPDATE job_queue
    SET status = 'failed', error = 'Asset import was interrupted by an application restart.',
      doneAt = datetime('now'), progress = ?
    WHERE type = 'asset_import' AND status = 'running'
  `).run(UNKNOWN_PROGRESS);
}

function cancelRequested(db: Database): void {
  db.prepare(`
    UPDATE job_queue
    SET status = 'cancelled', error = NULL, doneAt = datetime('now'), progress = ?, result = coalesce(result, ?)
    WHERE type = 'asset_import' AND status = 'cancel_requested'
  `).run(UNKNOWN_PROGRESS, CANCELLED_BY_RESTART);
}
