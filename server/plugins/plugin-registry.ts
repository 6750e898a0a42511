import type { Database } from "better-sqlite3";
import type { AppLog } from "../core/logs.ts";
import type { StagedPackage } from "./packages/package-staging.ts";
import { type InstalledPluginServices, isPluginEnabled, type PluginDirectory } from "./plugin-directory.ts";
import { type DiscoveredPlugin, isShippedConnector } from "./plugin-discovery.ts";
import { removePluginTools } from "./tool-registry.ts";

export const PLUGIN_STATES = ["pending", "loading", "active", "error", "disabled"] as const;
export type PluginState = (typeof PLUGIN_STATES)[number];

/** What is kept of a plug-in, whether it is there or not. */
interface RegisteredPlugin {
  pluginId: string;
  /** 0 when the user, or a run of failures, has switched it off. */
  enabled: number;
  /** What the page last said of it. */
  lastState: PluginState;
  lastError: string | null;
  /** Failures in a row, as the page counts them. */
  crashCount: number;
  /** As it was installed; how it stands now, its files tell. */
  signatureKeyId: string | null;
  packageFingerprint: string | null;
}

/** What a plug-in's manifest adds to other parts of the program, as long as the plug-in works. */
export interface PluginContributions {
  /** Takes the place of what the plug-in has added before; refuses it whole when anything of it is wrong. */
  apply(plugin: DiscoveredPlugin): void;
  clear(pluginId: string): void;
}

/**
 * The plug-in's row. A new one is on unless its maker or the release wants it otherwise: that is decided once. The server
 * alone can't run the connector that comes along, and that says nothing about the window.
 */
export function ensureRegistered(
  { db, plugins }: { db: Database; plugins: Pick<PluginDirectory, "isReleaseAllowed"> },
  plugin: DiscoveredPlugin,
): RegisteredPlugin {
  const { id, manifest } = plugin;
  const find = db.prepare<[string], RegisteredPlugin>("SELECT * FROM plugin_registry WHERE pluginId = ?");
  const registered = find.get(id);
  if (registered) return registered;
  const isOn = manifest.enabledByDefault !== false && (isShippedConnector(plugin) || plugins.isReleaseAllowed(id));
  const now = new Date().toISOString();
  db.prepare(`
    INSERT INTO plugin_registry (pluginId, enabled, lastState, installedAt, updatedAt)
    VALUES (?, ?, 'pending', ?, ?)
  `).run(id, Number(isOn), now, now);
  return find.get(id)!;
}

/** Stores the user's switch. `state` is what the plug-in is in now, when that changes too. */
export function switchPlugin(db: Database, pluginId: string, isOn: boolean, state?: PluginState): void {
  db.prepare(`
    INSERT INTO plugin_registry (pluginId, enabled, lastState, updatedAt)
    VALUES (:pluginId, :enabled, coalesce(:state, 'pending'), :now)
    ON CONFLICT (pluginId) DO UPDATE
    SET enabled = excluded.enabled, lastState = coalesce(:state, lastState), updatedAt = excluded.updatedAt
  `).run({ pluginId, enabled: Number(isOn), state: state ?? null, now: new Date().toISOString() });
}

/** Notes an installation: the plug-in is on, and nobody has run it yet. Its failures and its first day are remembered. */
export function registerInstalled(
  db: Database,
  installed: Pick<StagedPackage, "pluginId" | "signatureStatus" | "signatureKeyId" | "packageFingerprint">,
): void {
  const { pluginId, signatureStatus, signatureKeyId, packageFingerprint } = installed;
  db.prepare(`
    INSERT INTO plugin_registry (
      pluginId, enabled, lastState, installedAt, updatedAt,
      signatureStatus, signatureKeyId, packageFingerprint, signatureVerifiedAt
    ) VALUES (:pluginId, 1, 'pending', :now, :now, :signatureStatus, :signatureKeyId, :packageFingerprint, :now)
    ON CONFLICT (pluginId) DO UPDATE
    SET enabled = 1, lastState = 'pending', updatedAt = :now, signatureStatus = :signatureStatus,
        signatureKeyId = :signatureKeyId, packageFingerprint = :packageFingerprint, signatureVerifiedAt = :now
  `).run({ pluginId, signatureStatus, signatureKeyId, packageFingerprint, now: new Date().toISOString() });
}

/** Forgets what the plug-in has told of itself while it ran, and will tell again when it next runs. */
export function clearPluginRuntimeRegistrations(
  { db, pluginContributions }: { db: Database; pluginContributions: PluginContributions },
  pluginId: string,
): void {
  removePluginTools(db, pluginId);
  pluginContributions.clear(pluginId);
}

/** Due at each start: a plug-in that is new gets its row, and one that works now brings what its manifest declares. */
export function registerPlugins({
  db,
  plugins,
  pluginContributions,
  appLog,
}: InstalledPluginServices & { pluginContributions: PluginContributions; appLog: AppLog }): void {
  for (const plugin of plugins.list()) {
    const { id: pluginId } = plugin;
    try {
      ensureRegistered({ db, plugins }, plugin);
      if (isPluginEnabled({ db, plugins }, pluginId)) pluginContributions.apply(plugin);
      else pluginContributions.clear(pluginId);
    } catch (error) {
      const { message, code = "PRODUCTPACK_PLUGIN_CONTRIBUTION_INVALID" } = error as NodeJS.ErrnoException;
      appLog("warn", "ProductPack plugin contribution rejected", { pluginId, code, message });
    }
  }
}
