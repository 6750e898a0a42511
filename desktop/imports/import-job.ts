import { setTimeout as sleep } from "node:timers/promises";
import type { FolderImportJob } from "../../server/imports/folder/folder-import-jobs.ts";
import { isTerminalTaskStatus } from "../../server/tasks/batch-task.ts";
import type { LocalApi } from "./local-api.ts";

type JobWaitOutcome =
  | { terminal: true; job: FolderImportJob }
  /** With the failure of the last look at the job, if it failed. */
  | { terminal: false; lastError: Error | null };

/**
 * Follows a job of the server to its end. One bad answer doesn't count: whoever took it for the end would remove files
 * that the job still reads.
 */
export async function waitForImportJob(
  { localApiJson }: Pick<LocalApi, "localApiJson">,
  jobId: string,
  { timeoutMs, pollMs }: { timeoutMs: number; pollMs: number },
): Promise<JobWaitOutcome> {
  const deadline = performance.now() + timeoutMs;
  for (;;) {
    let lastError: Error | null = null;
    try {
      const job = await localApiJson<FolderImportJob>("GET", `${importJobPath(jobId)}?withoutPlan=1`);
      if (isTerminalTaskStatus(job.status)) return { terminal: true, job };
    } catch (error) {
      lastError = error as Error;
    }
    if (performance.now() >= deadline) return { terminal: false, lastError };
    await sleep(pollMs, undefined, { ref: false });
  }
}

export function importJobPath(jobId: string): string {
  return `/api/jobs/${encodeURIComponent(jobId)}`;
}
