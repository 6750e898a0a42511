import type { Database } from "better-sqlite3";
import type { ToolRiskLevel } from "../../common/agent-tool-spec.ts";
import type { EventActor } from "../../common/asset-events.ts";
import { recordOrEmpty } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import { withoutSecrets } from "../core/logged-value.ts";
import type { AuditLog } from "../core/logs.ts";
import { isSwitchedOff, type PluginDirectory } from "../plugins/plugin-directory.ts";
import type { PluginRuntimeTrust } from "../plugins/plugin-runtime-trust.ts";
import { findPluginTool, listPluginTools, type PluginTool } from "../plugins/tool-registry.ts";
import type { PolicyEngine } from "./policy-engine.ts";
import { consumeToolConfirmation, createToolConfirmation, type ToolConfirmation } from "./tool-confirmations.ts";
import { createToolLog, type ToolCall } from "./tool-log.ts";
import type { BuiltinTool, BuiltinTools } from "./tools/builtin-tool.ts";
import { callInWindow, type GetMainWindow } from "./window-tools.ts";

interface Services {
  db: Database;
  plugins: Pick<PluginDirectory, "isReleaseAllowed">;
  pluginRuntimeTrust: Pick<PluginRuntimeTrust, "releaseDigest">;
  auditLog: AuditLog;
  emitEvent: EmitEvent;
  BUILTIN_TOOLS: BuiltinTools;
  policyEngine: PolicyEngine;
  getMainWindow: GetMainWindow;
}

/** How a kind of tool runs, and what is made of its end. */
interface Run {
  run: (callId: string) => unknown;
  /** What the audit trail keeps of the result. */
  audited: (result: unknown) => unknown;
  /** Answered for errors that bring no status of their own. */
  errorStatus: number;
}

export type ToolGateway = ReturnType<typeof createToolGateway>;

const SIDE_EFFECTS: Record<ToolRiskLevel, string> = {
  L0: "none",
  L1: "draft-or-analysis",
  L2: "write-or-external",
  L3: "write-or-external",
};

const MAX_EVENT_ERROR_LENGTH = 500;
/** Whoever calls a tool gets both members with each failure. */
const NO_DETAILS = { code: null, detail: null };

/** The way to the assistant's tools for everybody: the page, plug-ins, outside agents, and the assistant itself. */
export function createToolGateway(services: Services) {
  const { db, pluginRuntimeTrust, auditLog, emitEvent, BUILTIN_TOOLS, policyEngine } = services;
  const { startToolLog, finishToolLog } = createToolLog(services);
  return { listTools, previewTool, callTool, confirmTool, executeAgentTool };

  function listTools() {
    const riskOf = (name: string) => ({ riskLevel: policyEngine.getRiskLevel(name) });
    return [
      ...[...BUILTIN_TOOLS].map(([name, { description, parameters, mcpExposed = false }]) => {
        return { name, description, parameters, source: "builtin", ...riskOf(name), mcpExposed };
      }),
      ...listPluginTools(services).map((tool) => {
        return { ...tool, source: "plugin", ...riskOf(tool.name), mcpExposed: false };
      }),
    ];
  }

  /** What would become of a call. */
  function previewTool({ toolName, args, actor }: ToolCall) {
    const refusal = refusalOf(toolName, actor);
    if (refusal) throw refusal;
    const toolSpec = requireTool(toolName);
    const policy = policyEngine.evaluate([{ tool: toolName, args }]);
    const { maxRisk } = policy;
    return {
      ok: true,
      preview: true,
      tool: toolName,
      args,
      toolSpec,
      riskLevel: maxRisk,
      policyMode: policy.mode,
      decision: policy.decisions[0],
      wouldExecuteAutomatically: policy.mode === "EXECUTE",
      requiresConfirmation: policy.mode === "APPROVE",
      sideEffects: SIDE_EFFECTS[maxRisk],
    };
  }

  /** Runs a tool, or holds a call that needs the user's yes and answers what confirms it. */
  async function callTool(call: ToolCall) {
    const { toolName, args, actor } = call;
    requireTool(toolName);
    const policy = policyEngine.evaluate([{ tool: toolName, args }]);
    if (policy.mode !== "APPROVE") return { ok: true, result: await executeAgentTool(toolName, args, actor) } as const;

    blockForeignTool(call);
    const confirmation = createToolConfirmation(services, call, policy);
    const reason = "approval_required";
    const after = { reason, policyDecisions: policy.decisions };
    auditLog(actor, "TOOL_CALL_BLOCKED", "agent_tools", toolName, withoutSecrets(args), after);
    noteBlocked(call, reason, reason);
    return {
      ok: false,
      needsConfirm: true,
      ...confirmation,
      confirmEndpoint: `/api/agent/tools/${encodeURIComponent(toolName)}/confirm`,
      requestedAction: { tool: toolName, args },
      reply: "该高风险操作需要通过 Agent 工作流确认后执行。",
      policyDecisions: policy.decisions,
    } as const;
  }

  /** Runs a call that was held. It can be confirmed once only, whatever becomes of it. */
  async function confirmTool(toolName: string, confirmation: ToolConfirmation, actor: EventActor): Promise<unknown> {
    const { confirmationId, confirmationToken } = confirmation;
    requireTool(toolName);
    if (!confirmationId || !confirmationToken) {
      throw new Failure(400, "confirmationId and confirmationToken are required");
    }
    const { args, requestedBy } = consumeToolConfirmation(services, toolName, confirmation, actor);
    const after = { confirmationId, requestedBy };
    auditLog(actor, "TOOL_CONFIRMATION_ACCEPTED", "agent_tools", toolName, withoutSecrets(args), after);
    emitEvent("agent.tool_confirmation_accepted", actor, null, { confirmationId, toolName });
    try {
      return await executeAgentTool(toolName, args, actor);
    } catch (error) {
      const { statusCode, message } = error as Failure;
      throw new Failure(statusCode, message, { confirmationId });
    }
  }

  /** Runs a tool without asking what the policy says: that is up to the caller. */
  async function executeAgentTool(toolName: string, args: unknown, actor: EventActor): Promise<unknown> {
    const call = { toolName, args, actor };
    blockForeignTool(call);
    const builtin = BUILTIN_TOOLS.get(toolName);
    return runLogged(call, builtin ? runOfBuiltinTool(builtin, call) : runOfPluginTool(call));
  }

  function runOfPluginTool({ toolName, args }: ToolCall): Run {
    const { pluginId } = requirePluginTool(toolName);
    const digest = pluginRuntimeTrust.releaseDigest(pluginId);
    if (!digest) throw new Failure(403, "Plugin is unavailable in this release", NO_DETAILS);
    const verify = () => !isSwitchedOff(db, pluginId) && pluginRuntimeTrust.releaseDigest(pluginId) === digest;
    return {
      run: (callId) => callInWindow(services.getMainWindow, { callId, toolName, args, verify }),
      audited: withoutSecrets,
      errorStatus: 500,
    };
  }

  async function runLogged(call: ToolCall, { run, audited, errorStatus }: Run): Promise<unknown> {
    const { toolName, args, actor } = call;
    const log = startToolLog(call);
    const { callId } = log;
    let result: unknown;
    try {
      result = await run(callId);
    } catch (thrown) {
      const { message, code = null, detail = null, statusCode = errorStatus } = thrown as Failure;
      finishToolLog(log, { status: "failed", error: message });
      const error = message.slice(0, MAX_EVENT_ERROR_LENGTH);
      emitEvent("agent.tool_failed", actor, null, { toolName, callId, error });
      throw new Failure(statusCode, message, { code, detail });
    }
    finishToolLog(log, { status: "succeeded", result });
    auditLog(actor, "TOOL_CALL", "agent_tools", toolName, withoutSecrets(args), audited(result));
    emitEvent("agent.tool_called", actor, null, { toolName, callId });
    return result;
  }

  /** What a plug-in has said of the tool; null for one of the server's own. */
  function requireTool(toolName: string): PluginTool | null {
    return BUILTIN_TOOLS.has(toolName) ? null : requirePluginTool(toolName);
  }

  function requirePluginTool(toolName: string): PluginTool {
    const tool = findPluginTool(services, toolName);
    if (!tool) throw new Failure(404, `Tool '${toolName}' not found`);
    return tool;
  }

  function blockForeignTool(call: ToolCall): void {
    const refusal = refusalOf(call.toolName, call.actor);
    if (!refusal) return;
    noteBlocked(call, "plugin_namespace", refusal.message);
    throw new Failure(refusal.statusCode, refusal.message, NO_DETAILS);
  }

  function noteBlocked(call: ToolCall, reason: string, error: string): void {
    const log = startToolLog(call);
    finishToolLog(log, { status: "blocked", error });
    emitEvent("agent.tool_blocked", call.actor, null, { toolName: call.toolName, callId: log.callId, reason });
  }
}

function runOfBuiltinTool(tool: BuiltinTool, { args, actor }: ToolCall): Run {
  return {
    run: () => tool.run(recordOrEmpty(args), actor),
    audited: () => ({ success: true }),
    errorStatus: 400,
  };
}

/** Plug-ins may use the server's tools and their own, but not each other's. */
function refusalOf(toolName: string, { type, id }: EventActor): Failure | null {
  const isForeign = type === "plugin" && toolName.includes(":") && !toolName.startsWith(`${id}:`);
  return isForeign ? new Failure(403, `Plugin "${id}" cannot call another plugin's tool.`) : null;
}
