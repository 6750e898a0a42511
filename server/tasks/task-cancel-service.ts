/*
 * Cancels a task in one synchronous pass: it finds the row, lets its status decide, changes it,
 * announces that and reads it anew. The outcome also names the event, as in `job.cancelled`.
 */
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { BATCH_TASK_CONTRACT, type BatchTask, isTerminalTaskStatus, toPublicBatchTask } from "./batch-task.ts";
import { cancelPendingJob, findJob, readTask, requestJobCancel } from "./job-queue.ts";
import { maySeeTask } from "./task-access.ts";

export type CancelOutcome =
  | { outcome: "not_found"; task: null }
  | { outcome: "already_finished" | "cancelled" | "cancel_requested"; task: BatchTask };

export type TaskCancelService = ReturnType<typeof createTaskCancelService>;

export function createTaskCancelService({ db, emitEvent }: { db: Database; emitEvent: EmitEvent }) {
  return Object.freeze({ cancelTask });

  /** Ends a task that waits. One that runs is only marked: whoever runs it ends it when they notice. */
  function cancelTask({ id, actor }: { id: string; actor: EventActor }): CancelOutcome {
    const row = findJob(db, id);
    // A task hidden from a plug-in gets the same answer as one that doesn't exist, so ids can't be
    // probed.
    if (!row || !maySeeTask(actor, row)) return { outcome: "not_found", task: null };
    // Nothing is written or announced here, so cancelling again does no harm.
    if (isTerminalTaskStatus(row.status)) return { outcome: "already_finished", task: toPublicBatchTask(row) };
    const outcome = row.status === "pending" ? "cancelled" : "cancel_requested";
    if (outcome === "cancelled") cancelPendingJob(db, row.id);
    else requestJobCancel(db, row.id);
    emitEvent(`job.${outcome}`, actor.type, actor.id, { jobId: row.id, taskContract: BATCH_TASK_CONTRACT });
    // Read again because `row` still shows the task before the change.
    return { outcome, task: readTask(db, row.id) };
  }
}
