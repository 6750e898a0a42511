import type { Database } from "better-sqlite3";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import type { CallLLM } from "../../ai/llm.ts";
import type { PluginDirectory } from "../../plugins/plugin-directory.ts";
import { listPluginTools } from "../../plugins/tool-registry.ts";
import type { BuiltinTools } from "../tools/builtin-tool.ts";
import { readPlan, type WorkflowPlan } from "./workflow-plan.ts";

export interface PlannerServices {
  db: Database;
  plugins: Pick<PluginDirectory, "isReleaseAllowed">;
  builtinTools: BuiltinTools;
}

const EXAMPLE = {
  feasible: true,
  reason: "为什么可行或不可行",
  estimatedSteps: 3,
  steps: [
    {
      id: "step_0",
      tool: "工具名",
      description: "这步做什么",
      args: { param: "literal值 或 $step_0.field（引用上游输出字段）" },
      dependsOn: [],
      critical: true,
      requiresApproval: false,
      retryPolicy: { maxAttempts: 2, backoff: "exponential", backoffMs: 500 },
      compensationTool: null,
    },
  ],
};

/** Has the language model break a request into calls of tools. */
export async function planWorkflow(
  services: PlannerServices,
  userMessage: string,
  inputContext: UnknownRecord,
  callLLM: CallLLM,
): Promise<WorkflowPlan> {
  const instructions = [
    "You are the Plivora workflow planner. Break the user's task into an ordered DAG of tool calls.",
    `可用工具：\n${JSON.stringify(describeTools(services), null, 2)}`,
    `输入上下文：${JSON.stringify(inputContext)}`,
    `返回格式（纯JSON，不加解释）：\n${JSON.stringify(EXAMPLE, null, 2)}`,
  ].join("\n\n");
  const messages = [
    { role: "system", content: instructions },
    { role: "user", content: userMessage },
  ];
  return readPlan(await callLLM(messages, { temperature: 0.1, maxTokens: 2000 }));
}

function describeTools(services: PlannerServices): object[] {
  const builtin = [...services.builtinTools].map(([name, { parameters, forPlanner = name }]) => ({
    name,
    description: forPlanner,
    parameters, // else the model would have to guess the names of the arguments
    outputs: name === "search_models" ? { models: "array", count: "number" } : { id: "string" },
  }));
  const ofPlugins = listPluginTools(services).map((tool) => ({
    name: tool.name,
    description: tool.description,
    parameters: tool.parameters,
    outputs: tool.outputSchema ?? {},
    source: "plugin",
    effect: tool.effect,
    riskLevel: tool.riskLevel,
  }));
  return [...builtin, ...ofPlugins];
}
