/*
 * Registers two forms of one queue on the app. `/api/tasks` sets its guards for the whole prefix
 * and leaves the rest to `registerTaskOperations`; `/api/jobs` has its own two handlers over the
 * same create and read services. Both take the caller from the request as the server established
 * it.
 */
import type { Express } from "express";
import { establishedCaller } from "../../access/caller.ts";
import type { PluginDirectory } from "../../plugins/plugin-directory.ts";
import type { RouteContext } from "../../route-context.ts";
import { taskAccessOf } from "../../tasks/task-access.ts";
import { queryLimit, queryText } from "../query-values.ts";
import { createTaskGuard } from "./task-guard.ts";
import { registerTaskOperations, TASK_PAGE, type TaskServices } from "./task-operations.ts";

type Context = TaskServices & Pick<RouteContext, "db" | "localOnly"> & { plugins: PluginDirectory };

/** The queue for those who hand out work: plug-ins, agents and the user. */
export function registerTaskRoutes(app: Express, ctx: Context): void {
  // Must come before the operations, since Express runs handlers in the order of registration. The
  // prefix covers `/:id` and `/:id/cancel` too, which is why `guardsOf` adds nothing.
  app.use("/api/tasks", ctx.localOnly, createTaskGuard(ctx));
  registerTaskOperations(app, { path: "/api/tasks", services: ctx, accessOf: taskAccessOf, guardsOf: () => [] });
}

/** The older form of the same queue. */
export function registerJobRoutes(app: Express, ctx: Context): void {
  const { taskCreateService, taskReadService } = ctx;

  app.get("/api/jobs", ctx.localOnly, (req, res) => {
    // Without a status this form lists pending jobs, whereas `/api/tasks` passes undefined on.
    const status = queryText(req.query, "status") ?? "pending";
    const limit = queryLimit(req.query, TASK_PAGE);
    res.json({ jobs: taskReadService.listJobs({ status, limit, actor: establishedCaller(req) }) });
  });

  app.post("/api/jobs", createTaskGuard(ctx), (req, res) => {
    // No idempotency key is passed, so repeating a request here makes another task.
    const { id } = taskCreateService.createTask({ input: req.body, access: taskAccessOf(req) });
    res.json({ id });
  });
}
