/*
 * Puts listing, reading, creating and cancelling of tasks on a router, under a path that the
 * caller picks. Who is asking comes from `accessOf`, not from the request body, and goes to the
 * services with each call. The services decide; the handlers turn their results into statuses and
 * failures.
 */
import type { IRouter, Request, RequestHandler } from "express";
import { Failure } from "../../../common/failure.ts";
import type { RouteContext } from "../../route-context.ts";
import { BATCH_TASK_CONTRACT, BATCH_TASK_MAX_LIMIT } from "../../tasks/batch-task.ts";
import type { TaskAccess } from "../../tasks/task-access.ts";
import { queryLimit, queryText } from "../query-values.ts";

export type TaskServices = Pick<RouteContext, "taskCreateService" | "taskReadService" | "taskCancelService">;
export type TaskOperation = "create" | "list" | "read" | "cancel";

/**
 * `usual` and `most` are handed to `queryLimit` for the task list, and the older job list uses
 * them too.
 */
export const TASK_PAGE = { usual: 50, most: BATCH_TASK_MAX_LIMIT };
const CONTRACT_HEADER = "X-Plivora-Batch-Tasks";

/**
 * A function, so that each refusal gets a fresh error object.
 */
const taskNotFound = () => new Failure(404, "Task not found.", { code: "task_not_found" });
const alreadyFinished = (task: object) =>
  new Failure(409, "Task is already finished.", { code: "task_already_finished", task });

/** All that those who hand out work do with the queue. `guardsOf` answers what stands before an operation. */
export function registerTaskOperations(
  router: IRouter,
  {
    path,
    services: { taskCreateService, taskReadService, taskCancelService },
    accessOf,
    guardsOf,
  }: {
    path: string;
    services: TaskServices;
    accessOf: (request: Request) => TaskAccess;
    guardsOf: (operation: TaskOperation) => RequestHandler[];
  },
): void {
  router.get(path, ...guardsOf("list"), (req, res) => {
    // Without a status in the query this stays undefined and is passed on as such.
    const status = queryText(req.query, "status")?.trim();
    const limit = queryLimit(req.query, TASK_PAGE);
    const tasks = taskReadService.listTasks({ status, limit, actor: accessOf(req).actor });
    res.set(CONTRACT_HEADER, BATCH_TASK_CONTRACT).json(tasks);
  });

  router.get(`${path}/:id`, ...guardsOf("read"), (req, res) => {
    const task = taskReadService.getTask({ id: String(req.params.id), actor: accessOf(req).actor });
    // A task that exists but isn't visible to the actor ends here as well, so the answer doesn't
    // reveal that it exists.
    if (!task) throw taskNotFound();
    res.set(CONTRACT_HEADER, BATCH_TASK_CONTRACT).json(task);
  });

  router.post(path, ...guardsOf("create"), (req, res) => {
    const idempotencyKey = req.get("Idempotency-Key");
    // `input` is the raw body, kept apart from `access`. The key is undefined when the header is
    // missing.
    const task = taskCreateService.createTask({ input: req.body, access: accessOf(req), idempotencyKey });
    // A repeated key is answered with 202 too, though no new task is made.
    res.status(202).json(task);
  });

  router.post(`${path}/:id/cancel`, ...guardsOf("cancel"), (req, res) => {
    const { outcome, task } = taskCancelService.cancelTask({ id: String(req.params.id), actor: accessOf(req).actor });
    if (outcome === "not_found") throw taskNotFound();
    if (outcome === "already_finished") throw alreadyFinished(task);
    // A pending task is cancelled at once and gives 200. A running one gives 202, since its worker
    // has yet to stop.
    res.status(outcome === "cancelled" ? 200 : 202).json(task);
  });
}
