/*
 * Turns the POST requests of workers into calls of the capability runtime. The inner `on` builds
 * each path below `:workerId` and puts the caller's guards in front, so a handler merely passes
 * ids and body along. The four reports that end in a task share one loop over REPORTS.
 */
import type { IRouter, RequestHandler } from "express";
import type { CapabilityRuntime } from "../../tasks/capability-runtime.ts";
import { WORKER_CONTRACT } from "../../tasks/task-leases.ts";

/**
 * Names both path parameters, though `taskId` is there only on the paths under `tasks/`.
 */
type Handler = RequestHandler<{ workerId: string; taskId: string }>;

/** What a worker tells of a task that it holds, by the end of the path. */
const REPORTS = {
  progress: "updateProgress",
  complete: "completeTask",
  fail: "failTask",
  cancelled: "cancelTask",
} as const;

export type WorkerOperation = "heartbeat" | "lease" | "renew" | keyof typeof REPORTS;

/** All that a worker outside of this process asks and reports. `guardsOf` answers what stands before an operation. */
export function registerWorkerOperations(
  router: IRouter,
  {
    path: workers,
    runtime,
    guardsOf,
  }: {
    path: string;
    runtime: CapabilityRuntime;
    guardsOf: (operation: WorkerOperation) => RequestHandler[];
  },
): void {
  on("heartbeat", "heartbeat", ({ params, body }, res) => {
    res.json({ contractVersion: WORKER_CONTRACT, ...runtime.heartbeat(params.workerId, body) });
  });

  on("lease", "lease", ({ params, body }, res) => {
    const lease = runtime.leaseTask(params.workerId, body);
    // No lease means that there is no task to hand out. This is a normal answer without a body,
    // not an error.
    if (lease) res.json(lease);
    else res.status(204).end();
  });

  on("renew", "tasks/:taskId/renew", ({ params, body }, res) => {
    res.json({ contractVersion: WORKER_CONTRACT, ...runtime.renewLease(params.workerId, params.taskId, body) });
  });

  // The key is the end of the path and the value the runtime's method, so `cancelled` calls
  // `cancelTask`. `Object.keys` gives plain strings, hence the cast.
  for (const operation of Object.keys(REPORTS) as (keyof typeof REPORTS)[]) {
    on(operation, `tasks/:taskId/${operation}`, ({ params, body }, res) => {
      res.json(runtime[REPORTS[operation]](params.workerId, params.taskId, body));
    });
  }

  function on(operation: WorkerOperation, path: string, handler: Handler): void {
    // The guards are typed for general parameters and are cast to stand in one list with the
    // handler.
    router.post(`${workers}/:workerId/${path}`, ...(guardsOf(operation) as Handler[]), handler);
  }
}
