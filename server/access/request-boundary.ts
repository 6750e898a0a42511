import type { Request, RequestHandler, Response } from "express";
import { normalizeEventActor } from "../../common/asset-events.ts";
import type { Settings } from "../core/config.ts";
import { equalInConstantTime } from "../core/constant-time.ts";
import { isLoopbackRequest, requestHostAllowed, requestOriginAllowed } from "./request-authority.ts";
import type {} from "./request-fields.ts";

const READING_METHODS = new Set(["GET", "HEAD", "OPTIONS"]);
const WRITING_METHODS = new Set(["POST", "PUT", "PATCH", "DELETE"]);
const ALLOWED_METHODS = "GET,POST,PATCH,DELETE,OPTIONS";
const AGENT_HEADERS = "Content-Type,Authorization,X-Api-Key,X-Actor-Type,X-Actor-Id,X-Plugin-Session,X-Request-Id";
const PAGE_HEADERS = "Content-Type,Authorization,X-Actor-Type,X-Actor-Id,X-Local-Token,X-Plugin-Session,X-Request-Id";

const REFUSALS = {
  host: "Invalid request host.",
  origin: "Forbidden: invalid origin",
  lanDisabled: "LAN access is disabled. Enable it in Settings → Network.",
  lanReadOnly: "LAN access is read-only. Write operations are not permitted from remote clients.",
  localWrite: "Local write requests require the app session token (X-Local-Token).",
  localOnly: "This endpoint is only accessible from localhost",
};

export interface RequestBoundaryOptions {
  port: number;
  /** Read for each request, so that a changed setting holds at once. */
  readConfig: () => Settings;
  /** What writers on this computer must show; without one they needn't show anything. */
  writeToken?: string;
  /** Whether pages of the development server count as our own. */
  allowsDevelopmentPage: boolean;
}

/** The layers that every request meets, and the guards that single routes put before their handlers. */
export function createRequestBoundary({ port, readConfig, writeToken, allowsDevelopmentPage }: RequestBoundaryOptions) {
  return { requestBoundary, corsPolicy, localWriteGuard, localOnly, csrfGuard } satisfies Record<
    string,
    RequestHandler
  >;

  function requestBoundary(req: Request, res: Response, next: () => void) {
    const settings = readConfig();
    req.trustedAgent = showsAgentKey(req, settings);
    const refusal = boundaryRefusal(req, settings);
    if (refusal) refuse(res, refusal);
    else next();
  }

  function boundaryRefusal(req: Request, settings: Settings): keyof typeof REFUSALS | null {
    if (!requestHostAllowed(req, settings, port)) return "host";
    if (req.trustedAgent) return null;
    if (hasForeignOrigin(req, settings)) return "origin";
    if (isLoopbackRequest(req)) return null;
    if (settings.lanEnabled !== true) return "lanDisabled";
    return READING_METHODS.has(req.method) ? null : "lanReadOnly";
  }

  /** Tells browsers which pages may read the answer. Stands behind the read gate, so that no preflight passes it. */
  function corsPolicy(req: Request, res: Response, next: () => void) {
    if (!req.trustedAgent && hasForeignOrigin(req, readConfig())) {
      next();
      return;
    }
    res.set({
      "Access-Control-Allow-Origin": req.trustedAgent ? "*" : (req.headers.origin ?? "*"),
      "Access-Control-Allow-Methods": ALLOWED_METHODS,
      "Access-Control-Allow-Headers": req.trustedAgent ? AGENT_HEADERS : PAGE_HEADERS,
      // What a page has loaded as a picture lies in the browser's cache, where its scripts may not read it either.
      Vary: "Origin",
    });
    if (req.method === "OPTIONS") res.sendStatus(200);
    else next();
  }

  function localWriteGuard(req: Request, res: Response, next: () => void) {
    if (mayWrite(req)) next();
    else refuse(res, "localWrite");
  }

  function mayWrite(req: Request): boolean {
    if (!writeToken || !WRITING_METHODS.has(req.method)) return true;
    if (req.trustedAgent || req.desktopSessionAuthorized) return true;
    // Other computers are the boundary's business: it has let only those with the agent key write.
    if (!isLoopbackRequest(req)) return true;
    return equalInConstantTime(req.get("X-Local-Token") ?? "", writeToken);
  }

  function localOnly(req: Request, res: Response, next: () => void) {
    if (isLoopbackRequest(req)) next();
    else refuse(res, "localOnly");
  }

  function csrfGuard(req: Request, res: Response, next: () => void) {
    if (hasForeignOrigin(req, readConfig()) || isLoadedByForeignPage(req)) refuse(res, "origin");
    else next();
  }

  function hasForeignOrigin({ headers }: Request, settings: Settings): boolean {
    const { origin } = headers;
    return origin !== undefined && !requestOriginAllowed(origin, settings, { port, allowsDevelopmentPage });
  }
}

/** Pictures and the like are asked for without an origin; the browser still says that another site's page wants them. */
function isLoadedByForeignPage({ headers }: Request): boolean {
  return headers.origin === undefined && ["cross-site", "same-site"].includes(String(headers["sec-fetch-site"]));
}

/** Notes whom the request claims to act for: events, the audit trail and import records name that party. */
export const readActor: RequestHandler = (req, _res, next) => {
  req.actor = normalizeEventActor(req.get("X-Actor-Type"), req.get("X-Actor-Id"));
  next();
};

function showsAgentKey(req: Request, { mcpApiKey }: Settings): boolean {
  const key = req.get("X-Api-Key");
  if (key === undefined || typeof mcpApiKey !== "string" || mcpApiKey === "") return false;
  return equalInConstantTime(key, mcpApiKey);
}

function refuse(res: Response, reason: keyof typeof REFUSALS): void {
  res.status(403).json({ error: REFUSALS[reason] });
}
