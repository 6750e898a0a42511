import { expect, test } from "vitest";
import { openAssetLibrary } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { createBuiltinTools } from "./builtin-tools.ts";

function openTools() {
  const library = openAssetLibrary();
  const tools = createBuiltinTools(library);
  // biome-ignore lint/suspicious/noExplicitAny: each tool answers something else
  const run = (name: string, args: object = {}): any => tools[name]!.run({ ...args }, { type: "user", id: "local" });
  return { ...library, run };
}

/** With a file of which the library keeps a copy. */
function addWithFile({ db, DIRS }: ReturnType<typeof openTools>, id: string, status: string) {
  const localName = `${id}.3mf`;
  addAsset(db, { id, files: [{ name: "Part.3mf", localName, downloaded: true }], analysis_status: status });
  return putFile(`${DIRS.downloads}/${localName}`);
}

test("a search finds short words, wants all tags, and never answers more than 100 assets", async () => {
  const { db, run } = openTools();
  for (let index = 0; index < 120; index++) addAsset(db, { id: `a${index}`, name: "齿轮", tags: ["Part"] });
  addAsset(db, { id: "b", name: "Box", tags: ["Part", "Blue"] });
  const counts = (...calls: object[]) =>
    Promise.all(calls.map(async (args) => (await run("search_models", args)).count));
  expect(await counts({ q: "齿轮" }, { limit: 500 }, { limit: -5 }, { limit: "3 or so" })).toEqual([20, 100, 20, 3]);
  expect(await counts({ tags: ["part", "Blue"] }, { tags: "BLUE" }, { q: "()" })).toEqual([1, 1, 0]);
});

test("an edit takes the asset from its collection to another one, and out of no further one", () => {
  const { db, run, events } = openTools();
  db.exec("INSERT INTO collections (id, name) VALUES ('three', 'Home')");
  addAsset(db, { id: "a", collectionId: "one" });
  db.exec("INSERT INTO model_collections (modelId, collectionId) VALUES ('a', 'one'), ('a', 'two')");
  expect(run("update_model", { id: "a", collectionId: "three", rating: 9 })).toMatchObject({ rating: 5, version: 2 });
  const memberships = db.prepare("SELECT collectionId FROM model_collections ORDER BY 1").pluck().all();
  expect(memberships).toEqual(["three", "two"]);
  expect(run("update_model", { id: "a" })).toMatchObject({ version: 2 });
  expect(events).toHaveLength(1);

  expect(() => run("update_model", { id: "a", collectionId: "Home", rating: 1 })).toThrow("No collection has the id");
  expect(run("get_model", { id: "a" })).toMatchObject({ collectionId: "three", rating: 5 });
  for (const collectionId of [null, ""]) {
    expect(run("update_model", { id: "a", collectionId })).toMatchObject({ collectionId: null });
  }
});

test("a single tag may come as a text, and takes the place of the others only then", () => {
  const { db, run } = openTools();
  addAsset(db, { id: "a", tags: ["Old", "Toy"] });
  expect(run("update_model", { id: "a", tags: "Gift" }).tags).toEqual(["Gift"]);
  expect(run("update_model", { id: "a", tags: [] }).tags).toEqual([]);
});

test("the assistant is named as the one that did it, and the audit trail says who had it done", () => {
  const { db, emitEvent: _, ...library } = openAssetLibrary();
  const actors: unknown[] = [];
  const tools = createBuiltinTools({ db, ...library, emitEvent: (_type, actor) => actors.push(actor) });
  addAsset(db, { id: "a" });
  tools.delete_model!.run({ id: "a" }, { type: "plugin", id: "tidier" });
  expect(actors).toEqual([{ type: "agent", id: "tidier" }]);
  expect(db.prepare("SELECT action, actorType, actor FROM audit_log").raw().all()).toEqual([
    ["DELETE", "plugin", "tidier"],
  ]);
});

test("an analysis is queued for the asset's file, again only when it is forced", () => {
  const tools = openTools();
  const { db, run, previews } = tools;
  const filePath = addWithFile(tools, "a", "done");
  expect(run("asset.analyze", { assetId: "a" })).toEqual({ ok: true, jobId: null, status: "done", skipped: true });
  expect(run("asset.analyze", { id: "a", force: true })).toEqual({
    ok: true,
    jobId: 1,
    status: "pending",
    enqueued: true,
  });
  const payload = db.prepare<[], string>("SELECT payload FROM job_queue").pluck().get()!;
  expect(JSON.parse(payload)).toMatchObject({ modelId: "a", filePath, filename: "Part.3mf" });
  expect(run("asset.preview", { modelId: "a" })).toEqual({ ok: true, status: "scheduled", filePath });
  expect(previews).toMatchObject([{ modelId: "a", filePath }]);
  addAsset(db, { id: "b" });
  const refusal = { ok: false, error: "No local file found for asset" };
  expect([run("asset.analyze", { id: "b" }), run("asset.analyze", { id: "a", force: true, fileId: "?" })]).toEqual([
    refusal,
    refusal,
  ]);
});

test("a relation is stored once, between assets that are there", () => {
  const { db, run } = openTools();
  for (const id of ["a", "b"]) addAsset(db, { id });
  addAsset(db, { id: "c", deleted: true });
  const add = (target: string, more = {}) =>
    run("asset.relations.add", { sourceId: "a", targetAssetId: target, relation: "uses", ...more });
  add("b");
  expect(add("b", { confidence: 0.5, provenance: { by: "eye" } })).toMatchObject({
    ok: true,
    edge: { confidence: 0.5, provenance: { by: "eye" } },
  });
  expect(add("c")).toEqual({ ok: false, error: 'Target asset "c" not found' });
  expect(add("b", { relation: "likes" }).error).toMatch(/^Unknown relation "likes"\. Valid: duplicate_of, /);
  const edges = (args: object) => run("asset.relations.list", { assetId: "b", ...args }).edges.length;
  expect([edges({}), edges({ direction: "in" }), edges({ direction: "source" }), edges({ relation: "x" })]).toEqual([
    1, 1, 0, 0,
  ]);
});

test("assets leave the inbox for the library, or out of sight", async () => {
  const { db, run, events } = openTools();
  for (const id of ["a", "b"]) addAsset(db, { id, tags: ["New"], inboxStatus: "inbox" });
  expect(run("asset.inbox.archive", { assetId: "a" })).toEqual({ ok: true, previous: "inbox", current: "active" });
  expect(run("asset.inbox.ignore", { id: "b" })).toEqual({ ok: true, previous: "inbox", current: "ignored" });
  expect(run("asset.inbox.ignore")).toEqual({ ok: false, error: "assetId required" });
  const list = (args: object) => run("asset.inbox.list", args);
  expect(await list({ status: "archived" })).toEqual({ assets: [], status: "inbox", total: 0 });
  expect((await list({ status: "ignored" })).assets).toMatchObject([{ id: "b", tags: ["New"] }]);
  expect(events[0]).toEqual(["asset.inbox.updated", { id: "a", status: "active" }]);
});

const types: [args: object, answer: object][] = [
  [{ filename: "README" }, { fileType: "readme", assetType: "other" }],
  [
    { files: ["a.png", { name: "b.stl" }] },
    { assetType: "3d_model", files: [{ filename: "a.png" }, { fileType: "stl" }] },
  ],
  [{ assetId: "a" }, { assetType: "image", detectedAssetType: null, detectedMimeType: null }],
  [{}, { ok: false, error: "Provide filename, files[], or assetId" }],
];
for (const [args, answer] of types) {
  test(`the type of ${JSON.stringify(args)} is told`, () => {
    const { db, run } = openTools();
    addAsset(db, { id: "a", assetType: "image" });
    expect(run("asset.type.detect", args)).toMatchObject(answer);
  });
}

test("figures and equal names leave out the trash", async () => {
  const { db, run } = openTools();
  for (const [id, name] of Object.entries({ a: "Vase", b: "VASE", c: "Lamp", d: "lamp" })) addAsset(db, { id, name });
  db.exec("UPDATE models SET deleted = 1 WHERE id = 'd'");
  expect((await run("find_duplicates")).duplicates).toMatchObject([{ n: 2 }]);
  db.exec("UPDATE models SET storageMode = 'index' WHERE id = 'b'"); // from where the other was copied
  expect((await run("find_duplicates")).duplicates).toEqual([]);
  expect(await run("get_stats")).toEqual({
    total: 3,
    withFiles: 0,
    byType: [{ assetType: "3d_model", n: 3 }],
    bySource: [{ source: "local", n: 3 }],
  });
});
