import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { Failure } from "../../common/failure.ts";
import { PLUGIN_FAILURE_THRESHOLD } from "../../common/plugin-platform.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import type { AuditLog } from "../core/logs.ts";
import type { SecretStore } from "../core/secret-store.ts";
import { removeFolder } from "./install/installer-folders.ts";
import { type DiscoveredPlugin, userPluginRoot } from "./plugin-discovery.ts";
import {
  clearPluginRuntimeRegistrations,
  type PluginContributions,
  type PluginState,
  switchPlugin,
} from "./plugin-registry.ts";
import type { PluginSecurity } from "./plugin-security.ts";
import { deletePluginSecureStorage } from "./secure-storage.ts";

interface Services {
  db: Database;
  pluginContributions: PluginContributions;
  auditLog: AuditLog;
  emitEvent: EmitEvent;
  pluginSecurity: Pick<PluginSecurity, "revokePluginSessions">;
}

/** What the page says of a plug-in that it runs. */
export interface RuntimeReport {
  state: PluginState;
  lastError: string | null;
  /** Failures in a row. */
  crashCount: number;
}

export function enablePlugin(services: Services, plugin: DiscoveredPlugin, actor?: EventActor): void {
  const { db, pluginContributions, auditLog, emitEvent } = services;
  const { id: pluginId } = plugin;
  pluginContributions.apply(plugin); // what is wrong with them keeps the plug-in off
  switchPlugin(db, pluginId, true);
  auditLog(actor, "PLUGIN_ENABLE", "plugins", pluginId);
  emitEvent("system.plugin_enabled", "user", actor?.id, { pluginId });
}

export function disablePlugin(services: Services, pluginId: string, actor?: EventActor): void {
  const { db, auditLog, emitEvent, pluginSecurity } = services;
  db.transaction(() => {
    clearPluginRuntimeRegistrations(services, pluginId);
    switchPlugin(db, pluginId, false, "disabled");
  }).immediate();
  auditLog(actor, "PLUGIN_DISABLE", "plugins", pluginId);
  emitEvent("system.plugin_disabled", "user", actor?.id, { pluginId });
  pluginSecurity.revokePluginSessions(pluginId, "plugin-disabled");
}

/** Notes how a plug-in fares. One that fails again and again is switched off. */
export function reportRuntimeState(
  services: Services,
  plugin: DiscoveredPlugin,
  report: RuntimeReport,
  actor?: EventActor,
) {
  const { db, pluginContributions, auditLog, emitEvent, pluginSecurity } = services;
  const { id: pluginId } = plugin;
  const { lastError, crashCount } = report;
  const isolated = report.state === "error" && crashCount >= PLUGIN_FAILURE_THRESHOLD;
  const state = isolated ? "disabled" : report.state;
  if (state === "active") pluginContributions.apply(plugin);
  else pluginContributions.clear(pluginId);
  db.transaction(() => {
    db.prepare(`
      UPDATE plugin_registry
      SET enabled = enabled AND ?, lastState = ?, lastError = ?, crashCount = ?, updatedAt = ?
      WHERE pluginId = ?
    `).run(Number(!isolated), state, lastError, crashCount, new Date().toISOString(), pluginId);
    if (isolated) clearPluginRuntimeRegistrations(services, pluginId);
  }).immediate();
  if (isolated) {
    pluginSecurity.revokePluginSessions(pluginId, "plugin-auto-isolated");
    const after = { crashCount, threshold: PLUGIN_FAILURE_THRESHOLD };
    auditLog(actor, "PLUGIN_AUTO_ISOLATED", "plugins", pluginId, undefined, after);
    emitEvent("system.plugin_auto_isolated", "system", "plugin-runtime", { pluginId, crashCount });
  }
  return { state, enabled: !isolated, isolated, lastError, crashCount };
}

/**
 * Removes a plug-in of the user with its data and keys. The folder goes last: as long as it is there, a removal that has
 * failed can be tried again.
 */
export async function uninstallPlugin(
  services: Services & { DATA_DIR: string; secretStore: SecretStore },
  pluginId: string,
  actor?: EventActor,
): Promise<void> {
  const { db, DATA_DIR, auditLog, emitEvent, pluginSecurity } = services;
  const folder = join(userPluginRoot(DATA_DIR), pluginId);
  if (!existsSync(folder)) {
    throw new Failure(409, "Bundled plugins cannot be uninstalled; disable it instead.");
  }
  pluginSecurity.revokePluginSessions(pluginId, "plugin-uninstalled");
  deletePluginSecureStorage(services, pluginId);
  db.transaction(() => {
    clearPluginRuntimeRegistrations(services, pluginId);
    db.prepare("DELETE FROM plugin_storage WHERE pluginId = ?").run(pluginId);
  }).immediate();
  await removeFolder(folder);
  auditLog(actor, "PLUGIN_UNINSTALL", "plugins", pluginId);
  emitEvent("system.plugin_uninstalled", "user", actor?.id, { pluginId });
}
