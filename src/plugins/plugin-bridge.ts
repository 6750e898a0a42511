import { errorMessage } from "../shell/display-values.ts";
import { showToast, type ToastKind } from "../shell/toast.ts";
import { loadEnabledPlugins } from "./enabled-plugins.ts";
import { createPageRegistries } from "./page-registries.ts";
import { initPluginSlots } from "./plugin-slots.ts";

/** Lets plug-ins into the page: gives them what they share with it, shows what they add, and starts them. */
export function initPluginBridge(): void {
  createPageRegistries();
  initPluginSlots();
  window.__qvNotifyUIUpdate = () => document.dispatchEvent(new Event("qv:ui-updated"));
  window.__qvShowToast = showToast;
  window.addEventListener("qv:notify", (event) => {
    const { message, type } = (event as CustomEvent<{ message?: unknown; type?: ToastKind }>).detail;
    if (message) showToast(String(message), type);
  });
  window.__qvPluginStateSyncFailures = new Set();
  void startPlugins();
}

/** The page works without them, too. */
async function startPlugins(): Promise<void> {
  try {
    // The same module that plug-ins can import from "/plugin-system.js".
    const { pluginManager } = await import("./plugin-system.ts");
    window.pluginManager = pluginManager;
    pluginManager.init();
    const loadedCount = await loadEnabledPlugins(pluginManager);
    window.__qvNotifyUIUpdate?.();
    console.log(`[PluginBootstrap] Loaded ${loadedCount} renderer plugin(s)`);
  } catch (error) {
    console.warn("[PluginBootstrap] Plugin system unavailable:", errorMessage(error));
  }
}
