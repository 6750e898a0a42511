import type { Database } from "better-sqlite3";
import type { JobRow } from "./batch-task.ts";

/** Whether a plug-in may run now. Until it may, its jobs wait. */
export type IsPluginReleaseAllowed = (pluginId: string) => boolean;

type WaitingJob = Pick<JobRow, "id" | "actor_type" | "actor_id">;

/** Without this index, a worker that asks for a job reads all that wait, whatever they are: after an import, 100,000. */
export function indexWaitingJobs(db: Database): void {
  db.exec("CREATE INDEX IF NOT EXISTS idx_job_next ON job_queue(type, status, priority DESC, createdAt, id)");
}

/** The id of the most urgent job of these types that nobody has begun; of equally urgent ones, of the oldest. */
export function findNextJob(
  db: Database,
  types: readonly string[],
  isPluginReleaseAllowed: IsPluginReleaseAllowed,
): number | undefined {
  // Only within one type does the index give the order.
  const waiting = db.prepare<[string], WaitingJob>(`
    SELECT id, actor_type, actor_id FROM job_queue
    WHERE type = ? AND status = 'pending' AND cancelRequested = 0
    ORDER BY priority DESC, createdAt, id
  `);
  const firstOfEach = types.map((type) => firstAllowed(waiting.iterate(type), isPluginReleaseAllowed)?.id);
  return db
    .prepare<[string], number>(`
      SELECT id FROM job_queue
      WHERE id IN (SELECT value FROM json_each(?))
      ORDER BY priority DESC, createdAt, id
    `)
    .pluck()
    .get(JSON.stringify(firstOfEach));
}

/** The first job that may run now. */
export function firstAllowed<Job extends Pick<JobRow, "actor_type" | "actor_id">>(
  jobs: Iterable<Job>,
  isPluginReleaseAllowed: IsPluginReleaseAllowed,
): Job | null {
  const refused = new Set<string>(); // the answer takes reading the plug-in's files, and it may have thousands of jobs
  for (const job of jobs) {
    if (job.actor_type !== "plugin") return job;
    const pluginId = String(job.actor_id);
    if (refused.has(pluginId)) continue;
    if (isPluginReleaseAllowed(pluginId) === true) return job;
    refused.add(pluginId);
  }
  return null;
}
