import { apiClient } from "../shell/api.ts";
import { errorMessage } from "../shell/display-values.ts";
import { isAdmissionRefusal } from "./admission-refusal.ts";
import { dependenciesFirst } from "./load-order.ts";
import type { PluginManager } from "./plugin-manager.ts";
import { reportPluginRuntimeState } from "./runtime-state.ts";

/** A plug-in as the server lists it; its other members are those of its manifest. */
interface ListedPlugin {
  id: string;
  enabled?: boolean;
  dependencies: Record<string, string>;
  signatureStatus?: string;
  signatureError?: string | null;
  /** Failures in a row until now. */
  crashCount?: number;
}

/** Starts every plug-in that is switched on, one after the other, and answers how many run. */
export async function loadEnabledPlugins(manager: PluginManager): Promise<number> {
  const { plugins } = await apiClient.get<{ plugins: ListedPlugin[] }>("/api/plugins").catch(() => ({ plugins: [] }));
  const enabled = plugins.filter((plugin) => plugin.enabled !== false);
  /** Neither they nor those that need them have failed, but they can't run now. */
  const refused = new Set<string>();
  let loadedCount = 0;
  for (const plugin of dependenciesFirst(enabled)) {
    const needsRefused = Object.keys(plugin.dependencies).some((id) => refused.has(id));
    const outcome = needsRefused ? "refused" : await start(manager, plugin);
    if (outcome === "refused") refused.add(plugin.id);
    if (outcome === "loaded") loadedCount++;
  }
  return loadedCount;
}

async function start(manager: PluginManager, plugin: ListedPlugin): Promise<"loaded" | "refused" | "failed"> {
  const { id, signatureStatus, signatureError, crashCount = 0 } = plugin;
  if (signatureStatus === "invalid") {
    const lastError = signatureError || "Plugin package signature is invalid.";
    console.warn(`[PluginBootstrap] Refusing plugin with invalid signature: ${id}`);
    void reportPluginRuntimeState(id, { state: "error", lastError, crashCount });
    return "failed";
  }
  try {
    await manager.loadPlugin(plugin);
    void reportPluginRuntimeState(id, { state: "active", lastError: null, crashCount: 0 });
    return "loaded";
  } catch (error) {
    if (isAdmissionRefusal(error)) return "refused";
    const lastError = errorMessage(error);
    console.warn(`[PluginBootstrap] Failed to load plugin ${id}: ${lastError}`);
    void reportPluginRuntimeState(id, { state: "error", lastError, crashCount: crashCount + 1 });
    return "failed";
  }
}
