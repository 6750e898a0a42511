/*
 * Hands work to the server's task queue and asks which capabilities there are. The operations
 * share one permission, checked before the request is sent. On the side of capabilities the calls
 * build on each other: available counts what providers gives, and providers unpacks what list has
 * fetched.
 */
import { address, type PluginHost, withQuery } from "./plugin-host.ts";

interface TaskOptions {
  modelId?: string | null;
  priority?: number;
}

/**
 * Derived from the function, so a changed operation changes this type along with it.
 */
export type Tasks = ReturnType<typeof createTasks>;

/** Work for others to do. Its types stand in the plug-in's manifest. */
export function createTasks(host: PluginHost) {
  return {
    contractVersion: "plivora.batch-tasks.v1",
    async create(input: object = {}) {
      host.requirePermission("workflows:orchestrate");
      return host.request("POST", "/api/v1/tasks", input);
    },
    async list(options: { status?: string; limit?: number } = {}) {
      host.requirePermission("workflows:orchestrate");
      return host.request("GET", withQuery("/api/tasks", options));
    },
    // Sends exactly these four fields, with null and 0 for what isn't given, whereas create passes
    // its input on whole and to another address.
    async enqueue(type: string, payload: object = {}, { modelId = null, priority = 0 }: TaskOptions = {}) {
      host.requirePermission("workflows:orchestrate");
      return host.request("POST", "/api/tasks", { type, payload, modelId, priority });
    },
    async get(taskId: string) {
      host.requirePermission("workflows:orchestrate");
      return host.request("GET", address`/api/tasks/${taskId}`);
    },
    async cancel(taskId: string) {
      host.requirePermission("workflows:orchestrate");
      return host.request("POST", address`/api/tasks/${taskId}/cancel`);
    },
  };
}

/** What the workers that are there now can do. */
export function createCapabilities(host: PluginHost) {
  return { contractVersion: "plivora.capabilities.v1", list, providers, available };

  // Without a capability the query is left out, and the question is not narrowed to one.
  async function list(capability?: string) {
    host.requirePermission("workflows:orchestrate");
    return host.request<{ capabilities?: unknown[] }>("GET", withQuery("/api/capabilities", { capability }));
  }

  async function providers(capability: string) {
    // An answer without the field counts as an empty list.
    return (await list(capability)).capabilities ?? [];
  }

  async function available(capability: string) {
    // False means that the server named nobody. A failed request or a missing permission rejects
    // instead.
    return (await providers(capability)).length > 0;
  }
}
