import type { PluginManifest } from "../plugin-manifest.ts";
import type { PluginSession } from "../plugin-session.ts";
import { createAgent } from "./agent.ts";
import { createEvents } from "./events.ts";
import { createCommands, createFileTypes, createUi } from "./interface.ts";
import { createAssets, createModels } from "./library.ts";
import { createNetwork } from "./network.ts";
import { address, createPluginHost, type PluginHost } from "./plugin-host.ts";
import { createI18n } from "./plugin-texts.ts";
import { createStorage } from "./storage.ts";
import { createCapabilities, createTasks } from "./tasks.ts";

/** The version of what a plug-in can call. */
export const PLUGIN_API_VERSION = "2.0";

/** Everything that a plug-in can do. Each has one of its own, which acts in its name and within its permissions. */
export class PlivoraAPI {
  static readonly version = PLUGIN_API_VERSION;
  readonly version = PLUGIN_API_VERSION;
  readonly pluginId: string;
  readonly #host: PluginHost;

  constructor(manifest: PluginManifest, session: PluginSession | null = null) {
    this.pluginId = manifest.id;
    this.#host = createPluginHost(manifest, session);
  }

  get models() {
    return createModels(this.#host);
  }
  get assets() {
    return createAssets(this.#host);
  }
  get tasks() {
    return createTasks(this.#host);
  }
  get events() {
    return createEvents(this.#host);
  }
  get storage() {
    return createStorage(this.#host);
  }
  get capabilities() {
    return createCapabilities(this.#host);
  }
  get agent() {
    return createAgent(this.#host, this.tasks);
  }
  get ui() {
    return createUi(this.#host);
  }
  get i18n() {
    return createI18n(this.#host);
  }
  get network() {
    return createNetwork(this.#host);
  }
  get fileTypes() {
    return createFileTypes(this.#host);
  }
  get commands() {
    return createCommands();
  }

  /** Asks the server in the plug-in's name for what has no operation here; the server decides whether it may. */
  _hostRequest(path: string, options?: RequestInit): Promise<unknown> {
    return this.#host.fetchJson(path, options);
  }

  /** Ends what goes on by itself, and has the server forget the plug-in's tools. */
  async _cleanup(): Promise<void> {
    this.#host.stop();
    await this.#host.request("DELETE", address`/api/plugin-tools/${this.pluginId}`).catch(() => {});
  }
}
