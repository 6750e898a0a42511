import { isAdmissionRefusal } from "../../plugins/admission-refusal.ts";
import type { PluginManager } from "../../plugins/plugin-manager.ts";
import { reportPluginRuntimeState } from "../../plugins/runtime-state.ts";
import { apiClient } from "../../shell/api.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { translate } from "../../shell/i18n.ts";

/** The address of a plug-in on the server. */
export const pluginPath = (pluginId: string) => `/api/plugins/${encodeURIComponent(pluginId)}`;

/**
 * Runs a plug-in as it is installed now, in the place of whatever ran of it before. The server hears of it: it may still
 * take the plug-in for switched off, and reads anew what an updated one brings for products.
 */
export async function startPlugin(pluginId: string): Promise<void> {
  const manager = window.pluginManager;
  if (!manager) return;
  await stopPlugin(pluginId);
  const manifest = await apiClient.get<object>(`${pluginPath(pluginId)}/manifest`);
  await asItsOwnFault(manager.loadPlugin(manifest));
  await reportPluginRuntimeState(pluginId, { state: "active", lastError: null, crashCount: 0 });
}

/** Whatever the plug-in does about it, it is gone afterwards. */
export async function stopPlugin(pluginId: string): Promise<void> {
  await window.pluginManager?.removePlugin(pluginId).catch(() => {});
}

/** Takes a plug-in out of the page; fails when that does. */
export async function removePlugin(pluginId: string): Promise<void> {
  await asItsOwnFault(requirePluginManager().removePlugin(pluginId));
}

/** What plug-ins throw is told in their own words: a `TypeError` would be taken for a request without an answer. */
async function asItsOwnFault(work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    throw isAdmissionRefusal(error) ? error : new Error(errorMessage(error));
  }
}

/** The page goes on without it when it can't be loaded, but some things need it. */
export function requirePluginManager(): PluginManager {
  if (!window.pluginManager) throw new Error(translate("settings.pluginRuntimeUnavailable"));
  return window.pluginManager;
}
