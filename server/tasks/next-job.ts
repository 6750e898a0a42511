import type { Database } from "better-sqlite3";
import { prepared } from "../db/prepared.ts";
import type { JobRow } from "./batch-task.ts";

/** Whether a plug-in may run now. Until it may, its jobs wait. */
export type IsPluginReleaseAllowed = (pluginId: string) => boolean;

type WaitingJob = Pick<JobRow, "id" | "actor_type" | "actor_id">;

/** The most urgent first, and of equally urgent ones the oldest. */
const ORDER = "ORDER BY priority DESC, createdAt, id";

/** Without this index, a worker that asks for a job reads all that wait, whatever they are: after an import, 100,000. */
export function indexWaitingJobs(db: Database): void {
  db.exec("CREATE INDEX IF NOT EXISTS idx_job_next ON job_queue(type, status, priority DESC, createdAt, id)");
}

/** The id of the next job for a worker that can do these types. */
export function findNextJob(
  db: Database,
  types: readonly string[],
  isPluginReleaseAllowed: IsPluginReleaseAllowed,
): number | undefined {
  // Only within one type does the index give the order.
  const waiting = prepared<[string], WaitingJob>(
    db,
    `
      SELECT id, actor_type, actor_id FROM job_queue
      WHERE type = ? AND status = 'pending' AND cancelRequested = 0
      ${ORDER}
    `,
  );
  const firstOfEach = types.map((type) => firstAllowed(waiting.iterate(type), isPluginReleaseAllowed)?.id);
  return prepared<[string], { id: number }>(
    db,
    `SELECT id FROM job_queue WHERE id IN (SELECT value FROM json_each(?)) ${ORDER} LIMIT 1`,
  ).get(JSON.stringify(firstOfEach))?.id;
}

/** The next job of these types for the server itself. Of equally urgent ones, the order of their ids counts, not the clock. */
export function selectEligiblePendingJob(
  db: Database,
  types: readonly string[],
  isPluginReleaseAllowed: IsPluginReleaseAllowed,
): JobRow | null {
  const pending = prepared<[string], JobRow>(
    db,
    `
      SELECT * FROM job_queue
      WHERE type IN (SELECT value FROM json_each(?)) AND status = 'pending'
      ORDER BY priority DESC, id
    `,
  );
  return firstAllowed(pending.iterate(JSON.stringify(types)), isPluginReleaseAllowed);
}

/** The next job of a type that its own module works off. It counts as begun. */
export function takeNextJob(
  db: Database,
  type: string,
  status: "processing" | "running" = "processing",
): JobRow | undefined {
  const [job] = prepared<[string, string], JobRow>(
    db,
    `
      UPDATE job_queue SET status = ?, startedAt = datetime('now')
      WHERE id = (SELECT id FROM job_queue WHERE type = ? AND status = 'pending' ${ORDER} LIMIT 1)
      RETURNING *
    `,
  ).all(status, type); // not `get`: that doesn't hear when a full disk has no room for the change
  return job;
}

/** The first job that may run now. */
function firstAllowed<Job extends WaitingJob>(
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
