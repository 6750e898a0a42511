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
        return tool.run(args, actor);
      } catch (error) {
        if (error instanceof Refusal) return { ok: false, error: error.message };
        throw error;
      }
    },
  };
}
