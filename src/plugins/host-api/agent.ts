import { normalizePluginToolReference, normalizeToolSpec } from "../../../common/agent-tool-spec.ts";
import { address, type PluginHost } from "./plugin-host.ts";
import type { Tasks } from "./tasks.ts";

interface PluginTool {
  name: string;
  description: string;
  /** Does the work; it stays in this page. */
  handler(args: unknown): unknown;
  [member: string]: unknown;
}

/** The assistant: what it can have the plug-in do, and what the plug-in can have it do. */
export function createAgent(host: PluginHost, tasks: Tasks) {
  const { id } = host.manifest;
  return {
    async registerTool(tool: PluginTool) {
      host.requirePermission("agent:tools");
      const spec = normalizeToolSpec(tool, { pluginId: id, requireHandler: true });
      if (host.isStopped()) return;
      await host.request("PUT", address`/api/plugin-tools/${id}/${spec.originalName}`, spec);
      if (!host.isStopped()) window.__qvToolHandlers?.set(spec.name, tool.handler);
    },
    async unregisterTool(name: string) {
      host.requirePermission("agent:tools");
      const { localName, scopedName } = normalizePluginToolReference(id, name);
      await host.request("DELETE", address`/api/plugin-tools/${id}/${localName}`);
      window.__qvToolHandlers?.delete(scopedName);
    },
    /** Calls a tool of the plug-in itself, else one of the program's own. */
    async callTool(name: string, args?: unknown) {
      host.requirePermission("agent:tools");
      const { localName, scopedName } = normalizePluginToolReference(id, name);
      const isOwn = name.includes(":") || window.__qvToolHandlers?.has(scopedName);
      return host.request("POST", address`/api/agent/tools/${isOwn ? scopedName : localName}`, args);
    },
    async listTools() {
      return host.request("GET", "/api/agent/tools");
    },
    async enqueueJob(type: string, payload?: object, priority = 0) {
      return tasks.enqueue(type, payload, { priority });
    },
    async recallMemory(query: string, { k = 5, scope = "global" }: { k?: number; scope?: string } = {}) {
      host.requirePermission("memory:retrieve");
      return host.request("POST", "/api/agent/memory/recall", { query, k, scope });
    },
    async submitWorkflow(message: string, modelIds: readonly string[] = []) {
      host.requirePermission("workflows:orchestrate");
      return host.request("POST", "/api/workflow/run", { message, modelIds });
    },
    async getSuggestions() {
      host.requirePermission("agent:tools");
      return host.request("GET", "/api/agent/suggestions");
    },
  };
}
