/*
 * Opens the capability runtime to workers on the same computer. Listing capabilities needs a local
 * request and nothing more, while the paths under `/api/workers` also refuse plug-ins.
 * Registration and recovery are handled here; what a single worker asks or reports goes to
 * `registerWorkerOperations`.
 */
import type { Express, RequestHandler } from "express";
import { Failure } from "../../../common/failure.ts";
import type { RouteContext } from "../../route-context.ts";
import { CAPABILITY_CONTRACT } from "../../tasks/capability-runtime.ts";
import { WORKER_CONTRACT } from "../../tasks/task-leases.ts";
import { queryText } from "../query-values.ts";
import { registerWorkerOperations } from "./worker-operations.ts";

/** The capability runtime for workers on this computer that carry no credentials. */
export function registerWorkerRoutes(
  app: Express,
  { localOnly, capabilityRuntime: runtime }: Pick<RouteContext, "localOnly" | "capabilityRuntime">,
): void {
  app.get("/api/capabilities", localOnly, ({ query }, res) => {
    // Without `capability` in the query, the runtime gets no name to filter by.
    const capabilities = runtime.listCapabilities(queryText(query, "capability"));
    res.json({ contractVersion: CAPABILITY_CONTRACT, capabilities });
  });

  // Stands before the worker routes so that it runs first. `refusePlugins` is a constant further
  // down, which works because this function runs after the module has loaded.
  app.use("/api/workers", localOnly, refusePlugins);

  app.post("/api/workers/register", ({ body }, res) => {
    res.status(201).json({ contractVersion: WORKER_CONTRACT, worker: runtime.registerWorker(body) });
  });

  app.post("/api/workers/recover-expired", (_req, res) => {
    res.json({ contractVersion: WORKER_CONTRACT, ...runtime.recoverExpired() });
  });

  // The prefix above already guards these paths, so no operation needs guards of its own.
  registerWorkerOperations(app, { path: "/api/workers", runtime, guardsOf: () => [] });
}

/** A worker reads and ends the tasks of everybody, and no permission of a plug-in covers that. */
const refusePlugins: RequestHandler = ({ pluginSession }, _res, next) => {
  // Being a plug-in is enough to be refused here, whatever its permissions are.
  if (pluginSession) throw new Failure(403, "Plugins cannot act as workers.");
  next();
};
