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

/** What the planner is told of the server's own tools; the others go by their names. */
const DESCRIPTIONS = new Map([
  ["search_models", "搜索模型库，返回 models 数组"],
  ["get_model", "获取单个模型详情"],
  ["update_model", "更新模型属性（tags/notes/rating/collectionId等）"],
  ["create_model", "新建模型条目"],
  ["delete_model", "软删除模型"],
  ["get_stats", "获取库统计信息"],
  ["find_duplicates", "查找重复模型名称"],
  ["list_collections", "列出所有合集"],
]);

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
  const builtin = [...services.builtinTools].map(([name, { parameters }]) => ({
    name,
    description: DESCRIPTIONS.get(name) ?? name,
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
