/*
 * Drives the agent that makes suggestions by itself from end to end: assets are put into a
 * database, their arrival is published on a bus, and the queued analysis is awaited before events,
 * rows and answers are compared. The agent starts when a test calls `start`, so assets and waiting
 * jobs can be laid out first. Usually a test then lets assets arrive, waits until the jobs are
 * done, and resolves what is pending.
 */
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { addAsset } from "../../../testing/assets.ts";
import { openAssistant } from "../../../testing/assistant.ts";
import { putFile } from "../../../testing/folders.ts";
import { initProactiveAgent } from "../../assistant/proactive/proactive-agent.ts";
import { createAssetVectors } from "../../assistant/search/asset-vectors.ts";
import { createEventBus } from "../../core/event-bus.ts";
import { registerSuggestionRoutes } from "./suggestions.ts";

async function openAgent() {
  const program = await openAssistant(registerSuggestionRoutes);
  const { db, DIRS, events, ask } = program;
  const bus = createEventBus();
  const assetVectors = createAssetVectors(db);
  const services = { ...program, _inMemBus: bus, assetVectors };
  // A window of 50 ms gathers arrivals into a batch, and `untilIdle` resolves at once so that the
  // agent waits for no quiet moment.
  const start = () => afterUse(initProactiveAgent(services, { batchWindowMs: 50, untilIdle: async () => {} }));
  return {
    ...program,
    assetVectors,
    start,
    /** An asset with a file of this content, whose samples are those of another. */
    add(id: string, content: string, more = {}) {
      putFile(join(DIRS.downloads, `${id}.stl`), content);
      const files = [{ name: `${id}.stl`, localName: `${id}.stl`, size: content.length }];
      // The same `fileHash` for assets with different content forces the agent to compare the
      // files themselves: "sampled" has the hash of the others but other bytes of equal length.
      return addAsset(db, { id, fileHash: "samples", files, ...more });
    },
    arrive(...ids: string[]) {
      for (const id of ids) bus.publish({ type: "model.created", payload: { id } } as never);
    },
    // biome-ignore lint/suspicious/noExplicitAny: suggestions are only compared
    suggested: () => events.filter(([type]) => type === "agent.suggestion").map(([, payload]) => payload as any),
    isDone: () =>
      vi.waitFor(
        () => {
          // `every` is true for an empty list, so the length check keeps the wait from ending
          // before a batch has been queued.
          const states = db.prepare("SELECT status FROM job_queue WHERE type = 'proactive_analyze'").pluck().all();
          expect(states.length > 0 && states.every((status) => status === "done")).toBe(true);
        },
        { timeout: 300_000 },
      ),
    pending: async () => (await ask("GET /api/agent/suggestions")).body,
  };
}

test("only assets whose whole content is the same are duplicates, and all but one of them are surplus", async () => {
  const { db, start, add, arrive, isDone, suggested, ask, pending } = await openAgent();
  add("old", "same");
  add("sampled", "diff");
  add("a", "same");
  add("b", "same");
  add("trashed", "same", { deleted: true });
  add("copied from", "same", { storageMode: "index" });
  start();
  // "a" arrives twice but is listed once, and "old" is found although its arrival is never
  // published.
  arrive("a", "b", "a");
  await isDone();
  // Three files of 4 bytes share their content and one is kept, so 2 x 4 = 8 bytes are recovered
  // and 5 - 2 = 3 assets remain.
  expect(suggested()).toMatchObject([
    {
      type: "duplicates",
      title: { args: [3] },
      body: { args: [1] },
      affectedIds: ["a", "b", "old"],
      impact: { beforeCount: 5, afterCount: 3, spaceRecoveredBytes: 8, affectedCount: 3 },
    },
  ]);
  // Edges run from the first of the group to the other members, so three duplicates give two rows
  // rather than three pairs.
  expect(db.prepare("SELECT source_asset_id, target_asset_id FROM asset_edges").raw().all()).toEqual([
    ["a", "b"],
    ["a", "old"],
  ]);
  const [{ id, title, impact }] = await pending();
  const resolve = async (body: object) => (await ask(`POST /api/agent/suggestions/${id}/resolve`, body)).body;
  expect(await resolve({})).toEqual({ ok: true, affectedIds: ["a", "b", "old"] }); // only to be looked at
  expect(await pending()).toHaveLength(1);
  // Places count from 0, so 2 is beyond the two actions that this suggestion has.
  expect(await resolve({ action: 2 })).toEqual({ error: "No such action" });
  expect(await resolve({ action: 1 })).toEqual({ ok: true });
  expect(db.prepare("SELECT id FROM models WHERE colorLabel = 'yellow' ORDER BY id").pluck().all()).toEqual([
    "a",
    "b",
    "old",
  ]);
  expect([id, JSON.parse(title).args, impact.affectedCount]).toEqual([suggested()[0].suggestionId, [3], 3]);
  expect((await ask(`POST /api/agent/suggestions/${id}/dismiss`, {})).body).toEqual({ ok: true });
  expect((await ask("GET /api/agent/suggestions?status=dismissed")).body).toMatchObject([
    { id, dismissReason: "unspecified" },
  ]);
});

test("damaged assets are suggested to be marked, which marks each that is still there", async () => {
  const { db, start, arrive, isDone, ask, pending } = await openAgent();
  addAsset(db, { id: "empty", files: [{ name: "a.stl", localName: "a.stl", size: 0 }] });
  addAsset(db, { id: "missing", files: [{ name: "b.stl", url: "https://models.example/b.stl", size: 5 }] });
  // A size of 0 held as text isn't taken as damage, unlike the number 0 of "empty".
  addAsset(db, { id: "sound", files: [{ name: "c.stl", localName: "c.stl", size: "0" }] });
  start();
  arrive("empty", "missing", "sound");
  await isDone();
  const [{ id, type, affectedIds }] = await pending();
  expect([type, affectedIds]).toEqual(["damage", ["empty", "missing"]]);
  // The asset goes between the suggestion and its resolving, so the mark may reach "empty" alone.
  db.exec("UPDATE models SET deleted = 1 WHERE id = 'missing'");
  expect((await ask(`POST /api/agent/suggestions/${id}/resolve`, {})).body).toEqual({ ok: true });
  expect(db.prepare("SELECT id FROM models WHERE colorLabel = 'red'").pluck().all()).toEqual(["empty"]);
  expect(await pending()).toEqual([]);
  expect((await ask("POST /api/agent/suggestions/unknown/resolve", {})).status).toBe(404);
});

test("assets about the same thing are suggested as a collection, which leaves them in the one that they have", async () => {
  const { db, model, start, arrive, isDone, assetVectors, ask, pending } = await openAgent();
  db.exec("INSERT INTO collections (id, name) VALUES ('own', 'Own')");
  // By cosine, lamp and light come to 1 / √1.01 ≈ 0.995 and lamp and dragon to 0, so just the
  // first two belong together.
  const vectors: Record<string, [number, number]> = { lamp: [1, 0], dragon: [0, 1], light: [1, 0.1] };
  for (const [id, vector] of Object.entries(vectors)) {
    addAsset(db, { id, collectionId: id === "light" ? "own" : null });
    assetVectors.store({ id, vector: Float32Array.from(vector), modelName: "words", dimensions: 2 });
  }
  // The brackets, quotes and spaces around the name must be gone by the time the collection is
  // called "Lights".
  model.answers("Names: lamp, light", ' 「"Lights"」 ');
  start();
  arrive("light", "dragon", "lamp");
  await isDone();
  const [{ id, type, affectedIds }] = await pending();
  expect([type, affectedIds]).toEqual(["cluster", ["lamp", "light"]]);
  await ask(`POST /api/agent/suggestions/${id}/resolve`, {});
  const members = db.prepare(`
    SELECT name, modelId FROM model_collections JOIN collections ON id = collectionId ORDER BY name, modelId
  `);
  expect(members.raw().all()).toEqual([
    ["Lights", "lamp"],
    ["Lights", "light"],
    ["Own", "light"],
  ]);
});

test("batches that wait from before are worked off at the start, and a single asset is none", async () => {
  const { db, start, arrive, isDone, suggested } = await openAgent();
  for (const id of ["a", "b"]) addAsset(db, { id, files: [{ name: id, localName: id, size: 0 }] });
  const enqueue = db.prepare("INSERT INTO job_queue (type, status, payload) VALUES ('proactive_analyze', ?, ?)");
  // A job left as running is taken up again like the pending one.
  enqueue.run("running", '{"ids":["a"]}');
  enqueue.run("pending", '{"ids":["b"]}');
  start();
  await isDone();
  expect(suggested().map(({ affectedIds }) => affectedIds)).toEqual([["a"], ["b"]]);
  arrive("a");
  arrive("b");
  // Two jobs gave two suggestions; the two arrivals fall into one window and add a third that
  // covers both.
  await vi.waitFor(() => expect(suggested()).toHaveLength(3), { timeout: 300_000 });
  expect(suggested()[2].affectedIds).toEqual(["a", "b"]);
});
