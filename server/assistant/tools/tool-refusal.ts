import type { BuiltinTool } from "./builtin-tool.ts";

/** Why a call came in vain. It is answered, not failed, so that whoever called can do better. */
export class Refusal extends Error {}

/** The same tools; what they refuse, they answer. */
export function answeringRefusals(tools: Record<string, BuiltinTool>): Record<string, BuiltinTool> {
  return Object.fromEntries(Object.entries(tools).map(([name, tool]) => [name, answering(tool)]));
}

function answering(tool: BuiltinTool): BuiltinTool {
  return {
    ...tool,
    run(args, actor) {
      try {
        const answer = tool.run(args, actor);
        return answer instanceof Promise ? answer.catch(answerRefusal) : answer;
      } catch (error) {
        return answerRefusal(error);
      }
    },
  };
}

function answerRefusal(error: unknown) {
  if (error instanceof Refusal) return { ok: false, error: error.message };
  throw error;
}
