import type { PluginManifest, PluginPermission } from "../plugin-manifest.ts";
import { openPluginSession, type PluginSession, refusalText } from "../plugin-session.ts";

/** What the operations of a plug-in's API are made from. */
export interface PluginHost {
  readonly manifest: PluginManifest;
  /** Throws unless the plug-in has declared them. The server looks again, and is what counts. */
  requirePermission(...permissions: PluginPermission[]): void;
  /** Asks the server in the plug-in's name, and answers its JSON: `request("GET", address, body)`. */
  request<Answer = unknown>(method: string, address: string, body?: unknown): Promise<Answer>;
  fetchJson<Answer = unknown>(address: string, options?: RequestInit): Promise<Answer>;
  /** How to end everything that goes on by itself. */
  readonly openSubscriptions: Set<() => void>;
  /** Ends it, and from then on the plug-in adds nothing any more: nobody would take that away again. */
  stop(): void;
  isStopped(): boolean;
}

/** Headers that tell who asks. No plug-in can pass for another. */
const IDENTITY_HEADER = /^(x-actor-.*|x-plugin-session|authorization)$/i;

export function createPluginHost(manifest: PluginManifest, firstSession: PluginSession | null): PluginHost {
  const { id, permissions } = manifest;
  let session = firstSession;
  let isOver = false;
  const openSubscriptions = new Set<() => void>();
  return { manifest, requirePermission, request, fetchJson, openSubscriptions, stop, isStopped: () => isOver };

  function stop(): void {
    isOver = true;
    for (const unsubscribe of openSubscriptions) unsubscribe();
  }

  function requirePermission(...needed: PluginPermission[]): void {
    const missing = needed.find((permission) => !permissions.includes(permission));
    if (missing) throw new Error(`Plugin "${id}" does not have permission: ${missing}`);
  }

  function request<Answer>(method: string, address: string, body?: unknown): Promise<Answer> {
    return fetchJson(address, { method, body: JSON.stringify(body) });
  }

  async function fetchJson<Answer>(address: string, options: RequestInit = {}): Promise<Answer> {
    let response = await send(address, options);
    if (response.status === 401) {
      session = await openPluginSession(id, "renew");
      response = await send(address, options);
    }
    if (!response.ok) throw new Error((await refusalText(response)) || `HTTP ${response.status}`);
    return response.json();
  }

  function send(address: string, { headers: given, ...options }: RequestInit): Promise<Response> {
    const headers = new Headers(given);
    for (const name of [...headers.keys()]) if (IDENTITY_HEADER.test(name)) headers.delete(name);
    if (!headers.has("Content-Type")) headers.set("Content-Type", "application/json");
    headers.set("X-Actor-Type", "plugin");
    headers.set("X-Actor-Id", id);
    headers.set("X-Plugin-Session", session?.sessionId ?? "");
    headers.set("X-Request-Id", crypto.randomUUID());
    headers.set("Authorization", `PluginSession ${session?.token ?? ""}`);
    return fetch(address, { ...options, headers });
  }
}

/** An address in which each value is one segment, whatever it holds: address`/api/models/${id}`. */
export function address(texts: TemplateStringsArray, ...values: readonly unknown[]): string {
  return String.raw({ raw: texts }, ...values.map((value) => encodeURIComponent(String(value))));
}

export function withQuery(path: string, options: object): string {
  const given = Object.entries(options).filter(([, value]) => value !== undefined && value !== null);
  return given.length > 0
    ? `${path}?${new URLSearchParams(given.map(([name, value]) => [name, String(value)]))}`
    : path;
}
