/*
 * Drives the memory and agent-context routes over HTTP against a real AgentMemorySystem on a test
 * library. The tests start from the two episodes that openMemories records, one explicit and one
 * not. They cover the way of a memory from the list to its deletion, a deletion that fails, the
 * permission a plug-in needs, and the summary for outside agents.
 */
import { expect, test } from "vitest";
import { openPluginProgram } from "../../../testing/plugin-program.ts";
import { AgentMemorySystem } from "../../assistant/memory/memory-system.ts";
import { registerAgentContextRoutes } from "./agent-context.ts";
import { registerMemoryRoutes } from "./memories.ts";

async function openMemories() {
  // Assigned in the callback, since the memory system needs the program's ctx. The "!" tells the
  // compiler that this has happened before the variable is used.
  let memorySystem!: AgentMemorySystem;
  const program = await openPluginProgram((app, ctx) => {
    // No model is asked here: whatever the text, its embedding is an empty vector.
    memorySystem = new AgentMemorySystem({ db: ctx.db, getEmbedding: async () => new Float32Array(), embCfgFn() {} });
    registerMemoryRoutes(app, { ...ctx, memorySystem });
    registerAgentContextRoutes(app, { ...ctx, BUILTIN_TOOLS: new Map(), PORT: 3456 });
  });
  for (const action of ["print a dragon", "sort the lamps"]) {
    // The dragon is recorded as explicit, the lamps aren't. That puts them into different states,
    // which the first test relies on.
    await memorySystem.recordEpisode({ action, explicit: action.includes("dragon") });
  }
  return { ...program, memorySystem };
}

test("memories are listed, pinned, exported and forgotten", async () => {
  const { ask } = await openMemories();
  const { memories, total } = (await ask("GET /api/agent/memories")).body;
  // Two episodes were recorded, but the list without a state shows just the explicit one; the
  // other is found among the candidates below.
  expect(total).toBe(1);
  expect(memories).toMatchObject([{ content: "执行了：print a dragon。", pinned: 0, isExplicit: 1 }]);
  // "abc" is no number, so the route takes its usual limit of 20 and doesn't fail.
  expect((await ask("GET /api/agent/memories?state=candidate&limit=abc")).body.total).toBe(1);
  const [{ id }] = memories;

  expect((await ask(`PUT /api/agent/memories/${id}/pin`)).body).toEqual({ ok: true });
  const exported = await ask("GET /api/agent/memories/export");
  expect(exported.headers.get("content-disposition")).toBe('attachment; filename="plivora-memories.json"');
  // Unlike the list, the export holds both memories, here with the pinned one first.
  expect(exported.body.memories).toMatchObject([{ id, pinned: 1 }, { pinned: 0 }]);

  expect((await ask(`DELETE /api/agent/memories/${id}`)).body).toEqual({ ok: true });
  // The first deletion took the row away, so a second one and a change of its pin both find
  // nothing and get 404.
  expect((await ask(`DELETE /api/agent/memories/${id}`)).status).toBe(404);
  expect((await ask(`PUT /api/agent/memories/${id}/pin`, { pinned: false })).status).toBe(404);
  // One of the two memories is gone already, which leaves 1 to be counted.
  expect((await ask("DELETE /api/agent/memories")).body).toEqual({ ok: true, deleted: 1 });
});

test("nobody is told that everything is forgotten when it isn't", async () => {
  const { db, ask } = await openMemories();
  // The trigger makes SQLite abort the deletion of a row, as a real failure would. The route then
  // has to answer with an error and not with ok and a count.
  db.exec("CREATE TRIGGER keep BEFORE DELETE ON agent_memories BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  expect(await ask("DELETE /api/agent/memories")).toMatchObject({ status: 500 });
});

test("a plug-in recalls memories with the permission for it", async () => {
  const { ask, runPlugin } = await openMemories();
  expect((await ask("POST /api/agent/memory/recall", { query: "" })).status).toBe(400);
  const recall = { query: "dragon?", k: 1 };
  const askAsPlugin = await runPlugin({ id: "helper", permissions: ["memory:retrieve"] });
  expect((await askAsPlugin("POST /api/agent/memory/recall", recall)).body).toMatchObject({
    ok: true,
    memories: [{ content: "执行了：print a dragon。" }],
  });
  // The same request without the permission gets 403, so it is the permission that opened the
  // route to the first plug-in.
  const askAsOther = await runPlugin({ id: "other", permissions: [] });
  expect((await askAsOther("POST /api/agent/memory/recall", recall)).status).toBe(403);
});

test("outside agents learn what the library holds, without what is in the trash", async () => {
  const { db, ask } = await openMemories();
  // The asset in the trash would raise the total, local_count, withFiles and highRated if it were
  // counted. Without it, 2 assets are left: b is the local one with a file, a the one with a high
  // rating.
  db.exec(`
    INSERT INTO models (id, name, source, files, rating, tags, addedAt, deleted) VALUES
      ('a', 'Dragon', 'thingiverse', '[]', 5, '["x"]', '2026-01-01', 0),
      ('b', 'Lamp', 'local', '[{}]', 0, 'broken', '2026-01-02', 0),
      ('c', 'Gone', 'local', '[{}]', 5, '[]', '2026-01-03', 1)
  `);
  const { library, recentModels, topTags } = (await ask("GET /api/agent/context")).body;
  expect(library).toEqual({ total: 2, makerworld: 0, printables: 0, local_count: 1, withFiles: 1, highRated: 1 });
  // The newest comes first. The tags of b aren't valid JSON and become an empty list, so that one
  // bad row doesn't spoil the whole answer.
  expect(recentModels).toMatchObject([
    { id: "b", tags: [] },
    { id: "a", tags: ["x"] },
  ]);
  expect(topTags).toEqual([]);
  expect((await ask("GET /api/openapi.json")).body.servers[0].url).toBe("http://localhost:3456");
});
