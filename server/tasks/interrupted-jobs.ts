import type { JobRow } from "./batch-task.ts";
import { listRunningJobs } from "./job-queue.ts";
import { finishJob, type JobServices, OWN_JOB_TYPES, showAnalysis } from "./job-runs.ts";

/**
 * Deals with the jobs in whose middle the program broke off before. They run once more, not again and again: one of them
 * may be what ended it.
 */
export function recoverInterruptedJobs(services: JobServices): void {
  for (const job of listRunningJobs(services.db, OWN_JOB_TYPES)) {
    if (job.cancelRequested) {
      finishJob(services, job, { status: "cancelled", error: null });
      showAnalysis(services, job, "pending");
    } else if (job.retries) {
      finishJob(services, job, { status: "error", error: "The program ended twice while this job was running." });
      showAnalysis(services, job, "error");
    } else {
      returnToQueue(services, job, 1);
    }
  }
}

/** Lets the next start begin the job under way anew. That the user ends the program is no fault of the job's. */
export function releaseRunningJobs(services: JobServices): void {
  for (const job of listRunningJobs(services.db, OWN_JOB_TYPES)) {
    if (!job.cancelRequested) returnToQueue(services, job, job.retries);
  }
}

function returnToQueue(services: JobServices, job: JobRow, retries: number | null): void {
  services.db
    .prepare(`
      UPDATE job_queue
      SET status = 'pending', startedAt = NULL, retries = ?
      WHERE id = ?
    `)
    .run(retries, job.id);
  showAnalysis(services, job, "pending");
}
