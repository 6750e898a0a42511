import type { PluginManager } from "../../plugins/plugin-manager.ts";
import { apiClient } from "../../shell/api.ts";
import { translate } from "../../shell/i18n.ts";

/** The address of a plug-in on the server. */
export const pluginPath = (pluginId: string) => `/api/plugins/${encodeURIComponent(pluginId)}`;

/** Runs a plug-in as it is installed now, in the place of whatever ran of it before. */
export async function startPlugin(pluginId: string): Promise<void> {
  const manager = window.pluginManager;
  if (!manager) return;
  await stopPlugin(pluginId);
  await manager.loadPlugin(await apiClient.get(`${pluginPath(pluginId)}/manifest`));
}

/** Whatever the plug-in does about it, it is gone afterwards. */
export async function stopPlugin(pluginId: string): Promise<void> {
  await window.pluginManager?.removePlugin(pluginId).catch(() => {});
}

/** The page goes on without it when it can't be loaded, but some things need it. */
export function requirePluginManager(): PluginManager {
  if (!window.pluginManager) throw new Error(translate("settings.pluginRuntimeUnavailable"));
  return window.pluginManager;
}
