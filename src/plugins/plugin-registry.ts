import { comparePluginVersions, PLATFORM_VERSION, PLUGIN_FAILURE_THRESHOLD } from "../../common/plugin-platform.ts";
import type { PlivoraAPI } from "./host-api/plivora-api.ts";
import type { PluginManifest } from "./plugin-manifest.ts";

type PluginState = "pending" | "loading" | "active" | "error" | "disabled";

/** A plug-in at work: an object of its own class, its module's functions, or the sandbox that it runs in. */
export interface PluginInstance {
  id?: string;
  manifest?: PluginManifest | null;
  api?: PlivoraAPI | null;
  activate(api: PlivoraAPI): unknown;
  deactivate?(): unknown;
}

export interface PluginRegistryEntry {
  readonly manifest: PluginManifest;
  state: PluginState;
  instance: PluginInstance | null;
  /** How often it has failed to load since it was registered. */
  errors: number;
}

/** The plug-ins that this page knows, and what they offer one another. It begins anew with each page. */
export class PluginRegistry {
  readonly #entries = new Map<string, PluginRegistryEntry>();
  readonly #services = new Map<string, { pluginId: string; value: unknown }>();

  register(manifest: PluginManifest): this {
    const { id, minAppVersion } = manifest;
    if (this.#entries.has(id)) throw new Error(`Plugin already registered: ${id}`);
    if (comparePluginVersions(PLATFORM_VERSION, minAppVersion) < 0) {
      throw new Error(`Plugin requires platform >= ${minAppVersion}, current ${PLATFORM_VERSION}`);
    }
    this.#entries.set(id, { manifest, state: "pending", instance: null, errors: 0 });
    return this;
  }

  unregister(pluginId: string): void {
    const { instance } = this.#entries.get(pluginId) ?? {};
    // Whether or how it ends makes no difference any more.
    void (async () => instance?.deactivate?.())().catch(() => {});
    this.#entries.delete(pluginId);
    for (const [serviceId, service] of this.#services) {
      if (service.pluginId === pluginId) this.#services.delete(serviceId);
    }
  }

  get(pluginId: string): PluginRegistryEntry | undefined {
    return this.#entries.get(pluginId);
  }

  getAll() {
    return [...this.#entries.values()].map(({ manifest: { id, name, version, description }, state, errors }) => {
      return { id, name, version, description, state, errors };
    });
  }

  /** The plug-ins that this one needs and that don't run; of those that are too old, with the version that it needs. */
  checkDependencies({ dependencies }: PluginManifest): string[] {
    return Object.entries(dependencies).flatMap(([id, required]) => {
      const entry = this.#entries.get(id);
      if (entry?.state !== "active") return [id];
      return comparePluginVersions(entry.manifest.version, required) < 0 ? [`${id}@${required}`] : [];
    });
  }

  /** Offers something to other plug-ins, in the place of whatever had the name before. */
  provide(serviceId: string, pluginId: string, value: unknown): void {
    this.#services.set(serviceId, { pluginId, value });
  }

  consume(serviceId: string): unknown {
    return this.#services.get(serviceId)?.value;
  }

  setInstance(pluginId: string, instance: PluginInstance): void {
    this.#change(pluginId, { instance, state: "active" });
  }

  clearInstance(pluginId: string, state: PluginState = "pending"): void {
    this.#change(pluginId, { instance: null, state });
  }

  setState(pluginId: string, state: PluginState): void {
    this.#change(pluginId, { state });
  }

  /** Counts a failure, and switches the plug-in off when there are too many. */
  recordError(pluginId: string): void {
    const entry = this.#entries.get(pluginId);
    if (!entry) return;
    entry.errors += 1;
    if (entry.errors < PLUGIN_FAILURE_THRESHOLD) return;
    entry.state = "disabled";
    console.warn(`[PluginSystem] Plugin "${pluginId}" auto-disabled after ${PLUGIN_FAILURE_THRESHOLD} errors`);
  }

  resetErrors(pluginId: string): void {
    const isDisabled = this.#entries.get(pluginId)?.state === "disabled";
    this.#change(pluginId, { errors: 0, ...(isDisabled && { state: "pending" }) });
  }

  #change(pluginId: string, changes: Partial<PluginRegistryEntry>): void {
    const entry = this.#entries.get(pluginId);
    if (entry) Object.assign(entry, changes);
  }
}
