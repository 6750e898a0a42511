import { resolve } from "node:path";
import type { IMPORT_PLAN_CONTRACT, ImportPlan, ImportReceipt } from "../../../common/import-contracts.ts";
import type { BATCH_TASK_CONTRACT, TaskProgress } from "../../tasks/batch-task.ts";
import type { FolderUnitResult } from "./folder-import-adapter.ts";
import { comparablePath } from "./portable-path.ts";

/** How far a folder import is, in units. */
export interface FolderImportProgress extends TaskProgress {
  done: number;
  total: number;
  percent: number;
}

/** What a folder import tells at its end, in its record and in the result of its task. */
export interface FolderImportSummary {
  receiptVersion: ImportReceipt["receiptVersion"];
  planVersion: typeof IMPORT_PLAN_CONTRACT;
  planId: string | null;
  imported: number;
  reused: number;
  ignored: number;
  review: number;
  /** The older name of `reused`. */
  skipped: number;
  /** Counts a failure of the job itself too. */
  failed: number;
  receiptTotal: number;
  files: FolderUnitResult[];
  receipt: ImportReceipt;
  /** These three are missing after a failure of the job itself. */
  cancelled?: boolean;
  processed?: number;
  remaining?: number;
}

/** A folder import as its callers follow it. */
export interface FolderImportJob extends Partial<FolderImportSummary> {
  status: "running" | "cancelling" | "done" | "cancelled" | "failed";
  done: number;
  /** The number of units to import. */
  total: number;
  /** The id of its row in the job queue. */
  taskId: number | null;
  contractVersion: typeof BATCH_TASK_CONTRACT;
  planId: string | null;
  planVersion: typeof IMPORT_PLAN_CONTRACT;
  importPlan: ImportPlan;
  progress: FolderImportProgress;
  /** The collection that new assets join. */
  collection: { id: string | null; name: string };
  startedAt: number;
  finishedAt?: number;
  error?: string;
}

/** The right to import a folder: nobody else gets it until it is released. */
export interface FolderClaim {
  /** Registers the job that imports the folder. `cancel` makes it stop at its next check. */
  begin(jobId: string, job: FolderImportJob, cancel: () => void): void;
  /** Due once the folder isn't imported any more: at a refusal, at a question to the user, and when the job has ended. */
  release(): void;
}

type FolderClaimAnswer =
  | { claim: FolderClaim; running?: undefined }
  /** Somebody else's job is importing the folder. */
  | { claim?: undefined; running: { jobId: string; job: FolderImportJob } };

export type FolderImportJobs = ReturnType<typeof createFolderImportJobs>;

interface Holder {
  jobId: string | null;
  /** Settles when the holder has begun its job or has let go. */
  decision: Promise<void>;
}

/** The folder imports of this process, for as long as it lives. A job's record is changed by its run. */
export function createFolderImportJobs() {
  const jobs = new Map<string, { job: FolderImportJob; cancel: () => void }>();
  const holders = new Map<string, Holder>();
  return {
    get: (jobId: string) => jobs.get(jobId)?.job,
    cancel: (jobId: string) => jobs.get(jobId)?.cancel(),
    claim,
  };

  /**
   * A free folder is claimed before this function first waits, so that of two requests only one looks into it. The other
   * waits until the first has begun its job, and is told that one, or has let go, and goes on itself.
   */
  async function claim(folderPath: string): Promise<FolderClaimAnswer> {
    const key = comparablePath(resolve(folderPath));
    for (let holder = holders.get(key); holder; holder = holders.get(key)) {
      const { jobId } = holder;
      if (jobId) return { running: { jobId, job: jobs.get(jobId)!.job } };
      await holder.decision;
    }
    return { claim: hold(key) };
  }

  function hold(key: string): FolderClaim {
    let decide = () => {};
    const decision = new Promise<void>((settle) => {
      decide = settle;
    });
    const holder: Holder = { jobId: null, decision };
    holders.set(key, holder);
    return {
      begin(jobId, job, cancel) {
        jobs.set(jobId, { job, cancel });
        holder.jobId = jobId;
        decide();
      },
      release() {
        if (holders.get(key) === holder) holders.delete(key);
        decide();
      },
    };
  }
}

export function folderImportProgress(processed: number, total: number): FolderImportProgress {
  const done = Math.min(processed, total);
  return { done, total, percent: total === 0 ? 100 : Math.round((done / total) * 100) };
}
