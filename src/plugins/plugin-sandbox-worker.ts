// This module imports nothing: it is loaded by its own address, in a worker that nobody else shares code with.
import type { FromWorker, SandboxError, ToWorker } from "./sandbox-messages.ts";

interface SandboxedPlugin {
  activate?(api: unknown): unknown;
  deactivate?(): unknown;
}

interface PendingCall {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

const PLUGIN_SANDBOX_CONTRACT = "plivora.plugin-sandbox.v1";
const MAX_MESSAGE_LENGTH = 2000;

const CLOSED_NAMES = [
  "fetch",
  "WebSocket",
  "EventSource",
  "XMLHttpRequest",
  "Worker",
  "SharedWorker",
  "importScripts",
  "BroadcastChannel",
];

const pending = new Map<string, PendingCall>();
let callCount = 0;
let isInitialized = false;
let deactivate = async () => {};

addEventListener("message", ({ data }: MessageEvent<ToWorker>) => {
  if (data.type === "rpc-result") takeCall(data.id)?.resolve(data.result);
  else if (data.type === "rpc-error") takeCall(data.id)?.reject(errorFromHost(data.error));
  else if (data.type === "deactivate")
    void deactivate()
      .catch(() => {})
      .then(close);
  else if (data.type === "init" && !isInitialized) {
    isInitialized = true;
    start(data).catch((error) => post({ type: "startup-error", error: describeError(error) }));
  }
});

async function start({ contractVersion, pluginId, entryUrl }: ToWorker & { type: "init" }): Promise<void> {
  if (contractVersion !== PLUGIN_SANDBOX_CONTRACT) throw new Error("Unsupported sandbox contract.");
  closeNetwork(); // before any code of the plug-in runs
  const plugin: SandboxedPlugin = await import(/* @vite-ignore */ entryUrl);
  if (typeof plugin.activate !== "function") throw new Error("Worker sandbox plugins must export activate(api).");
  const cleanUp = await plugin.activate(apiAt([]));
  deactivate = async () => {
    await plugin.deactivate?.();
    if (typeof cleanUp === "function") await cleanUp();
  };
  post({ type: "ready", pluginId });
}

/** Puts a refusal in the place of everything by which code could reach others, wherever it could still be found. */
function closeNetwork(): void {
  for (const name of CLOSED_NAMES) closeName(globalThis, name);
  closeName(navigator, "locks"); // who holds one of the page's keeps all tabs from the server's events
}

function closeName(owner: object, name: string): void {
  function refuse(): never {
    throw new Error(`${name} is unavailable inside the plugin sandbox; use the Plivora API.`);
  }
  for (let scope = owner; scope; scope = Object.getPrototypeOf(scope)) {
    if (scope !== owner && !Object.hasOwn(scope, name)) continue;
    Object.defineProperty(scope, name, { value: refuse, writable: false, configurable: false });
    if (Reflect.get(scope, name) !== refuse) throw new Error("Worker network lockdown failed.");
  }
}

/** Stands for the part of the API at a path. Whether there is such a thing is known to the host alone. */
function apiAt(path: readonly string[]): unknown {
  return new Proxy(() => {}, {
    get(_target, name) {
      if (name === "then") return undefined; // it would pass for a promise, and be awaited for ever
      return name === "contractVersion" ? PLUGIN_SANDBOX_CONTRACT : apiAt([...path, String(name)]);
    },
    apply: (_target, _receiver, args) => callHost(path.join("."), args),
  });
}

function callHost(method: string, args: unknown[]): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const id = `rpc_${++callCount}`;
    post({ type: "rpc", id, method, args });
    pending.set(id, { resolve, reject });
  });
}

function takeCall(id: string): PendingCall | undefined {
  const call = pending.get(id);
  pending.delete(id);
  return call;
}

function errorFromHost(error: SandboxError): Error {
  return Object.assign(new Error(error.message || "Sandbox RPC failed."), error);
}

function describeError(error: unknown): SandboxError {
  const { name = "Error", message = String(error) } = (error ?? {}) as Partial<Error>;
  return { name, message: String(message).slice(0, MAX_MESSAGE_LENGTH) };
}

function post(message: FromWorker): void {
  postMessage(message);
}
