import type { Express } from "express";
import {
  failMixedSource,
  finishMixedImport,
  type MixedImportServices,
  startMixedImport,
} from "../../imports/mixed/mixed-import.ts";
import type { RouteContext } from "../../route-context.ts";

/** Files and folders that the user hands over together are imported as one run. */
export function registerMixedImportRoutes(
  app: Express,
  { localOnly, ...services }: Pick<RouteContext, "localOnly"> & MixedImportServices,
): void {
  app.post("/api/mixed-import/start", localOnly, async ({ body, actor }, res) => {
    res.status(202).json(await startMixedImport(services, body, actor));
  });

  app.post("/api/mixed-import/:id/finish", localOnly, ({ params }, res) => {
    res.json(finishMixedImport(services, params.id as string));
  });

  app.post("/api/mixed-import/:id/source-failed", localOnly, ({ params, body }, res) => {
    res.json({ success: true, run: failMixedSource(services, params.id as string, body) });
  });
}
