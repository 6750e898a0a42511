/*
 * Lends queued tasks to workers for a limited time and keeps a record of each attempt. leaseTask
 * turns a pending row of job_queue into a running one and writes a lease and an attempt beside it.
 * The worker then sends the token with its renewals, progress and ending, and requireLease checks
 * it before anything is written. Endings and recoverExpired meet in endAttempt, which closes the
 * attempt and deletes the lease, so the token is spent. Who holds what stands in the database
 * alone; no call keeps anything in memory for the next.
 */
import { randomBytes } from "node:crypto";
import type { Database } from "better-sqlite3";
import { equalInConstantTime } from "../core/constant-time.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { type BatchTask, WHOLE_PROGRESS } from "./batch-task.ts";
import { readTask, reportJob } from "./job-queue.ts";
import { findNextJob, type IsPluginReleaseAllowed } from "./next-job.ts";
import { capabilitiesNotListed, leaseInvalid, readIdentifier, readInteger, readObject } from "./worker-input.ts";
import { markAlive, requireWorker } from "./worker-registry.ts";

export const WORKER_CONTRACT = "plivora.worker-runtime.v1";

/** A task that a worker holds for a while. The token is the only proof of it. */
export interface WorkerLease {
  contractVersion: typeof WORKER_CONTRACT;
  task: BatchTask;
  lease: { token: string; attempt: number; expiresAt: string };
}

/** What a worker sends along with a request; nothing of it has been checked. */
interface Report {
  leaseToken?: unknown;
  leaseSeconds?: unknown;
  /** Which of its capabilities it wants work for; without them, all. */
  capabilities?: unknown;
  progress?: unknown;
  result?: unknown;
  error?: unknown;
}

interface LeaseRow {
  task_id: number;
  worker_id: string;
  lease_token: string;
  attempt: number;
}

interface Outcome {
  status: "done" | "failed" | "cancelled";
  result?: string;
  error?: string;
  progress: unknown;
}

/**
 * In seconds, for granting and renewing alike: a request that names no length gets 60, while 14 or
 * 3601 is refused. recoverExpired relies on max too: a lease granted for longer would be taken
 * back at the next sweep.
 */
const LEASE_SECONDS = { min: 15, max: 3600, usual: 60 };
const MAX_ERROR_LENGTH = 4_000;

/** Hands waiting tasks to workers, each for a while only: a task whose worker falls silent goes to the next one. */
export function createTaskLeases({
  db,
  emitEvent,
  isPluginReleaseAllowed,
}: {
  db: Database;
  emitEvent: EmitEvent;
  isPluginReleaseAllowed: IsPluginReleaseAllowed;
}) {
  return { leaseTask, renewLease, updateProgress, completeTask, failTask, cancelTask, recoverExpired };

  /** The next task that the worker can do; null when there is none for it now. */
  function leaseTask(workerId: string, { leaseSeconds, capabilities }: Report = {}): WorkerLease | null {
    const worker = requireWorker(db, workerId);
    if (worker.status === "draining") return null;
    const seconds = readInteger(leaseSeconds, "leaseSeconds", LEASE_SECONDS);
    const types = wantedCapabilities(db, worker.worker_id, capabilities);
    // Counts expired leases too until they are taken back: with max_concurrency 2 and two such
    // rows the worker gets null.
    if (countLeases(db, worker.worker_id) >= worker.max_concurrency) return null;
    const jobId = findNextJob(db, types, isPluginReleaseAllowed);
    if (jobId === undefined) return null;
    // Finding the job reserves nothing, so another connection may claim it first. grantLease
    // checks again under the write lock that immediate() takes at the start, and a lost claim ends
    // in null without a try at another job.
    const lease = db.transaction(() => grantLease(db, jobId, worker.worker_id, seconds)).immediate();
    if (!lease) return null;
    emitEvent("job.started", "worker", worker.worker_id, { jobId, attempt: lease.attempt });
    return { contractVersion: WORKER_CONTRACT, task: readTask(db, jobId), lease };
  }

  /** Also tells whether the task is still wanted. */
  function renewLease(workerId: string, taskId: string, report: Report) {
    const { task_id, worker_id } = requireLease(db, workerId, taskId, report);
    const now = new Date();
    // Counted from now, not added to the old end: a lease with 50 minutes left that is renewed for
    // 15 seconds ends in 15 seconds.
    const expiresAt = after(now, readInteger(report.leaseSeconds, "leaseSeconds", LEASE_SECONDS));
    const renew = db.prepare("UPDATE task_leases SET heartbeat_at = ?, expires_at = ? WHERE task_id = ?");
    renew.run(now.toISOString(), expiresAt, task_id);
    markAlive(db, worker_id, "online");
    const task = readTask(db, task_id);
    return { expiresAt, cancelRequested: task.cancelRequested, task };
  }

  function updateProgress(workerId: string, taskId: string, report: Report): BatchTask {
    const { task_id, worker_id } = requireLease(db, workerId, taskId, report);
    const progress = readObject(report.progress, "progress must be a JSON object.");
    reportJob(db, task_id, progress);
    emitEvent("job.progress", "worker", worker_id, { jobId: task_id, progress });
    return readTask(db, task_id);
  }

  function completeTask(workerId: string, taskId: string, report: Report): BatchTask {
    const lease = requireLease(db, workerId, taskId, report);
    // A missing or null result is stored as {}. A list or a bare value is refused before anything
    // is written, so the lease stays and the worker can send its ending again.
    const result = readObject(report.result ?? {}, "result must be a JSON object.");
    return endTask(lease, { status: "done", result: JSON.stringify(result), progress: report.progress });
  }

  function failTask(workerId: string, taskId: string, report: Report): BatchTask {
    const lease = requireLease(db, workerId, taskId, report);
    // An empty error gets the usual text, and a long one is cut rather than refused, so that its
    // length cannot keep the task from ending.
    const error = String(report.error || "Worker failed the task.").slice(0, MAX_ERROR_LENGTH);
    return endTask(lease, { status: "failed", error, progress: report.progress });
  }

  function cancelTask(workerId: string, taskId: string, report: Report): BatchTask {
    const lease = requireLease(db, workerId, taskId, report);
    return endTask(lease, { status: "cancelled", progress: report.progress });
  }

  // All three endings come here with a lease that requireLease has checked. Job, attempt and lease
  // change in one transaction, and the event follows only after it. The lease row is gone by then,
  // so a second ending with the same token is refused.
  function endTask(lease: LeaseRow, outcome: Outcome): BatchTask {
    const { task_id, worker_id, attempt } = lease;
    db.transaction(() => storeEnd(db, lease, outcome)).immediate();
    emitEvent(`job.${outcome.status}`, "worker", worker_id, { jobId: task_id, attempt });
    return readTask(db, task_id);
  }

  /** Takes the tasks back whose worker has let its time run out. */
  function recoverExpired(now = new Date().toISOString()): { recovered: number; taskIds: string[] } {
    // No lease lasts longer: the clock was ahead when it was granted, and its worker may be gone.
    const latestEnd = after(new Date(now), LEASE_SECONDS.max);
    // Times are compared as text, which works because toISOString writes them in UTC and at one
    // width. With now at 12:00, a lease that ends at 12:00 is taken, one that ends at 13:00 stays,
    // and one that ends at 13:01 is taken.
    const expired = db
      .prepare<[string, string], LeaseRow>("SELECT * FROM task_leases WHERE expires_at <= ? OR expires_at > ?")
      .all(now, latestEnd);
    const takeBack = db.transaction(() => {
      for (const lease of expired) takeTaskBack(db, lease, now);
    });
    if (expired.length > 0) takeBack.immediate();
    return { recovered: expired.length, taskIds: expired.map(({ task_id }) => String(task_id)) };
  }
}

/**
 * Narrows what the worker has registered to what it asks for now: with a and b registered, a wish
 * for b and c gives b alone. An unregistered name is dropped silently, a malformed one is refused,
 * and an empty list gives nothing rather than everything.
 */
function wantedCapabilities(db: Database, workerId: string, wanted: unknown): string[] {
  const offered = db.prepare<[string], string>("SELECT capability FROM worker_capabilities WHERE worker_id = ?");
  const capabilities = offered.pluck().all(workerId);
  if (wanted === undefined || wanted === null) return capabilities;
  if (!Array.isArray(wanted)) throw capabilitiesNotListed();
  const names = wanted.map((name) => readIdentifier(name, "capability"));
  return capabilities.filter((capability) => names.includes(capability));
}

function countLeases(db: Database, workerId: string): number {
  return db.prepare<[string], number>("SELECT COUNT(*) FROM task_leases WHERE worker_id = ?").pluck().get(workerId)!;
}

/**
 * Has to run inside a transaction: a job left running without its lease row would never be found
 * by recoverExpired, which looks at leases only.
 */
function grantLease(db: Database, taskId: number, workerId: string, seconds: number): WorkerLease["lease"] | null {
  const now = new Date();
  // This update decides who gets the job: of two callers that found the same one, the second
  // changes no row and gets null. A job whose cancellation was requested in the meantime is left
  // alone as well.
  const claim = db.prepare(`
    UPDATE job_queue SET status = 'running', startedAt = coalesce(startedAt, ?)
    WHERE id = ? AND status = 'pending' AND cancelRequested = 0
  `);
  if (claim.run(now.toISOString(), taskId).changes !== 1) return null;
  const lease = {
    token: randomBytes(32).toString("hex"),
    attempt: nextAttempt(db, taskId),
    expiresAt: after(now, seconds),
  };
  const row = { ...lease, taskId, workerId, now: now.toISOString() };
  db.prepare(`
    INSERT INTO task_leases (task_id, worker_id, lease_token, attempt, leased_at, expires_at, heartbeat_at)
    VALUES (@taskId, @workerId, @token, @attempt, @now, @expiresAt, @now)
  `).run(row);
  db.prepare(`
    INSERT INTO task_attempts (task_id, attempt, worker_id, status, started_at)
    VALUES (@taskId, @attempt, @workerId, 'running', @now)
  `).run(row);
  return lease;
}

function nextAttempt(db: Database, taskId: number): number {
  // MAX gives null for a task without attempts, so the first is number 1; after 1 and 2 comes 3.
  // Expired attempts count, as their rows stay.
  const last = db.prepare<[number], number | null>("SELECT MAX(attempt) FROM task_attempts WHERE task_id = ?");
  return (last.pluck().get(taskId) ?? 0) + 1;
}

/** A lease holds until it has been taken back, also when its time is over. */
function requireLease(db: Database, workerId: string, taskId: string, { leaseToken }: Report): LeaseRow {
  const { worker_id } = requireWorker(db, workerId);
  // The row must match both task and worker, so a token is of no use under another worker's id.
  const lease = db
    .prepare<[string, string], LeaseRow>("SELECT * FROM task_leases WHERE task_id = ? AND worker_id = ?")
    .get(taskId, worker_id);
  if (!lease || !equalInConstantTime(String(leaseToken ?? ""), lease.lease_token)) throw leaseInvalid();
  return lease;
}

/** Stored whatever the task's state is: one that was to be cancelled may have been done before its worker heard of it. */
function storeEnd(db: Database, { task_id, attempt }: LeaseRow, outcome: Outcome): void {
  // The nulls overwrite what an earlier attempt left: a task that was taken back once carries an
  // error about it, which has to go when the task is done.
  const { status, result = null, error = null, progress } = outcome;
  const now = new Date().toISOString();
  db.prepare(`
    UPDATE job_queue SET status = ?, result = ?, error = ?, doneAt = ?, progress = ? WHERE id = ?
  `).run(status, result, error, now, JSON.stringify(progress ?? WHOLE_PROGRESS), task_id);
  endAttempt(db, task_id, attempt, { status, error, now });
}

function takeTaskBack(db: Database, { task_id, attempt }: LeaseRow, now: string): void {
  // A task to be cancelled ends here and keeps its startedAt. Any other is pending again, and
  // since a CASE without ELSE gives NULL, its doneAt and startedAt are emptied, so the next grant
  // writes a new start.
  db.prepare(`
    UPDATE job_queue SET
      status = CASE WHEN cancelRequested THEN 'cancelled' ELSE 'pending' END,
      error = CASE WHEN cancelRequested THEN NULL ELSE 'Worker lease expired; task returned to queue.' END,
      doneAt = CASE WHEN cancelRequested THEN @now END,
      startedAt = CASE WHEN cancelRequested THEN startedAt END
    WHERE id = @task_id
  `).run({ now, task_id });
  endAttempt(db, task_id, attempt, { status: "expired", error: "Worker lease expired.", now });
}

function endAttempt(
  db: Database,
  taskId: number,
  attempt: number,
  { status, error, now }: { status: string; error: string | null; now: string },
): void {
  db.prepare(`
    UPDATE task_attempts SET status = ?, finished_at = ?, error = ? WHERE task_id = ? AND attempt = ?
  `).run(status, now, error, taskId, attempt);
  // Deleting by task alone rests on a task having one lease at most; grantLease keeps to that by
  // claiming pending jobs only.
  db.prepare("DELETE FROM task_leases WHERE task_id = ?").run(taskId);
}

function after(moment: Date, seconds: number): string {
  return new Date(moment.getTime() + seconds * 1_000).toISOString();
}
