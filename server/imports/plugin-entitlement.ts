import type { Database } from "better-sqlite3";
import { isSwitchedOff, type PluginDirectory, readEntitlement } from "../plugins/plugin-directory.ts";

const PERMISSIONS_OF_A_REMOTE_IMPORT = ["models:write", "files:write", "network:fetch"];

/** Throws unless the plug-in may do what its import needs; answers the domains that it may load from. */
export function getPluginManifest(
  { db, plugins }: { db: Database; plugins: PluginDirectory },
  pluginId: string,
  requiredPermissions: readonly string[] = PERMISSIONS_OF_A_REMOTE_IMPORT,
): { allowedDomains: readonly string[] } {
  const plugin = plugins.find(pluginId);
  if (!plugin) throw new Error(`Unknown plugin: ${pluginId}`);
  if (plugins.isReleaseAllowed(pluginId) !== true) throw new Error("Plugin is unavailable in this release.");
  if (isSwitchedOff(db, pluginId)) throw new Error(`Plugin "${pluginId}" is disabled.`);

  const { permissions, allowedDomains } = readEntitlement(plugin.manifest);
  const missing = requiredPermissions.find((permission) => !permissions.includes(permission));
  if (missing) throw new Error(`Plugin "${pluginId}" is missing ${missing} permission.`);
  if (requiredPermissions.includes("network:fetch") && allowedDomains.length === 0) {
    throw new Error(`Plugin "${pluginId}" has no networkAccess.allowedDomains.`);
  }
  return { allowedDomains };
}
