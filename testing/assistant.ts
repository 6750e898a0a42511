import type { Express } from "express";
import { createLanguageModel } from "../server/ai/llm.ts";
import { PolicyEngine } from "../server/assistant/policy-engine.ts";
import { createToolGateway } from "../server/assistant/tool-gateway.ts";
import type { BuiltinTool } from "../server/assistant/tools/builtin-tool.ts";
import { createBuiltinTools } from "../server/assistant/tools/builtin-tools.ts";
import { WorkflowEngine } from "../server/assistant/workflow/workflow-engine.ts";
import type { WorkflowStep } from "../server/assistant/workflow/workflow-plan.ts";
import { openPluginProgram, type PluginProgramContext } from "./plugin-program.ts";
import { createScriptedModel } from "./scripted-model.ts";
import { serve } from "./served-app.ts";

interface Options {
  /** Tools beside the real ones, by their names. The policy takes them for changes of the library. */
  tools?: Readonly<Record<string, BuiltinTool["run"]>>;
  /** How long the model may be silent. */
  timeoutMs?: number;
}

type Services = ReturnType<typeof createServices>;

/**
 * The assistant with a library and a language model, which proposes what the test wants:
 *
 *     const { ask, proposes } = await openAssistant(registerChatRoute);
 *     proposes("Tidy up", [{ tool: "delete_model", args: { id: "a" } }]);
 *     await ask("POST /api/ai/chat", { message: "Tidy up" });
 */
export async function openAssistant(register: (app: Express, ctx: Services) => void, options: Options = {}) {
  const model = createScriptedModel();
  const aiEndpoint = await serve(model.app);
  let services!: Services;
  const program = await openPluginProgram((app, ctx) => {
    ctx.writeConfig({ aiEndpoint });
    services = createServices(ctx, options);
    register(app, services);
  });
  model.answers("Reply to the operation result", "All done.");
  return { ...program, ...services, model, proposes };

  /** The steps are called "step_0", "step_1" and so on. */
  function proposes(request: string, steps: readonly Partial<WorkflowStep>[]): void {
    const plan = { feasible: true, steps: steps.map((step, index) => ({ id: `step_${index}`, ...step })) };
    model.answers(request, `Here is the plan:\n${JSON.stringify(plan)}`);
  }
}

function createServices(ctx: PluginProgramContext, { tools = {}, timeoutMs }: Options) {
  const more = Object.entries(tools).map(([name, run]) => [name, { description: name, parameters: {}, run }] as const);
  const BUILTIN_TOOLS = new Map([...Object.entries(createBuiltinTools(ctx)), ...more]);
  const policyEngine = new PolicyEngine(ctx.db);
  const toolGateway = createToolGateway({ ...ctx, BUILTIN_TOOLS, policyEngine, getMainWindow: () => null });
  const { executeAgentTool } = toolGateway;
  const { callLLM, ...languageModel } = createLanguageModel(ctx.readConfig);
  return {
    ...ctx,
    BUILTIN_TOOLS,
    policyEngine,
    toolGateway,
    workflowEngine: new WorkflowEngine({ ...ctx, builtinTools: BUILTIN_TOOLS, policyEngine, executeAgentTool }),
    languageModel: {
      ...languageModel,
      callLLM: ((messages, options) => callLLM(messages, { timeoutMs, ...options })) satisfies typeof callLLM,
    },
  };
}
