import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { registerAgentMemoryRoutes } from "./agent-memory.ts";

test("an agent's notes stay as they were written, apart from those of others", async () => {
  const { db } = openAssetLibrary();
  const ask = await serveToCaller((app) => registerAgentMemoryRoutes(app, { db }));
  const notes = { name: "abc", place: { shelf: [1, null] }, nothing: undefined };
  for (const [key, value] of Object.entries(notes)) await ask(`PUT /api/agent-memory/one/${key}`, { value });
  await ask("PUT /api/agent-memory/one/name", { value: "new" });
  db.exec("INSERT INTO agent_memory (agentId, key, value) VALUES ('one', 'old', 'no JSON')");
  expect((await ask("GET /api/agent-memory/one")).body).toEqual({
    ...notes,
    name: "new",
    nothing: null,
    old: "no JSON",
  });
  expect((await ask("GET /api/agent-memory/one/nothing")).body).toEqual({ value: null });
  expect((await ask("GET /api/agent-memory/two")).body).toEqual({});
  expect((await ask("DELETE /api/agent-memory/one/name")).body).toEqual({ ok: true });
  expect(await ask("GET /api/agent-memory/one/name")).toMatchObject({ status: 404, body: { error: "Not found" } });
});
