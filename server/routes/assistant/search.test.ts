/*
 * Checks semantic search, the embedding jobs and the search by description, with a model that
 * answers as each test tells it to. openSearch serves the embedding and search routes on the same
 * vectors, so what a job stores is what the search reads, and its embed waits for the jobs before
 * a test goes on. openStoredVectors does without routes and model and works directly on the
 * vectors of a library in a file.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, test, vi } from "vitest";
import { afterUse } from "../../../testing/after-use.ts";
import { addAsset } from "../../../testing/assets.ts";
import { openAssistant } from "../../../testing/assistant.ts";
import { createTestFolder } from "../../../testing/folders.ts";
import { openTestLibrary } from "../../../testing/library.ts";
import { createAssetVectors } from "../../assistant/search/asset-vectors.ts";
import { createEmbeddingQueue } from "../../assistant/search/embedding-queue.ts";
import { registerEmbeddingRoutes } from "./embeddings.ts";
import { registerSearchRoutes } from "./search.ts";

/** A library whose model turns texts into vectors by these words: [up, right]. */
async function openSearch(words: Record<string, [number, number]> = {}) {
  const program = await openAssistant((app, ctx) => {
    const assetVectors = createAssetVectors(ctx.db);
    const services = { ...ctx, assetVectors, embeddingQueue: createEmbeddingQueue({ ...ctx, assetVectors }) };
    registerEmbeddingRoutes(app, services);
    registerSearchRoutes(app, services);
  });
  const { db, ask, model, readConfig } = program;
  for (const [word, [up, right]] of Object.entries(words)) model.embeds(word, widen([up, right]));
  // Embedding requests are sent to the same test model that the assistant uses, so that tests can
  // set its vectors and read its requests.
  await ask("POST /api/embed/config", { modelUrl: readConfig().aiEndpoint });
  return {
    ...program,
    async embed(request: object = {}) {
      const { body } = await ask("POST /api/embed/trigger", request);
      // Done means that no job is pending and none is marked as processing, because the tests then
      // read what the jobs have stored.
      const isDone = async () => (await ask("GET /api/embed/status")).body.pending === 0 && !isWorking();
      await vi.waitFor(async () => expect(await isDone()).toBe(true), { timeout: 300_000 });
      return body;
    },
    // The query goes into the address as it stands, so tests pass simple words; "more" takes
    // further parameters, such as &threshold=0.4.
    find: async (q: string, more = "") => (await ask(`GET /api/search/semantic?q=${q}${more}`)).body,
    describe: async (q: string) => (await ask("POST /api/search/nl", { q })).body,
  };

  function isWorking(): boolean {
    return db.prepare("SELECT 1 FROM job_queue WHERE status = 'processing'").get() !== undefined;
  }
}

/**
 * Fills a short vector up to 768 numbers, the size of the table's vectors: [0.9, 0.1] is followed
 * by 766 zeros. The zeros change neither its length nor its angle to others, so similarities can
 * be worked out in two dimensions.
 */
const widen = (vector: number[]) => Array.from({ length: 768 }, (_, place) => vector[place] ?? 0);
const namesOf = (assets: { name: string }[]) => assets.map(({ name }) => name);

test("assets are found by what they mean, without those in the trash and whatever has no vector", async () => {
  const { db, embed, find, ask } = await openSearch({ lamp: [1, 0], dragon: [0, 1], light: [0.9, 0.1] });
  addAsset(db, { id: "a", name: "dragon" });
  addAsset(db, { id: "b", name: "lamp", tags: ["home"], source: "local", rating: 4 });
  addAsset(db, { id: "c", name: "old lamp", deleted: true });
  // The old lamp is in the trash and isn't queued, which leaves 2 of the 3 assets. The second call
  // finds nothing without a vector.
  expect(await embed()).toEqual({ queued: 2, total: 2 });
  expect(await embed()).toEqual({ queued: 0, total: 0 });
  addAsset(db, { id: "d", name: "no vector" });
  // Swaps two assets: a goes into the trash with its vector, c comes out without one. Only b is
  // then both outside the trash and embedded.
  db.exec("UPDATE models SET deleted = 1 - deleted WHERE id IN ('a', 'c')");

  const { results, ...rest } = await find("light");
  expect(rest).toEqual({ query: "light", count: 1, method: "sqlite-vec" });
  const lamp = { id: "b", name: "lamp", tags: ["home"], source: "local", cover: null, rating: 4 };
  // The similarity is the cosine between light and lamp: 0.9 / √(0.81 + 0.01) ≈ 0.994.
  expect(results).toEqual([{ ...lamp, similarity: expect.closeTo(0.99, 2) }]);
  // The total counts b, c and d, while the vectors are those of a and b.
  expect((await ask("GET /api/embed/status")).body).toMatchObject({ total: 3, embedded: 2, coverage: "66.7%" });
  expect((await ask("GET /api/search/semantic?q=")).status).toBe(400);
});

test("what the extension can't compare is compared one by one, from the threshold on", async () => {
  const { db, embed, find } = await openSearch({ lamp: [1, 0], dragon: [0, 1], light: [0.9, 0.5] });
  for (const name of ["dragon", "lamp"]) addAsset(db, { id: name, name });
  await embed();
  // Without the extension's table the search has to work from the vectors in model_embeddings.
  db.exec("DROP TABLE models_vec");
  // Light has the length √1.06 ≈ 1.03, so its cosine is about 0.87 with lamp and 0.49 with dragon.
  // The usual threshold shuts dragon out, while 0.4 lets it in, behind lamp.
  expect(namesOf((await find("light")).results)).toEqual(["lamp"]);
  expect(namesOf((await find("light", "&threshold=0.4")).results)).toEqual(["lamp", "dragon"]);
  // Both pass a threshold of 0, so the limit has to keep the nearer one and not just the first
  // row: dragon was added first.
  expect(namesOf((await find("light", "&threshold=0&limit=1")).results)).toEqual(["lamp"]);
});

test("an asset is embedded with its name, tags and notes, and anew when another model is chosen", async () => {
  const { db, embed, ask, model, events } = await openSearch();
  addAsset(db, { id: "a", name: "Lamp", tags: ["home", "light"], notes: "for the bed" });
  await embed();
  expect(model.requests.at(-1)!.body).toMatchObject({ prompt: "Lamp\nhome, light\nfor the bed" });
  expect(events).toContainEqual(["job.embed_done", { modelId: "a" }]);
  // A vector made by another model than the chosen one counts as missing, so the asset is queued
  // again. Its old row is replaced, as the single modelName below shows.
  await ask("POST /api/embed/config", { modelName: "better" });
  expect(await embed()).toMatchObject({ queued: 1 });
  expect(db.prepare("SELECT modelName FROM model_embeddings").pluck().all()).toEqual(["better"]);

  // An unknown id is accepted into the queue and fails there. The same goes for a model that
  // answers 500, and in both cases the job ends with its reason stored, so embed still returns.
  await embed({ modelId: "missing" });
  model.embeds("Lamp", { status: 500 });
  await embed({ modelId: "a" });
  expect(db.prepare("SELECT error FROM job_queue WHERE status = 'error' ORDER BY id").pluck().all()).toEqual([
    "Model not found: missing",
    expect.stringContaining("500"),
  ]);
});

test("a model that is chosen while assets wait embeds the rest of them", async () => {
  const { db, embed } = await openSearch();
  for (const id of ["a", "b"]) addAsset(db, { id });
  // The trigger switches the model as soon as the first vector is stored, thus between the two
  // jobs. The second vector then comes from "better", which proves that the settings aren't read
  // just once for the whole run.
  db.exec(`
    CREATE TRIGGER choose_another AFTER INSERT ON model_embeddings
    BEGIN UPDATE embedding_config SET modelName = 'better'; END
  `);
  await embed();
  const models = db.prepare("SELECT modelName FROM model_embeddings ORDER BY rowid").pluck().all();
  expect(models).toEqual(["nomic-embed-text", "better"]);
});

test("settings of the embedding model are checked", async () => {
  const { ask } = await openSearch();
  // The two numbers lie directly outside the range from 1 to 65,536; the text is no number at all.
  for (const dimensions of [0, 65_537, "wide"]) {
    expect((await ask("POST /api/embed/config", { dimensions })).status, String(dimensions)).toBe(400);
  }
  expect((await ask("POST /api/embed/config", {})).body).toEqual({ error: "No fields provided" });
  // The fraction is cut off, and modelName keeps its value because it wasn't among the given
  // fields.
  const { body } = await ask("POST /api/embed/config", { dimensions: 12.7 });
  expect(body.config).toMatchObject({ dimensions: 12, modelName: "nomic-embed-text" });
});

test("a description finds the assets that the model has understood, from among all", async () => {
  const { db, model, describe, writeConfig, ask } = await openSearch();
  const assets = [
    { id: "a", name: "Dragon", source: "makerworld", rating: 5, addedAt: "2026-01-01" },
    { id: "b", name: "Dragon egg", source: "makerworld", addedAt: "2026-01-02" },
    { id: "c", name: "Dragon cave", source: "local", rating: 4, addedAt: "2026-01-03" },
  ];
  for (const asset of assets) addAsset(db, asset);
  const understood = { q: "dragon", source: "makerworld", rating: 4, sort: "recent", limit: 1 };
  // The words before the JSON belong to the test: the object has to be found within the model's
  // answer. Its "recent" comes back as the sort "date".
  model.answers("good dragons", `Sure: ${JSON.stringify(understood)}`);
  const found = await describe("good dragons");
  expect(found).toMatchObject({ nl_query: "good dragons", parsed_params: { ...understood, sort: "date" }, total: 1 });
  // The rating is a minimum, so Dragon with 5 passes 4. The egg has no such rating, and the cave
  // comes from another source.
  expect(namesOf(found.models)).toEqual(["Dragon"]);

  // A rating of null sets no condition. No asset is named after "downloads", so the description
  // itself isn't searched for once the model has given parameters; the newer egg comes first.
  model.answers("downloads", '{"source":"makerworld","rating":null}');
  expect(namesOf((await describe("downloads")).models)).toEqual(["Dragon egg", "Dragon"]);
  // An answer without JSON makes the description itself the search text, which fits just the cave.
  model.answers("cave", "I don't know.");
  expect(namesOf((await describe("cave")).models)).toEqual(["Dragon cave"]);
  model.answers("fails", { status: 500 });
  expect((await ask("POST /api/search/nl", { q: "fails" })).status).toBe(500);
  // With an empty configuration there is no model to ask, which is told apart from a model that
  // fails: 503, not 500.
  writeConfig({});
  expect((await ask("POST /api/search/nl", { q: "cave" })).status).toBe(503);
});

/** A library on the disk, which is searched beside the event loop. */
async function openStoredVectors() {
  const path = join(createTestFolder(), "library.db");
  // The backup copies the test library into the file, which is then opened by a connection of its
  // own.
  await openTestLibrary().backup(path);
  const db = new Database(path);
  afterUse(() => db.close());
  // SQLite keeps this setting for a connection and not in the file, so it is set anew here.
  db.pragma("foreign_keys = ON");
  const vectors = createAssetVectors(db);
  const store = (id: string, vector: number[]) =>
    vectors.store({ id, vector: Float32Array.from(widen(vector)), modelName: "words", dimensions: 768 });
  return { db, vectors, store };
}

test("vectors from before the extension was there join the search, and those of assets that are gone leave it", async () => {
  const { db, vectors, store } = await openStoredVectors();
  for (const id of ["lamp", "dragon", "gone"]) addAsset(db, { id });
  store("lamp", [1, 0]);
  store("dragon", [0, 1]);
  store("gone", [1, 1]);
  // Lamp loses just its entry in the extension's table, as if it had been stored without the
  // extension, while gone loses its asset. completeTable has to add the one and remove the other.
  db.exec("DELETE FROM models_vec WHERE model_id = 'lamp'; DELETE FROM models WHERE id = 'gone'");
  await vectors.completeTable();
  expect(db.prepare("SELECT model_id FROM models_vec ORDER BY model_id").pluck().all()).toEqual(["dragon", "lamp"]);
  // Lamp is nearest with a cosine of about 0.995. The vector of gone would reach about 0.77,
  // dragon's about 0.1.
  const found = await vectors.findSimilar(Float32Array.from(widen([1, 0.1])), { limit: 1, threshold: 0 });
  expect(namesOf(found)).toEqual(["lamp"]);
});

test("vectors of any length are compared by their directions, also in a library in which lengths counted", async () => {
  const { db, store } = await openStoredVectors();
  for (const id of ["lamp", "dragon", "nothing"]) addAsset(db, { id });
  // Without a distance metric, vec0 measures the straight line between two points, in which their
  // lengths count.
  db.exec(`
    DROP TABLE models_vec;
    CREATE VIRTUAL TABLE models_vec USING vec0(model_id TEXT PRIMARY KEY, embedding float[768])
  `);
  store("lamp", [20, 0]);
  store("dragon", [0, 0.5]);
  // The empty vector is widened to zeros only. It has no direction to compare, and must not
  // disturb the search.
  store("nothing", []);
  const vectors = createAssetVectors(db); // the program starts again
  // By straight distance dragon would win, at about 3.0 from light against 17.0 for lamp. By
  // direction lamp does: 3 / √10 ≈ 0.95 against 1 / √10 ≈ 0.32.
  const light = Float32Array.from(widen([3, 1]));
  const find = () => vectors.findSimilar(light, { limit: 1, threshold: 0 });
  const lamp = [{ id: "lamp", similarity: expect.closeTo(0.95, 2) }];
  expect(await find()).toMatchObject(lamp);
  // The search above has to be right before the old table is brought up to date; the one below
  // shows that the table then gives the same result.
  await vectors.completeTable();
  db.exec("DELETE FROM model_embeddings"); // only the extension's table is left
  expect(await find()).toMatchObject(lamp);
});
