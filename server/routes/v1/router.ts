import { type ErrorRequestHandler, Router } from "express";
import { AppError, createApiDescriptor, serializeAppError } from "../../../common/app-error.ts";
import { resolvePrincipal } from "../../access/auth-adapters.ts";
import { createRequestContextMiddleware } from "../../access/request-context.ts";
import { requireScope } from "../../access/scope-guard.ts";
import { SCOPES } from "../../access/scopes.ts";
import type { RouteContext } from "../../route-context.ts";
import { logFault } from "../final-answers.ts";
import type { TaskServices } from "../tasks/task-operations.ts";
import { createV1OpenApiSpec } from "./openapi.ts";
import { registerV1TaskRoutes } from "./tasks.ts";
import { registerEnrolledWorkerRoutes, registerWorkerEnrollmentRoute } from "./workers.ts";

type Context = TaskServices &
  Pick<
    RouteContext,
    "appLog" | "assetTypesService" | "capabilityRuntime" | "workerCredentialService" | "workerEnrollmentService"
  >;

const routeNotFound = (details: { method: string; path: string }) =>
  new AppError({ code: "route_not_found", message: "API v1 route not found", status: 404, details });

/** The API for plug-ins and for workers outside of this process, whose form stays as it is: `openapi.ts` describes it. */
export function createV1Router(ctx: Context): Router {
  // The settings of the application don't hold here, and here, too, who may ask what is decided by the path.
  const router = Router({ caseSensitive: true, strict: true });
  // First: whoever comes with a worker's token is that worker, and not the user at this computer.
  registerEnrolledWorkerRoutes(router, ctx);
  router.use(createRequestContextMiddleware({ principalResolver: resolvePrincipal }));

  router.get("/", (_req, res) => {
    res.json(createApiDescriptor());
  });
  router.get("/openapi.json", (_req, res) => {
    res.json(createV1OpenApiSpec());
  });
  registerWorkerEnrollmentRoute(router, ctx);
  router.get("/asset-types", requireScope(SCOPES.ASSETS_READ), async (_req, res) => {
    res.json(await ctx.assetTypesService.listAssetTypes());
  });
  registerV1TaskRoutes(router, ctx);

  router.use(({ method, originalUrl: path }) => {
    throw routeNotFound({ method, path });
  });
  const answerError: ErrorRequestHandler = (error, req, res, _next) => {
    const { status, body } = serializeAppError(error, { requestId: req.context?.requestId });
    if (status >= 500) logFault(ctx.appLog, req, error);
    res.status(status).json(body);
  };
  router.use(answerError);
  return router;
}
