import type { Express } from "express";
import type { RouteContext } from "../../route-context.ts";
import { BATCH_TASK_CONTRACT, isTerminalTaskStatus } from "../../tasks/batch-task.ts";
import { requestJobCancel } from "../../tasks/job-queue.ts";

type Context = Pick<RouteContext, "db" | "localOnly" | "emitEvent" | "importRunStore" | "folderImportJobs">;

/** How the page and the desktop shell follow a folder import and stop it. */
export function registerImportJobRoutes(app: Express, ctx: Context): void {
  const { db, localOnly, emitEvent, importRunStore, folderImportJobs } = ctx;

  app.get("/api/jobs/:id", localOnly, ({ params, query }, res) => {
    const job = folderImportJobs.get(params.id as string);
    if (!job) {
      res.status(404).json({ error: "Job not found" });
      return;
    }
    // The plan names every file of the folder: who asks again and again would have all that written and read each time.
    const { importPlan: _, ...progress } = job;
    res.json(query.withoutPlan ? progress : job);
  });

  app.post("/api/jobs/:id/cancel", localOnly, (req, res) => {
    const jobId = req.params.id as string;
    const job = folderImportJobs.get(jobId);
    if (!job) {
      res.status(404).json({ error: "Job not found" });
    } else if (isTerminalTaskStatus(job.status)) {
      res.json({ ok: false, reason: "already finished", status: job.status });
    } else if (job.status === "cancelling") {
      res.status(202).json({ ok: true, status: "cancelling", alreadyRequested: true });
    } else {
      const { taskId } = job;
      folderImportJobs.cancel(jobId);
      job.status = "cancelling";
      // The run stops by its own flag; its other records may lag behind.
      attempt(() => importRunStore.requestCancel(jobId));
      if (taskId !== null) attempt(() => requestJobCancel(db, taskId));
      const payload = { jobId, taskId, taskContract: BATCH_TASK_CONTRACT };
      emitEvent("job.cancel_requested", "user", "local", payload);
      res.status(202).json({ ok: true, status: "cancelling", taskId });
    }
  });
}

function attempt(write: () => void): void {
  try {
    write();
  } catch {}
}
