import type { Database } from "better-sqlite3";
import { recordOrEmpty, textsOf } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import type { InstalledPlugin } from "./plugin-compatibility.ts";
import type { PluginDiscovery } from "./plugin-discovery.ts";

/** What others have to know of the plug-ins on this computer. */
export interface PluginDirectory {
  /** The manifest is as it stands on the disk. */
  find(pluginId: string): { manifest: object } | null;
  /** Whether this release runs the plug-in as it is now. */
  isReleaseAllowed(pluginId: string): boolean;
}

export interface PluginServices {
  db: Database;
  plugins: PluginDirectory;
}

export interface InstalledPluginServices {
  db: Database;
  plugins: Pick<PluginDiscovery, "list"> & Pick<PluginDirectory, "isReleaseAllowed">;
}

/** Whether a plug-in may do anything now: the user hasn't switched it off, and the release runs it. */
export function isPluginEnabled(
  { db, plugins }: { db: Database; plugins: Pick<PluginDirectory, "isReleaseAllowed"> },
  pluginId: string,
): boolean {
  return !isSwitchedOff(db, pluginId) && plugins.isReleaseAllowed(pluginId);
}

/** The plug-in, if it may do anything now. */
export function requireEnabledPlugin(services: PluginServices, pluginId: string): { manifest: object } {
  const plugin = services.plugins.find(pluginId);
  if (!plugin) throw new Failure(403, `Unknown plugin: ${pluginId}`);
  if (!isPluginEnabled(services, pluginId)) throw new Failure(403, `Plugin "${pluginId}" is disabled.`);
  return plugin;
}

/** A plug-in that the registry doesn't know yet is on. */
export function isSwitchedOff(db: Database, pluginId: string): boolean {
  return db.prepare("SELECT enabled FROM plugin_registry WHERE pluginId = ?").pluck().get(pluginId) === 0;
}

/** What other plug-ins can build on: every manifest as it stands on the disk, and whether its plug-in works now. */
export function listInstalledPlugins({ db, plugins }: InstalledPluginServices): InstalledPlugin[] {
  return plugins.list().map(({ id, manifest }) => ({ ...manifest, id, enabled: isPluginEnabled({ db, plugins }, id) }));
}

/** What a manifest declares. Only lists count: a text would seem to hold every permission that it mentions. */
export function readEntitlement(manifest: unknown): { permissions: string[]; allowedDomains: string[] } {
  const { permissions, networkAccess } = recordOrEmpty(manifest);
  return { permissions: textsOf(permissions), allowedDomains: textsOf(recordOrEmpty(networkAccess).allowedDomains) };
}
