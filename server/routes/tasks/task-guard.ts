/*
 * Builds a middleware that lets requests without a plug-in session pass untouched. With a session,
 * the plug-in must be known, enabled and entitled to PERMISSION, checked in that order at each
 * request.
 */
import type { Database } from "better-sqlite3";
import type { RequestHandler } from "express";
import { Failure } from "../../../common/failure.ts";
import { isPluginEnabled, type PluginDirectory, readEntitlement } from "../../plugins/plugin-directory.ts";

const PERMISSION = "workflows:orchestrate";

/** Keeps plug-ins out that may not hand out work. */
export function createTaskGuard({ db, plugins }: { db: Database; plugins: PluginDirectory }): RequestHandler {
  return ({ pluginSession }, _res, next) => {
    // A refusal is thrown, so `next` isn't reached and the route behind doesn't run.
    if (pluginSession) requirePermission(pluginSession.pluginId);
    next();
  };

  function requirePermission(pluginId: string): void {
    const plugin = plugins.find(pluginId);
    // Comes first because the permission check below reads `plugin.manifest`.
    if (!plugin) throw new Failure(403, `Unknown plugin: ${pluginId}.`);
    if (!isPluginEnabled({ db, plugins }, pluginId)) throw new Failure(403, `Plugin "${pluginId}" is disabled.`);
    if (!readEntitlement(plugin.manifest).permissions.includes(PERMISSION)) {
      throw new Failure(403, `Plugin "${pluginId}" is missing ${PERMISSION} permission.`);
    }
  }
}
