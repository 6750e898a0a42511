import type { Request } from "express";
import { Failure } from "../../../common/failure.ts";

/** The id of the plug-in that calls; throws with the message for every other caller. */
export function callingPlugin({ pluginSession }: Request, refusal: string): string {
  if (!pluginSession) throw new Failure(403, refusal);
  return pluginSession.pluginId;
}

/** Throws unless the plug-in itself calls. */
export function requireOwner(req: Request, pluginId: string, refusal: string): void {
  if (callingPlugin(req, refusal) !== pluginId) throw new Failure(403, refusal);
}
