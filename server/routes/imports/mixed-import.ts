import type { Express, Request, RequestHandler } from "express";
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
  app.post(
    "/api/mixed-import/start",
    localOnly,
    answer(202, ({ body, actor }) => startMixedImport(services, body, actor)),
  );
  app.post(
    "/api/mixed-import/:id/finish",
    localOnly,
    answer(200, ({ params }) => finishMixedImport(services, params.id)),
  );
  app.post(
    "/api/mixed-import/:id/source-failed",
    localOnly,
    answer(200, ({ params, body }) => ({ success: true, run: failMixedSource(services, params.id, body) })),
  );
}

function answer(status: number, handle: (req: Request<{ id: string }>) => unknown): RequestHandler<{ id: string }> {
  return async (req, res) => {
    try {
      res.status(status).json(await handle(req));
    } catch (error) {
      const { statusCode, message, code, pending } = error as Error & {
        statusCode?: number;
        code?: string;
        pending?: unknown;
      };
      if (!statusCode) throw error;
      res.status(statusCode).json({ error: message, code, pending });
    }
  };
}
