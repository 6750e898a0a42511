/*
 * Reads tasks from job_queue for an actor and changes nothing. Both lists share listRows, which
 * filters in SQL, and differ only in the shape they give the rows; getTask looks up one row and
 * asks maySeeTask instead.
 */
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { tryParse } from "../db/asset-record.ts";
import { BATCH_TASK_CONTRACT, type BatchTask, type JobRow, toPublicBatchTask } from "./batch-task.ts";
import { findJob } from "./job-queue.ts";
import { maySeeTask } from "./task-access.ts";

interface Wanted {
  /** As it is stored; without one, tasks in every state. */
  status?: string;
  limit: number;
  actor: EventActor;
}

export type TaskReadService = ReturnType<typeof createTaskReadService>;

/** Shows the queue: to a plug-in its own tasks, to everybody else all of them. */
export function createTaskReadService({ db }: { db: Database }) {
  return Object.freeze({ listTasks, listJobs, getTask });

  function listTasks(wanted: Wanted) {
    const tasks = listRows(db, wanted).map(toPublicBatchTask);
    return { contractVersion: BATCH_TASK_CONTRACT, tasks };
  }

  /** The rows as they are stored. */
  function listJobs(wanted: Wanted) {
    return listRows(db, wanted).map((row) => ({ ...row, payload: tryParse<unknown>(row.payload, null) }));
  }

  // A task that the actor may not see gives the same null as one that does not exist, so the
  // answer does not reveal it.
  function getTask({ id, actor }: { id: string; actor: EventActor }): BatchTask | null {
    const row = findJob(db, id);
    return row && maySeeTask(actor, row) ? toPublicBatchTask(row) : null;
  }
}

function listRows(db: Database, { status, limit, actor }: Wanted): JobRow[] {
  // TRUE keeps the WHERE clause valid when no other condition is added. Only fixed text is joined
  // into the SQL; the values are bound.
  const conditions = ["TRUE"];
  if (status) conditions.push("status = @status");
  if (actor.type === "plugin") conditions.push("actor_type = 'plugin' AND actor_id = @pluginId");
  return db
    .prepare<[object], JobRow>(`
      SELECT * FROM job_queue
      WHERE ${conditions.join(" AND ")}
      ORDER BY priority DESC, createdAt, id
      LIMIT @limit
    `)
    .all({ status, pluginId: actor.id, limit });
}
