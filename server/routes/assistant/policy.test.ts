/*
 * Checks through the policy routes how rules for the assistant's tools are stored and what the
 * engine decides by them. In the first test each step builds on the rules that the steps before
 * have left, so their order matters. The second lets a plug-in try to write a rule and expects
 * that nothing was stored.
 */
import { expect, test } from "vitest";
import { openAssistant } from "../../../testing/assistant.ts";
import { registerPolicyRoutes } from "./policy.ts";

test("a rule of the user's counts at once, stands once for each tool, and can be taken back", async () => {
  const { ask } = await openAssistant(registerPolicyRoutes);
  const put = (rule: object) => ask("PUT /api/policy/settings", rule);
  const list = async () => (await ask("GET /api/policy/settings")).body;
  // Gives the engine's modes in the order of the tools, so that they can be compared as a plain
  // list.
  const modes = async (...tools: string[]) => {
    const actions = tools.map((tool) => ({ tool, args: {} }));
    const { decisions } = (await ask("POST /api/policy/evaluate", { actions })).body;
    return decisions.map(({ mode }: { mode: string }) => mode);
  };
  expect(await put({ auto_approve: true })).toMatchObject({ status: 400, body: { error: "tool_pattern required" } });
  await put({ tool_pattern: "update_model", auto_approve: 0 });
  // The id is read before the rule is written anew, to prove below that the second PUT changed the
  // same row and added none.
  const [{ id }] = await list();
  await put({ tool_pattern: "update_model", auto_approve: true });
  await put({ tool_pattern: "delete_model", auto_approve: true });
  expect(await list()).toMatchObject([
    { tool_pattern: "delete_model", risk_level: "L3" },
    { id, tool_pattern: "update_model", risk_level: "L2", auto_approve: 1, scope: "global" },
  ]);
  // Both rules have auto_approve set, yet delete_model, which is at L3, still waits for approval.
  expect(await modes("update_model", "delete_model")).toEqual(["auto", "approve"]);
  expect(await ask(`DELETE /api/policy/settings/${id}`)).toMatchObject({ status: 200, body: { ok: true } });
  expect(await ask(`DELETE /api/policy/settings/${id}`)).toMatchObject({ status: 404, body: { error: "not found" } });
  // Without its rule update_model is back at "propose", so a deletion takes effect at once too.
  expect(await modes("update_model")).toEqual(["propose"]);
});

test("no plug-in grants itself anything", async () => {
  const { ask, runPlugin } = await openAssistant(registerPolicyRoutes);
  // Even a plug-in that may use the agent's tools is refused.
  const askAsPlugin = await runPlugin({ id: "tidier", permissions: ["agent:tools"] });
  expect((await askAsPlugin("PUT /api/policy/settings", { tool_pattern: "*", auto_approve: 1 })).status).toBe(403);
  expect((await ask("GET /api/policy/settings")).body).toEqual([]);
});
