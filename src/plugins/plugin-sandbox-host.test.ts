/*
 * Checks PluginSandboxHost without a real worker: what the host posts is collected in a list, and
 * what the test says goes straight into the handler that the host puts on its worker. One test
 * lets the start run out of time; the other sends calls while the start is still under way and
 * only then reports ready.
 */
import { expect, test, vi } from "vitest";
import type { PlivoraAPI } from "./host-api/plivora-api.ts";
import { parseManifest } from "./plugin-manifest.ts";
import { PluginSandboxHost } from "./plugin-sandbox-host.ts";
import type { FromWorker } from "./sandbox-messages.ts";

const manifest = parseManifest({ manifestVersion: 3, name: "caged", version: "1.0.0", entryPoint: "main.js" });
/**
 * The result holds a function, which can't be cloned, so it never gets through postMessage.
 */
const get = vi.fn(async (id: string) => ({ id, open: () => {} }));
const api = { models: { get, search: get, create: async (data: object) => data } } as unknown as PlivoraAPI;

/** A sandbox whose worker is played by the test. */
function openSandbox() {
  const heard: unknown[] = [];
  // Cloning here throws for what a real worker couldn't be sent, and the host has to turn that
  // into an rpc-error.
  const postMessage = (message: unknown) => void heard.push(structuredClone(message));
  const worker = { postMessage, terminate: vi.fn(), onmessage: null, onerror: null } as unknown as Worker;
  const host = new PluginSandboxHost({ api, manifest, entryUrl: "/main.js", workerFactory: () => worker });
  // The handler exists only once activate() has been called, so nothing can be said before that.
  const say = (data: FromWorker | null) => worker.onmessage!({ data } as MessageEvent);
  return { host, worker, heard, say };
}

test("a sandbox that never gets ready is ended", async () => {
  vi.useFakeTimers();
  const { host, worker } = openSandbox();
  // The expectation is attached before the clock moves, so the rejection is already handled when
  // it comes.
  const started = expect(host.activate()).rejects.toThrow("Plugin sandbox startup timed out.");
  await vi.advanceTimersByTimeAsync(10_000);
  await started;
  expect(worker.terminate).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test("the sandbox answers every call, and does only what it may", async () => {
  const { host, heard, say } = openSandbox();
  const started = host.activate();
  const call = async (method: string, ...args: unknown[]) => {
    // Also drops the init message that activate() has posted, so the one message awaited below is
    // the answer.
    heard.length = 0;
    say({ type: "rpc", id: "1", method, args });
    await vi.waitFor(() => expect(heard).toHaveLength(1));
    return heard[0];
  };
  say(null);
  expect(await call("models.search", "a")).toMatchObject({
    error: { message: "Sandbox RPC method is not exposed: models.search" },
  });
  expect(await call("models.get", "a")).toMatchObject({
    type: "rpc-error",
    id: "1",
    error: { name: "DataCloneError" },
  });
  // The host sets coverUrl to undefined before it calls create, and toEqual ignores keys that are
  // undefined.
  const withCover = { name: "a", coverUrl: "https://example.com/?stolen" };
  expect(await call("models.create", withCover)).toEqual({ type: "rpc-result", id: "1", result: { name: "a" } });
  say({ type: "ready", pluginId: "caged" });
  expect(await started).toBe(host);
});
