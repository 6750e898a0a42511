import type { Database } from "better-sqlite3";

/** What the plug-in system knows of the plug-ins on this computer. */
export interface PluginDirectory {
  find(pluginId: string): { manifest: PluginManifest } | null;
  isReleaseAllowed(pluginId: string): boolean;
}

interface PluginManifest {
  permissions?: readonly string[];
  networkAccess?: { allowedDomains?: readonly string[] };
}

/** A plug-in that the registry doesn't know yet is on. */
export function isSwitchedOff(db: Database, pluginId: string): boolean {
  return db.prepare("SELECT enabled FROM plugin_registry WHERE pluginId = ?").pluck().get(pluginId) === 0;
}
