import type { Express } from "express";
import { Failure } from "../../../common/failure.ts";
import { establishedCaller } from "../../access/caller.ts";
import type { PluginDirectory } from "../../plugins/plugin-directory.ts";
import type { RouteContext } from "../../route-context.ts";
import { BATCH_TASK_CONTRACT, BATCH_TASK_MAX_LIMIT } from "../../tasks/batch-task.ts";
import { taskAccessOf } from "../../tasks/task-access.ts";
import { queryLimit, queryText } from "../query-values.ts";
import { createTaskGuard } from "./task-guard.ts";

type Context = Pick<
  RouteContext,
  "db" | "localOnly" | "taskCreateService" | "taskReadService" | "taskCancelService"
> & { plugins: PluginDirectory };

const PAGE = { usual: 50, most: BATCH_TASK_MAX_LIMIT };
const CONTRACT_HEADER = "X-Plivora-Batch-Tasks";

const taskNotFound = () => new Failure(404, "Task not found.");

/** The queue for those who hand out work: plug-ins, agents and the user. */
export function registerTaskRoutes(app: Express, ctx: Context): void {
  const { taskCreateService, taskReadService, taskCancelService } = ctx;
  app.use("/api/tasks", ctx.localOnly, createTaskGuard(ctx));

  app.get("/api/tasks", (req, res) => {
    const status = queryText(req.query, "status")?.trim();
    const limit = queryLimit(req.query, PAGE);
    const tasks = taskReadService.listTasks({ status, limit, actor: establishedCaller(req) });
    res.set(CONTRACT_HEADER, BATCH_TASK_CONTRACT).json(tasks);
  });

  app.get("/api/tasks/:id", (req, res) => {
    const task = taskReadService.getTask({ id: req.params.id, actor: establishedCaller(req) });
    if (!task) throw taskNotFound();
    res.set(CONTRACT_HEADER, BATCH_TASK_CONTRACT).json(task);
  });

  app.post("/api/tasks", (req, res) => {
    const idempotencyKey = req.get("Idempotency-Key");
    const task = taskCreateService.createTask({ input: req.body, access: taskAccessOf(req), idempotencyKey });
    res.status(202).json(task);
  });

  app.post("/api/tasks/:id/cancel", (req, res) => {
    const { outcome, task } = taskCancelService.cancelTask({ id: req.params.id, actor: establishedCaller(req) });
    if (outcome === "not_found") throw taskNotFound();
    if (outcome === "already_finished") throw new Failure(409, "Task is already finished.", { task });
    res.status(outcome === "cancelled" ? 200 : 202).json(task);
  });
}

/** The older form of the same queue. */
export function registerJobRoutes(app: Express, ctx: Context): void {
  const { taskCreateService, taskReadService } = ctx;

  app.get("/api/jobs", ctx.localOnly, (req, res) => {
    const status = queryText(req.query, "status") ?? "pending";
    const limit = queryLimit(req.query, PAGE);
    res.json({ jobs: taskReadService.listJobs({ status, limit, actor: establishedCaller(req) }) });
  });

  app.post("/api/jobs", createTaskGuard(ctx), (req, res) => {
    const { id } = taskCreateService.createTask({ input: req.body, access: taskAccessOf(req) });
    res.json({ id });
  });
}
