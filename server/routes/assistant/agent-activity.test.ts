import { expect, test } from "vitest";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { createEventWriter } from "../../core/stored-events.ts";
import { registerAgentActivityRoutes } from "./agent-activity.ts";

test("the feed holds the newest events of assistants and assets, or of one family", async () => {
  const { db, ask } = await openPluginProgram(registerAgentActivityRoutes);
  const store = createEventWriter(db);
  for (const [index, type] of ["model.created", "agent.tool_called", "job.done", "models.other"].entries()) {
    store({
      ts: `2026-01-01T00:00:0${index}.000Z`,
      type,
      actorType: "user",
      actorId: "local",
      payload: { id: "a" },
    } as never);
  }
  const typesOf = async (query: string) =>
    (await ask(`GET /api/agent/events${query}`)).body.events.map(({ type }: { type: string }) => type);
  expect(await typesOf("")).toEqual(["agent.tool_called", "model.created"]);
  expect(await typesOf("?type=model.*")).toEqual(["model.created"]);
  expect(await typesOf("?limit=1")).toEqual(["agent.tool_called"]);
  expect((await ask("GET /api/agent/events?type=model.*")).body.events).toMatchObject([
    { actor_type: "user", created_at: "2026-01-01T00:00:00.000Z", payload: { id: "a" }, causation_id: null },
  ]);
});

test("a plug-in sees its own tool calls and writes only", async () => {
  const { db, ask, runPlugin, recordPluginAssetWrite } = await openPluginProgram(registerAgentActivityRoutes);
  const log = db.prepare(`
    INSERT INTO agent_tool_logs (id, plugin_id, tool_name, actor_type, actor_id, status, started_at, args_json)
    VALUES (?, ?, 'work', 'plugin', 'x', ?, ?, '{"a":1}')
  `);
  log.run("1", "one", "failed", 1);
  log.run("2", "two", "succeeded", 2);
  for (const id of ["one", "two"])
    recordPluginAssetWrite({ actor: { type: "plugin", id }, operation: "EDIT", after: { id } });

  const idsOf = (rows: { pluginId: string }[]) => rows.map(({ pluginId }) => pluginId);
  const logs = async (query: string) => idsOf((await ask(`GET /api/agent/tool-logs${query}`)).body.logs);
  expect(await logs("?status=done")).toEqual(["two", "one"]);
  expect(await logs("?status=failed")).toEqual(["one"]);
  expect(await logs("?since=2")).toEqual(["two"]);
  expect(await logs("?limit=1&toolName=work")).toEqual(["two"]);

  const askAsOne = await runPlugin({ id: "one", permissions: ["agent:tools"] });
  expect((await askAsOne("GET /api/agent/tool-logs?pluginId=two")).body.logs).toMatchObject([
    { pluginId: "one", args: { a: 1 }, result: null },
  ]);
  expect((await askAsOne("GET /api/agent/asset-write-audit?pluginId=two")).body.writes).toMatchObject([
    { pluginId: "one", operation: "EDIT", after: { id: "one" } },
  ]);
});
