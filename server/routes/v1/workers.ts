import type { RequestHandler, Router } from "express";
import { AppError } from "../../../common/app-error.ts";
import { requirePrincipal, requireScope } from "../../access/scope-guard.ts";
import { SCOPES, type Scope } from "../../access/scopes.ts";
import { requireWorker } from "../../access/worker-bearer-auth.ts";
import type { RouteContext } from "../../route-context.ts";
import { taskAccessFromContext } from "../../tasks/task-access.ts";
import { WorkerEnrollmentError } from "../../tasks/worker-enrollment-service.ts";
import { registerWorkerOperations, type WorkerOperation } from "../tasks/worker-operations.ts";
import { ENROLLMENT_CLAIMS, rejectClientClaims, TASK_REPORT_CLAIMS, WORKER_CLAIMS } from "./client-claims.ts";

const { WORKERS_LEASE, WORKERS_RENEW, WORKERS_REPORT } = SCOPES;

/** What every worker may do once it is enrolled. */
export const WORKER_ENROLLMENT_INITIAL_SCOPES: readonly Scope[] = [WORKERS_LEASE, WORKERS_RENEW, WORKERS_REPORT];

const rejectReportClaims = (operation: string, subject: string) =>
  rejectClientClaims(TASK_REPORT_CLAIMS, operation, subject);

/** What stands before each operation, after the worker has been recognised. */
const OPERATIONS: Record<WorkerOperation, { scope: Scope; guards: RequestHandler[] }> = {
  lease: { scope: WORKERS_LEASE, guards: [] },
  heartbeat: { scope: WORKERS_REPORT, guards: [rejectClientClaims(WORKER_CLAIMS, "heartbeat", "heartbeat")] },
  renew: { scope: WORKERS_RENEW, guards: [rejectReportClaims("lease_renew", "lease renewal")] },
  progress: { scope: WORKERS_REPORT, guards: [rejectReportClaims("progress", "progress")] },
  complete: { scope: WORKERS_REPORT, guards: [rejectReportClaims("complete", "completion")] },
  fail: { scope: WORKERS_REPORT, guards: [rejectReportClaims("fail", "failure")] },
  cancelled: { scope: WORKERS_REPORT, guards: [rejectReportClaims("cancelled", "cancellation")] },
};

/** Failures of the enrollment that are the caller's. */
const ENROLLMENT_REFUSALS: Partial<Record<WorkerEnrollmentError["code"], number>> = {
  worker_enrollment_invalid: 400,
  worker_enrollment_denied: 409,
};

const notThisWorker = () =>
  new AppError({
    code: "worker_identity_forbidden",
    message: "Worker identity does not match the requested resource.",
    status: 403,
  });
const notTheDesktop = () =>
  new AppError({
    code: "worker_enrollment_principal_forbidden",
    message: "Worker enrollment requires a trusted desktop principal.",
    status: 403,
  });

/** What enrolled workers ask and report. */
export function registerEnrolledWorkerRoutes(
  router: Router,
  {
    workerCredentialService,
    capabilityRuntime: runtime,
  }: Pick<RouteContext, "workerCredentialService" | "capabilityRuntime">,
): void {
  registerWorkerOperations(router, {
    path: "/workers",
    runtime,
    guardsOf: (operation) => {
      const { scope, guards } = OPERATIONS[operation];
      return [requireWorker(workerCredentialService, scope), ...guards, requireOwnPath];
    },
  });
}

/** The one way in for workers with credentials: the user at this computer enrolls them. */
export function registerWorkerEnrollmentRoute(
  router: Router,
  { workerEnrollmentService }: Pick<RouteContext, "workerEnrollmentService">,
): void {
  const rejectClaims = rejectClientClaims(ENROLLMENT_CLAIMS, "enrollment", "enrollment");

  router.post(
    "/workers/enroll",
    requireDesktop,
    requireScope(SCOPES.WORKERS_REGISTER),
    rejectClaims,
    ({ context, body }, res) => {
      const { tenantId, workspaceId } = taskAccessFromContext(context!);
      const scopes = WORKER_ENROLLMENT_INITIAL_SCOPES;
      try {
        res.status(201).json(workerEnrollmentService.enrollWorker({ worker: body, tenantId, workspaceId, scopes }));
      } catch (error) {
        throw toRefusal(error);
      }
    },
  );
}

/** Any other failure is the server's, and stays as it is. */
function toRefusal(error: unknown): unknown {
  if (!(error instanceof WorkerEnrollmentError)) return error;
  const { code, message } = error;
  const status = ENROLLMENT_REFUSALS[code];
  return status ? new AppError({ code, message, status }) : error;
}

const requireOwnPath: RequestHandler = ({ params, context }, _res, next) => {
  if (params.workerId !== context!.principal.id) throw notThisWorker();
  next();
};

const requireDesktop: RequestHandler = (req, _res, next) => {
  if (requirePrincipal(req).type !== "desktop") throw notTheDesktop();
  next();
};
