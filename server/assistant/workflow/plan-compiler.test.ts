import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { storePluginTool } from "../../plugins/tool-registry.ts";
import { createBuiltinTools } from "../tools/builtin-tools.ts";
import { PlanCompiler } from "./plan-compiler.ts";
import { readPlan } from "./workflow-plan.ts";

const stats = (id: string, ...dependsOn: string[]) => ({ id, tool: "get_stats", dependsOn });
const search = { id: "s0", tool: "search_models" };
const reading = (reference: string) => [search, { id: "s1", tool: "get_model", args: { id: reference } }];

const plans: [what: string, steps: object[], errors: string[], warnings?: string[]][] = [
  ["nothing", [], ["DAG has no steps"]],
  ["steps in an order of their own", [stats("b", "a"), stats("a")], []],
  ["half a step", [{ tool: "fly" }], ['A step is missing an "id" field', 'Step "?": unknown tool "fly"']],
  ["a step without a tool", [{ id: "a" }], ['Step "a" is missing a "tool" field']],
  [
    "one name for three steps",
    [stats("a"), stats("a"), stats("a")],
    ['Duplicate step id: "a"', 'Duplicate step id: "a"'],
  ],
  ["a step that waits for a stranger", [stats("a", "z")], ['Step "a" depends on unknown step "z"']],
  [
    "steps that wait for one another",
    [stats("a", "b"), stats("b", "a"), stats("c")],
    ["DAG contains a cycle (circular dependency)"],
  ],
  ["a step that waits for itself", [stats("a", "a")], ["DAG contains a cycle (circular dependency)"]],
  ["what an earlier step answers", reading("$s0.models.0.id"), []],
  ["what was known before", reading("$input.modelIds"), []],
  ["what no step answers", reading("$s9.id"), ['Step "s1" arg "id" references unknown step "$s9"']],
  ["a price", reading("$5 per piece"), []],
  [
    "a member that the tool doesn't answer",
    reading("$s0.items"),
    [],
    ['Step "s1" expects "$s0.items" but tool "search_models" output schema has no field "items"'],
  ],
  [
    "a plug-in's tools",
    [
      { id: "a", tool: "p:print" },
      { id: "b", tool: "get_model", args: { id: "$a.job", name: "$a.type" } },
    ],
    [],
    [
      'Step "b" expects "$a.type" but tool "p:print" output schema has no field "type"',
      'Step "a": tool "p:print" is L3 (destructive/external) — will require approval',
    ],
  ],
];
for (const [what, steps, errors, warnings = []] of plans) {
  test(`a plan with ${what} ${errors.length > 0 ? "can't run" : "can run"}`, () => {
    const db = openTestLibrary();
    const outputSchema = { type: "object", properties: { job: { type: "string" } } };
    storePluginTool(db, "p", "print", { description: "Prints", effect: "physical", outputSchema });
    const compiler = new PlanCompiler(db, new Map(Object.entries(createBuiltinTools(openAssetLibrary()))));
    const ok = errors.length === 0;
    expect(compiler.compile(readPlan(JSON.stringify({ steps })))).toEqual({ ok, errors, warnings });
  });
}
