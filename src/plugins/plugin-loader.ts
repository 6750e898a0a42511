import { normalizeToolSpec } from "../../common/agent-tool-spec.ts";
import { recordOrEmpty } from "../../common/exact-record.ts";
import { isPluginFilePath } from "../../common/plugin-platform.ts";
import { admissionRefusal, isAdmissionRefusal } from "./admission-refusal.ts";
import { PlivoraAPI } from "./host-api/plivora-api.ts";
import { address } from "./host-api/plugin-host.ts";
import { PlivoraPlugin } from "./plivora-plugin.ts";
import { type PluginManifest, parseManifest } from "./plugin-manifest.ts";
import type { PluginInstance, PluginRegistry } from "./plugin-registry.ts";
import { PluginSandboxHost } from "./plugin-sandbox-host.ts";
import { openPluginSession, type PluginSession } from "./plugin-session.ts";

/** How the module that a plug-in starts with offers itself: as a class, or by its functions. */
interface PluginModule {
  default?: new (registry: PluginRegistry) => PluginInstance;
  activate?: PluginInstance["activate"];
  deactivate?: PluginInstance["deactivate"];
}

/** One start of a plug-in. Whatever the plug-in does with its own members, this is how it is stopped. */
interface Run {
  api?: PlivoraAPI;
  instance?: PluginInstance;
  isStopped: boolean;
  /** Whoever wants it to end waits until it has, also when somebody else has asked for that before. */
  end?: Promise<void>;
}

/** Stands in the address of all code, so that a page that is loaded anew loads the code anew, too. */
const _BOOT_TS = Date.now();

const SESSION_REFUSALS = ["PLUGIN_RUNTIME_SESSION_DENIED", "PLUGIN_RUNTIME_GATE_UNAVAILABLE"];

/** Brings plug-ins to life, one at a time, and ends them. */
export class PluginLoader {
  readonly #registry: PluginRegistry;
  /** The latest start of each plug-in that may still run, by the plug-in's id. */
  readonly #runs = new Map<string, Run>();

  constructor(registry: PluginRegistry) {
    this.#registry = registry;
  }

  /** Runs a registered plug-in as the server vouches for it; what is known of it until then may be old. */
  async load(listed: PluginManifest): Promise<PluginInstance> {
    const { id } = listed;
    const state = this.#registry.get(id)?.state;
    if (!state) throw new Error(`Plugin not registered: ${id}`);
    if (state === "disabled") throw new Error(`Plugin disabled: ${id}`);
    this.#requireDependencies(listed);

    const run: Run = { isStopped: false };
    this.#runs.set(id, run);
    this.#registry.setState(id, "loading");
    try {
      const { session, manifest, codeBaseUrl } = await admit(id);
      this.#requireDependencies(manifest);
      const api = new PlivoraAPI(manifest, session);
      const entryUrl = `${location.origin}${codeBaseUrl}/${manifest.entryPoint}?_t=${_BOOT_TS}`;
      const instance = await this.#start(run, api, manifest, entryUrl);
      this.#registry.setInstance(id, instance);
      await publishTools(run, api, manifest);
      console.log(`[PluginSystem] Activated: ${manifest.name} v${manifest.version}`);
      return instance;
    } catch (error) {
      if (run.isStopped) throw admissionRefusal(); // nothing has failed, and another run may be registered by now
      if (isAdmissionRefusal(error)) this.#registry.setState(id, "pending");
      else {
        this.#registry.setState(id, "error");
        this.#registry.recordError(id);
        console.error(`[PluginSystem] Failed to load ${id}:`, error);
      }
      throw error;
    }
  }

  /** Ends a plug-in, also one that is still starting. */
  async unload(pluginId: string): Promise<void> {
    const run = this.#runs.get(pluginId);
    if (!run) return;
    run.end ??= this.#end(run).finally(() => this.#runs.delete(pluginId));
    await run.end;
    this.#registry.clearInstance(pluginId);
  }

  async #end(run: Run): Promise<void> {
    run.isStopped = true;
    await deactivate(run);
    await run.api?._cleanup();
  }

  #requireDependencies(manifest: PluginManifest): void {
    const missing = this.#registry.checkDependencies(manifest);
    if (missing.length > 0) throw new Error(`Missing dependencies: ${missing.join(", ")}`);
  }

  async #start(run: Run, api: PlivoraAPI, manifest: PluginManifest, entryUrl: string): Promise<PluginInstance> {
    run.api = api;
    try {
      requireWanted(run);
      const isSandboxed = manifest.runtime.type === "worker";
      const instance = isSandboxed
        ? new PluginSandboxHost({ api, manifest, entryUrl })
        : createInstance(await import(/* @vite-ignore */ entryUrl), this.#registry);
      requireWanted(run);
      if (instance instanceof PlivoraPlugin) instance._init(manifest, api);
      Object.assign(instance, { api, manifest, id: manifest.id });
      run.instance = instance;
      const cleanUp = await instance.activate(api);
      if (typeof cleanUp === "function") addCleanUp(instance, manifest.id, cleanUp as () => unknown);
      requireWanted(run);
      return instance;
    } catch (error) {
      // It has gone on starting since it was stopped, or has failed: nobody else would end what it has begun.
      if (run.isStopped) await deactivate(run);
      else await api._cleanup();
      run.instance = undefined;
      throw error;
    }
  }
}

function requireWanted({ isStopped }: Run): void {
  if (isStopped) throw admissionRefusal();
}

async function deactivate({ instance }: Run): Promise<void> {
  try {
    await instance?.deactivate?.();
  } catch {
    // A plug-in that can't tidy up after itself is stopped all the same.
  }
}

/** Asks the server to let the plug-in run, and reads what it vouches for. */
async function admit(pluginId: string) {
  const session = await openPluginSession(pluginId, "start").catch((error: Error) => {
    throw SESSION_REFUSALS.includes(error.message) ? admissionRefusal() : error;
  });
  const { codeBaseUrl, manifest } = readRuntime(pluginId, session);
  return { session, codeBaseUrl, manifest: parseManifest({ manifestVersion: 3, ...manifest }) };
}

function readRuntime(pluginId: string, { runtime }: PluginSession) {
  const { manifest, digest, codeBaseUrl } = recordOrEmpty(runtime);
  const { id, entryPoint } = recordOrEmpty(manifest);
  const isSafe =
    id === pluginId &&
    /^[0-9a-f]{64}$/.test(String(digest)) &&
    codeBaseUrl === address`/renderer-plugins/${pluginId}/${digest}` &&
    isPluginFilePath(entryPoint);
  if (!isSafe) throw admissionRefusal();
  return { codeBaseUrl, manifest: recordOrEmpty(manifest) };
}

function createInstance({ default: PluginClass, activate, deactivate }: PluginModule, registry: PluginRegistry) {
  if (PluginClass?.prototype) return new PluginClass(registry);
  if (typeof activate === "function") return { activate, deactivate } as PluginInstance;
  throw new Error("Plugin entry must export a class or activate() function");
}

/** The plug-in's own way to stop comes first, then what its start has answered. Neither keeps the other from running. */
function addCleanUp(instance: PluginInstance, pluginId: string, cleanUp: () => unknown): void {
  const deactivate = instance.deactivate?.bind(instance);
  instance.deactivate = async () => {
    await attempt("deactivate()", async () => deactivate?.());
    await attempt("activate()-returned cleanup", async () => cleanUp());
  };

  async function attempt(name: string, step: () => Promise<unknown>): Promise<void> {
    try {
      await step();
    } catch (error) {
      console.error(`[PluginSystem] ${pluginId} ${name} failed:`, error);
    }
  }
}

/** Tells the server what the assistant can have the plug-in do. */
async function publishTools(run: Run, api: PlivoraAPI, { id, tools }: PluginManifest): Promise<void> {
  for (const tool of tools) {
    const body = JSON.stringify(normalizeToolSpec(tool, { pluginId: id }));
    await api._hostRequest(address`/api/plugin-tools/${id}/${tool.name}`, { method: "PUT", body });
    requireWanted(run);
  }
}
