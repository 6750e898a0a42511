import { PluginLoader } from "./plugin-loader.ts";
import { type PluginManifest, parseManifest } from "./plugin-manifest.ts";
import { type PluginInstance, PluginRegistry, type PluginRegistryEntry } from "./plugin-registry.ts";
import { answerToolCalls } from "./tool-calls.ts";

/** Runs the plug-ins of this page. Callers wait for one to be loaded or removed before they go on with the next. */
export class PluginManager {
  readonly registry = new PluginRegistry();
  readonly loader = new PluginLoader(this.registry);
  #isInitialized = false;

  init(): void {
    if (this.#isInitialized) return;
    this.#isInitialized = true;
    answerToolCalls();
    console.log("[PluginSystem] Initialized");
  }

  installPlugin(listed: object): Promise<PluginInstance> {
    return this.#install(readListed(listed));
  }

  /** Runs a plug-in, in the place of whatever runs of it already. */
  async loadPlugin(listed: object): Promise<PluginInstance> {
    const manifest = readListed(listed);
    if (this.registry.get(manifest.id)) await this.removePlugin(manifest.id);
    return this.#install(manifest);
  }

  /** Ends a plug-in and takes away everything that it has added to the page. */
  async removePlugin(pluginId: string): Promise<void> {
    await this.loader.unload(pluginId);
    removeFromPage(pluginId);
    this.registry.unregister(pluginId);
    delete window.__qvPluginRegistry?.[pluginId];
    window.__qvNotifyUIUpdate?.();
  }

  getPlugin(pluginId: string): PluginRegistryEntry | undefined {
    return this.registry.get(pluginId);
  }

  getAllPlugins() {
    return this.registry.getAll();
  }

  async #install(manifest: PluginManifest): Promise<PluginInstance> {
    this.registry.register(manifest);
    Object.assign(window.__qvPluginRegistry ?? {}, { [manifest.id]: this.registry.get(manifest.id) });
    return this.loader.load(manifest);
  }
}

export const pluginManager = new PluginManager();

/** The server's list says of a plug-in what its manifest does, but not in which version of manifests. */
function readListed(listed: object): PluginManifest {
  return parseManifest({ manifestVersion: 3, ...listed });
}

function removeFromPage(pluginId: string): void {
  const isItsOwn = (entry: { pluginId?: string }) => entry.pluginId === pluginId;
  for (const entries of Object.values(window.__qvUIRegistry ?? {})) {
    for (let index = entries.length - 1; index >= 0; index--) if (isItsOwn(entries[index])) entries.splice(index, 1);
  }
  document.dispatchEvent(new Event("qv:detail-actions-changed"));

  const isItsOwnName = (_entry: unknown, name: string) => name.startsWith(`${pluginId}:`);
  deleteWhere(window.__qvCommandRegistry, isItsOwn);
  deleteWhere(window.__qvToolHandlers, isItsOwnName);
  deleteWhere(window.__qvJobHandlers, isItsOwnName);
  deleteWhere(window.__qvFileTypeRegistry, isItsOwn);
  window.dispatchEvent(new Event("qv:filetypes-updated"));
}

function deleteWhere<Entry>(
  entries: Map<string, Entry> | undefined,
  isUnwanted: (entry: Entry, name: string) => boolean,
) {
  for (const [name, entry] of entries ?? []) if (isUnwanted(entry, name)) entries?.delete(name);
}
