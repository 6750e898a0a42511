import { ownField, recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { PLUGIN_SANDBOX_PATH } from "../../common/plugin-sandbox.ts";
import type { PlivoraAPI } from "./host-api/plivora-api.ts";
import type { PluginManifest } from "./plugin-manifest.ts";
import type { PluginInstance } from "./plugin-registry.ts";
import type { FromWorker, SandboxError, ToWorker } from "./sandbox-messages.ts";

type SandboxWorker = Pick<Worker, "postMessage" | "terminate" | "onmessage" | "onerror">;

interface SandboxOptions {
  api: PlivoraAPI;
  manifest: PluginManifest;
  /** The address of the module that the plug-in starts with. */
  entryUrl: string;
  workerFactory?: () => SandboxWorker;
}

const PLUGIN_SANDBOX_CONTRACT = "plivora.plugin-sandbox.v1";

/** All that a sandboxed plug-in can have done. Nothing of it reaches outside. */
const ALLOWED_RPC_METHODS = new Set([
  "models.list",
  "models.get",
  "models.create",
  "models.update",
  "models.delete",
  "models.metadata.list",
  "models.metadata.get",
  "models.metadata.set",
  "models.metadata.delete",
  "assets.importFiles",
  "events.recent",
  "storage.get",
  "storage.set",
  "storage.delete",
  "storage.secure.get",
  "storage.secure.set",
  "storage.secure.delete",
  "tasks.list",
  "tasks.enqueue",
  "tasks.get",
  "tasks.cancel",
  "capabilities.list",
  "capabilities.providers",
  "capabilities.available",
]);

const LONGEST_START_MS = 10_000;
const MAX_MESSAGE_LENGTH = 2000;

/** Runs a plug-in in a worker, which reaches no network and asks here for everything that it wants done. */
export class PluginSandboxHost implements PluginInstance {
  readonly #view: UnknownRecord;
  readonly #init: ToWorker;
  readonly #createWorker: () => SandboxWorker;
  #worker: SandboxWorker | null = null;
  /** Ends a start that is under way. */
  #breakOff = () => {};

  constructor({ api, manifest: { id }, entryUrl, workerFactory }: SandboxOptions) {
    this.#view = sandboxView(api);
    this.#init = { type: "init", contractVersion: PLUGIN_SANDBOX_CONTRACT, pluginId: id, entryUrl };
    this.#createWorker =
      workerFactory ?? (() => new Worker(PLUGIN_SANDBOX_PATH, { type: "module", name: `plivora-plugin-${id}` }));
  }

  async activate(): Promise<this> {
    if (this.#worker) return this;
    const worker = this.#createWorker();
    this.#worker = worker;
    try {
      await this.#start(worker);
    } catch (error) {
      this.#worker = null;
      worker.terminate();
      throw error;
    }
    return this;
  }

  async deactivate(): Promise<void> {
    const worker = this.#worker;
    this.#worker = null;
    this.#breakOff();
    worker?.postMessage({ type: "deactivate" } satisfies ToWorker);
    worker?.terminate();
  }

  /** The worker's messages are answered from now on, also while the plug-in is still starting. */
  async #start(worker: SandboxWorker): Promise<void> {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const isReady = new Promise<void>((resolve, reject) => {
      const fail = (message: string) => reject(new Error(message));
      this.#breakOff = () => fail("Plugin sandbox was stopped while it started.");
      timer = setTimeout(fail, LONGEST_START_MS, "Plugin sandbox startup timed out.");
      worker.onerror = (event) => {
        event.preventDefault(); // else it would count as an error of the page
        fail(event.message || "Plugin sandbox worker crashed.");
      };
      worker.onmessage = ({ data }) => {
        const message = recordOrEmpty(data) as Partial<FromWorker>; // the plug-in itself can send anything, too
        if (message.type === "ready") resolve();
        else if (message.type === "startup-error") fail(message.error?.message || "Plugin sandbox failed to start.");
        else if (message.type === "rpc") void this.#answer(worker, message);
      };
    });
    worker.postMessage(this.#init);
    await isReady.finally(() => clearTimeout(timer));
  }

  async #answer(worker: SandboxWorker, { id = "", method = "", args }: Partial<FromWorker & { type: "rpc" }>) {
    const post = (answer: ToWorker) => worker.postMessage(answer);
    try {
      post({ type: "rpc-result", id, result: await invokeSandboxApi(this.#view, method, args) });
    } catch (error) {
      post({ type: "rpc-error", id, error: describeError(error) });
    }
  }
}

/** Does one of the allowed things, by its name: "models.metadata.get". */
function invokeSandboxApi(view: UnknownRecord, method: string, args: unknown = []): unknown {
  if (!ALLOWED_RPC_METHODS.has(method)) throw new Error(`Sandbox RPC method is not exposed: ${method}`);
  const names = method.split(".");
  const name = names.pop()!;
  const receiver = names.reduce((target, part) => recordOrEmpty(ownField(target, part)), view);
  const operation = ownField(receiver, name);
  if (typeof operation !== "function") throw new Error(`Sandbox RPC target is unavailable: ${method}`);
  return operation.apply(receiver, Array.isArray(args) ? args : []);
}

function sandboxView({ models, assets, events, storage, tasks, capabilities }: PlivoraAPI): UnknownRecord {
  // The server would fetch a cover from any address, and tell its host whatever the plug-in has put in there.
  const create = (data: unknown) => models.create({ ...recordOrEmpty(data), coverUrl: undefined });
  return { models: { ...models, create }, assets, events, storage, tasks, capabilities };
}

function describeError(error: unknown): SandboxError {
  const { name = "Error", message = String(error) } = (error ?? {}) as Partial<Error>;
  return { name, message: String(message).slice(0, MAX_MESSAGE_LENGTH) };
}
