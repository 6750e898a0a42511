import type { RequestHandler } from "express";
import { AppError } from "../../../common/app-error.ts";

/** What a request may not say of its sender. */
interface ForbiddenClaims {
  headers: readonly string[];
  members: readonly string[];
}

const IDENTITY: ForbiddenClaims = {
  headers: ["x-actor-id", "x-actor-type", "x-scopes", "x-tenant-id", "x-workspace-id"],
  members: [
    "actor",
    "actorId",
    "actorType",
    "principal",
    "scope",
    "scopes",
    "tenantId",
    "tenant_id",
    "workspaceId",
    "workspace_id",
  ],
};
/** Workers are enrolled by the user at this computer, who has no token to send. */
export const ENROLLMENT_CLAIMS = { ...IDENTITY, headers: [...IDENTITY.headers, "authorization"] };
/** A worker is known by its own token alone, so it shows no other credentials. */
export const WORKER_CLAIMS = {
  ...IDENTITY,
  headers: [...IDENTITY.headers, "x-api-key", "x-local-token", "x-plugin-session"],
};
/** Whose report it is, and of which task, stands in the path. */
export const TASK_REPORT_CLAIMS = {
  ...WORKER_CLAIMS,
  members: [...IDENTITY.members, "workerId", "worker_id", "taskId", "task_id"],
};

/**
 * Refuses a request that says itself who sends it or what the sender may do. Such claims count for nothing, and whoever
 * makes them is to learn that. `operation` stands in the code of the refusal, `subject` in its message.
 */
export function rejectClientClaims(claims: ForbiddenClaims, operation: string, subject: string): RequestHandler {
  return ({ headers, body }, _res, next) => {
    const isClaimed =
      claims.headers.some((name) => headers[name] !== undefined) ||
      claims.members.some((name) => Object.hasOwn(body, name));
    if (isClaimed) {
      throw new AppError({
        code: `worker_${operation}_client_claims_forbidden`,
        message: `Worker ${subject} identity, range, and scopes are server-controlled.`,
        status: 403,
      });
    }
    next();
  };
}
