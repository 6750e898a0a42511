import type { PlivoraAPI } from "./host-api/plivora-api.ts";
import type { PluginManifest } from "./plugin-manifest.ts";
import type { PluginInstance, PluginRegistry } from "./plugin-registry.ts";

/** What plug-ins that are written as classes can build on. They needn't. */
export class PlivoraPlugin implements PluginInstance {
  id = "";
  manifest: PluginManifest | null = null;
  api: PlivoraAPI | null = null;
  readonly #registry: PluginRegistry | undefined;
  #isActive = false;

  constructor(registry?: PluginRegistry) {
    this.#registry = registry;
  }

  _init(manifest: PluginManifest, api: PlivoraAPI): void {
    this.id = manifest.id;
    this.manifest = manifest;
    this.api = api;
  }

  /** To be overridden. A function that it answers is called when the plug-in is stopped. */
  async activate(_api: PlivoraAPI): Promise<unknown> {
    return undefined;
  }

  /** To be overridden. */
  async deactivate(): Promise<void> {}

  /** Offers something to other plug-ins. */
  provide(serviceId: string, value: unknown): void {
    this.#registry?.provide(serviceId, this.id, value);
  }

  consume(serviceId: string): unknown {
    return this.#registry?.consume(serviceId);
  }

  get isActive(): boolean {
    return this.#isActive;
  }

  _setActive(isActive: boolean): void {
    this.#isActive = isActive;
  }
}
