import { apiClient } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";

/** How a plug-in's start has ended. */
interface RuntimeState {
  state: "active" | "error";
  lastError: string | null;
  /** Failures in a row. */
  crashCount: number;
}

const RETRY_DELAYS_MS = [2000, 4000];

/** Tells the server; when it can't be told, the plug-in is noted as one whose state the server doesn't know. */
export async function reportPluginRuntimeState(pluginId: string, state: RuntimeState, attempt = 0): Promise<void> {
  const failures = window.__qvPluginStateSyncFailures;
  try {
    await apiClient.post(`/api/plugins/${encodeURIComponent(pluginId)}/runtime-state`, state);
    if (failures?.delete(pluginId)) announce(pluginId, false);
  } catch (error) {
    const delayMs = RETRY_DELAYS_MS[attempt];
    if (delayMs !== undefined) {
      setTimeout(reportPluginRuntimeState, delayMs, pluginId, state, attempt + 1);
      return;
    }
    console.warn(`[PluginBridge] runtime-state sync failed for ${pluginId}:`, errorMessage(error));
    failures?.add(pluginId);
    announce(pluginId, true);
  }
}

function announce(pluginId: string, degraded: boolean): void {
  document.dispatchEvent(new CustomEvent("qv:plugin-state-sync", { detail: { pluginId, degraded } }));
}
