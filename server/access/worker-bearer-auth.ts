import type { Request, RequestHandler } from "express";
import { AppError } from "../../common/app-error.ts";
import { createPrincipal, type Principal } from "./principal.ts";
import { createRequestContextMiddleware } from "./request-context.ts";
import type { Scope } from "./scopes.ts";
import { WorkerCredentialError, type WorkerCredentialService } from "./worker-credential-service.ts";

const BEARER_TOKEN = /^bearer (qzwa_[\w-]{43})$/i;

// An unknown, an expired and a revoked token look the same from outside.
const authenticationFailed = () =>
  new AppError({
    code: "worker_bearer_authentication_failed",
    message: "Worker Bearer authentication failed.",
    status: 401,
  });
const scopeForbidden = () =>
  new AppError({
    code: "worker_bearer_scope_forbidden",
    message: "Worker Bearer credential does not grant the required scope.",
    status: 403,
  });

/** Lets only enrolled workers pass that may do this. Whatever else the request shows, the token alone says who calls. */
export function requireWorker(
  credentials: Pick<WorkerCredentialService, "authenticateAccessToken">,
  scope: Scope,
): RequestHandler {
  return createRequestContextMiddleware({ principalResolver });

  function principalResolver(request: Request): Principal {
    const token = extractWorkerBearerToken(request);
    try {
      const credential = credentials.authenticateAccessToken({ token, requiredScopes: [scope] });
      const { workerId, credentialId, tenantId, workspaceId, scopes } = credential;
      return createPrincipal({
        type: "worker",
        id: workerId,
        authenticated: true,
        trusted: true,
        authMethod: "worker-access-token",
        tenantId,
        workspaceId,
        sessionId: credentialId,
        scopes,
      });
    } catch (error) {
      if (!(error instanceof WorkerCredentialError)) throw error;
      throw error.code === "credential_scope_forbidden" ? scopeForbidden() : authenticationFailed();
    }
  }
}

/** The access token in the one `Authorization` header. Of several, the parsed headers would show only the first. */
function extractWorkerBearerToken({ headersDistinct }: Request): string {
  const [header, ...others] = headersDistinct.authorization ?? [];
  const token = others.length === 0 && BEARER_TOKEN.exec(header ?? "")?.[1];
  if (!token) throw authenticationFailed();
  return token;
}
