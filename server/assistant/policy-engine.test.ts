/*
 * Checks how risk levels, the user's stored rules and the scope turn into a verdict for a list of
 * tool calls. The tests open a library of their own through openPolicy, write rows straight into
 * the settings or plug-in tables where they need them, and then ask the engine. A row has to be in
 * place before the call that should see it.
 */
import { expect, test } from "vitest";
import { openTestLibrary } from "../../testing/library.ts";
import { PolicyEngine } from "./policy-engine.ts";

function openPolicy() {
  const db = openTestLibrary();
  const grant = db.prepare("INSERT INTO user_autonomy_settings (tool_pattern, auto_approve, scope) VALUES (?, ?, ?)");
  const describe = db.prepare("INSERT INTO plugin_tool_specs (tool_name, plugin_id, spec_json) VALUES (?, 'p', ?)");
  const engine = new PolicyEngine(db);
  const decide = (tools: string[], scope?: string) =>
    engine.evaluate(
      tools.map((tool) => ({ tool, args: { tool } })),
      { scope },
    );
  const modesOf = (tools: string[], scope?: string) => decide(tools, scope).decisions.map(({ mode }) => mode);
  return { engine, grant, describe, decide, modesOf };
}

test("the riskiest action decides, and what needs a yes is listed with its arguments", () => {
  const { decide } = openPolicy();
  // With no actions there is no mode to find, so the answer falls through to EXECUTE, and the
  // missing highest risk becomes L0.
  expect(decide([])).toEqual({ mode: "EXECUTE", maxRisk: "L0", decisions: [], requiredApprovals: [] });
  expect(decide(["get_stats", "create_model"])).toMatchObject({ mode: "EXECUTE", maxRisk: "L1" });
  expect(decide(["update_model", "get_stats"])).toMatchObject({ mode: "PROPOSE", maxRisk: "L2" });
  expect(decide(["delete_model", "update_model"])).toEqual({
    mode: "APPROVE",
    maxRisk: "L3",
    decisions: [
      { tool: "delete_model", riskLevel: "L3", mode: "approve", autoGrant: false },
      { tool: "update_model", riskLevel: "L2", mode: "propose", autoGrant: false },
    ],
    requiredApprovals: [{ tool: "delete_model", args: { tool: "delete_model" }, riskLevel: "L3" }],
  });
});

test("the user's rules free changes that can be taken back, and nothing else", () => {
  const { grant, modesOf } = openPolicy();
  // The tool's own 0 beats the 1 for "*", so update_model stays at "propose". The 1 for
  // delete_model changes nothing, because the mode for L3 doesn't look at the grant.
  grant.run("*", 1, "global");
  grant.run("update_model", 0, "global");
  grant.run("delete_model", 1, "global");
  const tools = ["asset.inbox.ignore", "update_model", "delete_model"];
  expect(modesOf(tools)).toEqual(["auto", "propose", "approve"]);
  // Nothing is stored for "project", and the global rules are no fallback, so the first tool drops
  // from "auto" to "propose".
  expect(modesOf(tools, "project")).toEqual(["propose", "propose", "approve"]);
});

/**
 * A claimed level can't lower the risk by itself: L1 beside a network effect still gives L3, and
 * L0 without an effect gives L2.
 */
const levels: [what: string, spec: object | null, level: string][] = [
  ["that nobody has described", null, "L2"],
  ["that plays its reach down", { effect: "network", riskLevel: "L1" }, "L3"],
  ["that only names a level", { riskLevel: "L0" }, "L2"],
  ["that reads", { effect: "asset-read" }, "L0"],
];
for (const [what, spec, level] of levels) {
  test(`a plug-in's tool ${what} is ${level}`, () => {
    const { engine, describe } = openPolicy();
    if (spec) describe.run("p:tool", JSON.stringify(spec));
    expect(engine.getRiskLevel("p:tool")).toBe(level);
  });
}

test("a name that every record knows is no tool of the server's", () => {
  // Plain objects inherit `constructor`, so a lookup without the own-property check would find a
  // function instead of a level.
  expect(openPolicy().engine.getRiskLevel("constructor")).toBe("L2");
});
