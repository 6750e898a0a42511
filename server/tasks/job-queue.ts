import type { Database } from "better-sqlite3";
import { prepared } from "../db/prepared.ts";
import { type BatchTask, type JobRow, type TaskProgress, toPublicBatchTask, WHOLE_PROGRESS } from "./batch-task.ts";

interface NewJob {
  type: string;
  /** The asset that it is about. */
  modelId?: string;
  priority?: number;
  payload: unknown;
  /** Whoever does the work itself adds the job as running, so that nobody else takes it. */
  status?: "pending" | "running";
  progress?: TaskProgress;
}

export interface JobEnd {
  status: "done" | "failed" | "error" | "cancelled";
  error: string | null;
  /** Without one the job keeps what it has. */
  result?: unknown;
  progress?: TaskProgress;
}

/** Puts a job into the queue and answers its id. */
export function addJob(
  db: Database,
  { type, modelId, priority = 0, payload, status = "pending", progress }: NewJob,
): number {
  const { lastInsertRowid } = prepared(
    db,
    `
      INSERT INTO job_queue (type, modelId, priority, status, payload, progress)
      VALUES (?, ?, ?, ?, ?, ?)
    `,
  ).run(type, modelId, priority, status, JSON.stringify(payload), JSON.stringify(progress));
  return Number(lastInsertRowid);
}

export function reportJob(db: Database, id: number, progress: TaskProgress): void {
  prepared(db, "UPDATE job_queue SET progress = ? WHERE id = ?").run(JSON.stringify(progress), id);
}

/** Ends a job that nobody has begun. */
export function cancelPendingJob(db: Database, id: number): void {
  const progress: TaskProgress = { done: 0, total: 0, percent: 100 };
  db.prepare(
    "UPDATE job_queue SET status = 'cancelled', cancelRequested = 1, doneAt = ?, progress = ? WHERE id = ?",
  ).run(new Date().toISOString(), JSON.stringify(progress), id);
}

/** Asks whoever runs the job to end it. */
export function requestJobCancel(db: Database, id: number): void {
  db.prepare("UPDATE job_queue SET status = 'cancel_requested', cancelRequested = 1 WHERE id = ?").run(id);
}

export function isJobCancelRequested(db: Database, id: number): boolean {
  return Boolean(prepared(db, "SELECT cancelRequested FROM job_queue WHERE id = ?").pluck().get(id));
}

export function endJob(db: Database, id: number, { status, error, result, progress = WHOLE_PROGRESS }: JobEnd): void {
  prepared(
    db,
    `
      UPDATE job_queue
      SET status = ?, doneAt = datetime('now'), error = ?, result = coalesce(?, result), progress = ?
      WHERE id = ?
    `,
  ).run(status, error, JSON.stringify(result), JSON.stringify(progress), id);
}

/** Cancels the waiting jobs of an asset. Some kinds of jobs name theirs in the payload only. */
export function cancelPendingJobs(db: Database, modelId: string): void {
  db.prepare(`
    UPDATE job_queue SET status = 'cancelled'
    WHERE status = 'pending'
      AND @modelId IN (modelId, CASE WHEN json_valid(payload) THEN json_extract(payload, '$.modelId') END)
  `).run({ modelId });
}

/** Takes waiting jobs out of the queue: those of that type, or only those that name the asset. */
export function removePendingJobs(db: Database, type: string, modelId: string | null = null): void {
  db.prepare(`
    DELETE FROM job_queue
    WHERE type = @type AND status = 'pending'
      AND (@modelId IS NULL OR @modelId = CASE WHEN json_valid(payload) THEN json_extract(payload, '$.modelId') END)
  `).run({ type, modelId });
}

/** Lets the jobs begin anew that somebody took and never ended. */
export function returnBegunJobs(db: Database, type: string): void {
  db.prepare("UPDATE job_queue SET status = 'pending' WHERE type = ? AND status IN ('processing', 'running')").run(
    type,
  );
}

export function countPendingJobs(db: Database, type: string): number {
  return db
    .prepare<[string], number>("SELECT COUNT(*) FROM job_queue WHERE type = ? AND status = 'pending'")
    .pluck()
    .get(type)!;
}

/** Whether a job of that type waits or runs. */
export function hasOpenJob(db: Database, type: string): boolean {
  const open = db.prepare("SELECT 1 FROM job_queue WHERE type = ? AND status IN ('pending', 'running') LIMIT 1");
  return open.get(type) !== undefined;
}

/** The ids of the assets for which a job of that type waits or runs. */
export function listAssetsWithJob(db: Database, type: string): Set<string> {
  const jobs = db.prepare<[string], string>(`
    SELECT modelId FROM job_queue
    WHERE type = ? AND status IN ('pending', 'processing', 'running') AND modelId IS NOT NULL
  `);
  return new Set(jobs.pluck().all(type));
}

/**
 * The jobs that are under way. At the start of the program these are the ones in whose middle it ended before. Those that
 * a worker has leased are the worker's, and left out.
 */
export function listRunningJobs(db: Database, types: readonly string[]): JobRow[] {
  return db
    .prepare<[string], JobRow>(`
      SELECT * FROM job_queue
      WHERE type IN (SELECT value FROM json_each(?))
        AND status IN ('running', 'cancel_requested')
        AND id NOT IN (SELECT task_id FROM task_leases)
    `)
    .all(JSON.stringify(types));
}

export function findJob(db: Database, id: string | number): JobRow | undefined {
  return db.prepare<[string | number], JobRow>("SELECT * FROM job_queue WHERE id = ?").get(id);
}

/** The task of a job that is there. */
export function readTask(db: Database, id: number): BatchTask {
  return toPublicBatchTask(findJob(db, id)!);
}
