/*
 * Builds a program for the tests to run the plug-in against: the host's calls are mocks that a
 * test can change or inspect, and the stores are plain maps in memory. createHost makes the
 * pieces, and startPlugin fills in the signed-in regions, activates the plug-in and hands both
 * back. startPlugin needs a running test, because it registers the shutdown with it.
 */
import { onTestFinished, vi } from "vitest";
import { accountKey, sessionKey } from "./cloud/sessions.ts";
import type { AgentTool, Command, DetailAction, HostApi, OutsideRequest, RemoteAnswer } from "./host-api.ts";
import MakerWorldPlugin from "./index.ts";
import type { Region } from "./makerworld.ts";

interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /** A text is sent as it is, anything else as JSON. */
  body?: unknown;
}

/** The program, as this plug-in sees it. Each text is its key, with its values behind it. */
export function createHost() {
  // createHost hands these maps out, so a test can put values in before the start and read them
  // afterwards.
  const stored = new Map<string, unknown>();
  const secrets = new Map<string, unknown>();
  const tools = new Map<string, AgentTool["handler"]>();
  /** Every host outside: `host.outside.mockResolvedValue({ body: { hits: [] } })`. */
  const outside = vi.fn(async (_url: string, _request?: OutsideRequest): Promise<Reply> => ({}));
  const api = {
    models: {
      search: vi.fn<HostApi["models"]["search"]>(async () => ({ models: [] })),
      get: vi.fn<HostApi["models"]["get"]>(async (id) => ({ id, name: id })),
      importRemote: vi.fn(async (): Promise<RemoteAnswer> => ({ success: true, files: [] })),
      downloadRemoteFiles: vi.fn(async (): Promise<RemoteAnswer> => ({ success: true, files: [] })),
    },
    storage: {
      ...createStore(stored),
      getAll: vi.fn(async () => Object.fromEntries(stored)),
      secure: createStore(secrets),
    },
    network: {
      fetch: vi.fn<HostApi["network"]["fetch"]>(async (url, request) => {
        // A Reply that leaves everything out means status 200, no headers and {} as its body.
        const { status = 200, headers = {}, body = {} } = await outside(url, request);
        const text = typeof body === "string" ? body : JSON.stringify(body);
        return {
          status,
          headers,
          text: async () => text,
          arrayBuffer: async () => new TextEncoder().encode(text),
          // A body that isn't JSON makes this reject, while text still works.
          json: async () => JSON.parse(text),
        };
      }),
      getProxy: vi.fn(async () => ({ proxy: "" })),
      setProxy: vi.fn(async () => ({})),
    },
    ui: {
      addCommand: vi.fn((command: Command) => command),
      addDetailAction: vi.fn((action: DetailAction) => action),
      notify: vi.fn(),
    },
    agent: {
      registerTool: vi.fn(async ({ name, handler }: AgentTool) => void tools.set(name, handler)),
      unregisterTool: vi.fn(async (name: string) => void tools.delete(name)),
    },
    i18n: {
      t: vi.fn((key: string, ...values: unknown[]) => [key, ...values].join(" ")),
      onLangChanged: vi.fn((_listener: () => void) => () => {}),
    },
  } satisfies HostApi;
  // satisfies checks the pieces against HostApi but keeps their types as mocks, which the tests
  // need for lastCall and the like.
  return { ...api, outside, stored, secrets, tools };
}

function createStore(values: Map<string, unknown>) {
  return {
    get: vi.fn(async (key: string) => values.get(key)),
    set: vi.fn(async (key: string, value: unknown): Promise<unknown> => values.set(key, value)),
    delete: vi.fn(async (key: string): Promise<unknown> => values.delete(key)),
  };
}

/** Starts the plug-in for one test, with these regions signed in. */
export async function startPlugin({ signedIn = [] }: { signedIn?: readonly Region[] } = {}) {
  const host = createHost();
  // Filled before activate, so that the sessions are there when the plug-in starts.
  for (const region of signedIn) {
    host.secrets.set(sessionKey(region), { accessToken: `token-${region}` });
    host.stored.set(accountKey(region), { email: `ada@${region}.example` });
  }
  const plugin = new MakerWorldPlugin(null);
  await plugin.activate(host);
  await plugin._checkAuth();
  // It runs for a failed test too. A test may have called deactivate itself, so a second call must
  // do no harm.
  onTestFinished(() => plugin.deactivate());
  return { plugin, host };
}
