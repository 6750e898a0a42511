import type { RequestHandler } from "express";
import { Failure } from "../../../common/failure.ts";
import { isSwitchedOff } from "../../plugins/plugin-directory.ts";
import type { RouteContext } from "../../route-context.ts";

const PERMISSION = "workflows:orchestrate";

/** Keeps plug-ins out that may not hand out work. */
export function createTaskGuard({ db, plugins }: Pick<RouteContext, "db" | "plugins">): RequestHandler {
  return ({ pluginSession }, _res, next) => {
    if (pluginSession) requirePermission(pluginSession.pluginId);
    next();
  };

  function requirePermission(pluginId: string): void {
    const plugin = plugins?.find(pluginId);
    if (!plugins || !plugin) throw new Failure(403, `Unknown plugin: ${pluginId}.`);
    if (isSwitchedOff(db, pluginId) || !plugins.isReleaseAllowed(pluginId)) {
      throw new Failure(403, `Plugin "${pluginId}" is disabled.`);
    }
    if (!plugin.manifest.permissions?.includes(PERMISSION)) {
      throw new Failure(403, `Plugin "${pluginId}" is missing ${PERMISSION} permission.`);
    }
  }
}
