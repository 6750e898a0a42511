import type { JobRow } from "./batch-task.ts";
import { endJob, type JobServices, showAnalysis } from "./job-runs.ts";

/**
 * Deals with the jobs in whose middle the program ended before. They run once more, not again and again: one of them may
 * be what ended it. Jobs that a worker has leased are the worker's.
 */
export function recoverInterruptedJobs(services: JobServices): void {
  const interrupted = services.db
    .prepare<[], JobRow>(`
      SELECT * FROM job_queue
      WHERE type IN ('analyze_asset', 'distill_memory')
        AND status IN ('running', 'cancel_requested')
        AND id NOT IN (SELECT task_id FROM task_leases)
    `)
    .all();
  for (const job of interrupted) {
    if (job.cancelRequested) {
      endJob(services, job, { status: "cancelled", error: null });
      showAnalysis(services, job, "pending");
    } else if (job.retries) {
      endJob(services, job, { status: "error", error: "The program ended twice while this job was running." });
      showAnalysis(services, job, "error");
    } else {
      returnToQueue(services, job);
      showAnalysis(services, job, "pending");
    }
  }
}

function returnToQueue({ db }: JobServices, { id }: JobRow): void {
  db.prepare(`
    UPDATE job_queue
    SET status = 'pending', startedAt = NULL, retries = 1
    WHERE id = ?
  `).run(id);
}
