import { isAdmissionRefusal } from "../../plugins/admission-refusal.ts";
import { apiClient } from "../../shell/api.ts";
import { failureReason, reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";
import { pluginPath, removePlugin, requirePluginManager, startPlugin, stopPlugin } from "./plugin-runtime.ts";

/** What these actions have to know of a plug-in. */
interface SwitchedPlugin {
  id: string;
  enabled: boolean;
  /** Failures in a row, before this one. */
  crashCount: number;
}

export async function togglePluginEnabled(plugin: SwitchedPlugin): Promise<void> {
  if (plugin.enabled) await disable(plugin.id);
  else {
    await start(plugin, async () => {
      await apiClient.post(`${pluginPath(plugin.id)}/enable`);
      await startPlugin(plugin.id);
    });
  }
}

/** Starts a plug-in anew that has failed. */
export async function reloadPlugin(plugin: SwitchedPlugin): Promise<void> {
  await start(plugin, async () => {
    requirePluginManager();
    await startPlugin(plugin.id);
    showToast(translate("settings.pluginReloaded"), "success");
  });
}

export function confirmUninstall(pluginId: string): Promise<boolean> {
  const title = translate("uninstallRendererPluginTitle");
  const confirmText = translate("settings.uninstallBtn");
  return confirmDialog(translate("confirmUninstallRendererPlugin", pluginId), { title, confirmText, danger: true });
}

/** Removes a plug-in with its data. It stops first, so that it can't write any more. */
export async function rpUninstall(pluginId: string): Promise<void> {
  try {
    await removePlugin(pluginId);
    await apiClient.delete(pluginPath(pluginId));
    showToast(translate("settings.rendererPluginUninstalled"), "success");
  } catch (error) {
    showToast(translate("settings.uninstallFailedPrefix") + failureReason(error), "error");
  }
}

async function disable(pluginId: string): Promise<void> {
  try {
    await apiClient.post(`${pluginPath(pluginId)}/disable`);
    if (window.pluginManager) await removePlugin(pluginId);
  } catch (error) {
    reportFailure(error);
  }
}

/** A start that fails is counted by the server, which switches the plug-in off when that happens too often. */
async function start({ id, crashCount }: SwitchedPlugin, run: () => Promise<void>): Promise<void> {
  try {
    await run();
  } catch (error) {
    if (isAdmissionRefusal(error)) return; // its card says so
    const lastError = failureReason(error);
    const report = await reportState(id, { state: "error", lastError, crashCount: crashCount + 1 }).catch(() => null);
    if (report?.isolated) await stopPlugin(id);
    else reportFailure(error);
  }
}

function reportState(pluginId: string, report: { state: string; lastError: string | null; crashCount: number }) {
  return apiClient.post<{ isolated: boolean }>(`${pluginPath(pluginId)}/runtime-state`, report);
}
