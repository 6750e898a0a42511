import type { Request, RequestHandler } from "express";
import type { EventActor } from "../../common/asset-events.ts";
import { Failure } from "../../common/failure.ts";
import type {} from "./request-fields.ts";

/**
 * Who calls, as the server itself has found out: a plug-in, an outside agent or the user. Rights go by this answer, never
 * by `req.actor`, which only says whom a request claims to act for.
 */
export function establishedCaller({ pluginSession, trustedAgent }: Request): EventActor {
  if (pluginSession) return { type: "plugin", id: pluginSession.pluginId };
  if (trustedAgent) return { type: "agent", id: "agent" };
  return { type: "user", id: "local" };
}

/** Lets only the user pass. `action` says what others may not do: "undo an Agent action". */
export function interactiveUserOnly(action: string): RequestHandler {
  return (req, _res, next) => {
    requireInteractiveUser(req, action);
    next();
  };
}

export function requireInteractiveUser(req: Request, action: string): void {
  if (establishedCaller(req).type !== "user") throw new Failure(403, `Only an interactive user may ${action}.`);
}
