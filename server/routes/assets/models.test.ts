import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Readable } from "node:stream";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { openOutsideWorld } from "../../../testing/outside-world.ts";
import { png } from "../../../testing/samples.ts";
import { serve } from "../../../testing/served-app.ts";
import { registerAssetContract } from "./asset-contract.ts";
import { registerModelOrderRoutes } from "./model-order.ts";
import { registerModelUseRoutes } from "./model-use.ts";
import { registerModelRoutes } from "./models.ts";

async function startAssets(headers?: Record<string, string>) {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => {
    registerAssetContract(app);
    registerModelOrderRoutes(app, library);
    registerModelRoutes(app, library);
    registerModelUseRoutes(app, library);
  }, headers);
  const sidecarOf = (id: string) => JSON.parse(readFileSync(join(library.DIRS.metadata, `${id}.json`), "utf8"));
  return { ...library, ask, sidecarOf };
}

test("an edit changes the allowed fields and tells everybody once", async () => {
  const { db, ask, events, sidecarOf } = await startAssets({ "X-Actor-Type": "plugin", "X-Actor-Id": "tidier" });
  addAsset(db, { id: "a", name: "Old", tags: ["x"], collectionId: "old", deleted: true });
  const patch = { tags: ["Red", "red", "Big"], name: "New", collectionId: "new", isFavorite: true, files: ["evil"] };

  const edited = await ask("PATCH /api/models/a", patch);
  expect(edited).toMatchObject({ status: 200, body: { name: "New", tags: patch.tags, version: 2, files: [] } });
  expect(edited.body).toMatchObject({ collectionId: "new", isFavorite: true, deleted: true });
  expect(edited.headers.get("X-Plivora-Asset-Contract")).toBe("plivora.asset.v1");
  expect(events).toEqual([["model.updated", { id: "a", fields: ["name", "tags", "collectionId", "isFavorite"] }]]);
  expect(db.prepare("SELECT tag FROM model_tags ORDER BY tag").pluck().all()).toEqual(["big", "red"]);
  expect(db.prepare("SELECT collectionId FROM model_collections").pluck().all()).toEqual(["new"]);
  expect(db.prepare("SELECT actor, action FROM audit_log").all()).toEqual([{ actor: "tidier", action: "UPDATE" }]);
  expect(db.prepare("SELECT operation, plugin_id FROM plugin_asset_audit").all()).toEqual([
    { operation: "UPDATE_MODEL", plugin_id: "tidier" },
  ]);
  expect(sidecarOf("a")).toMatchObject({ name: "New", version: 2 });
});

const tagEdits = [
  {
    what: "a tag that was added meanwhile stays",
    current: ["Old", "new"],
    tags: ["Old", "mine"],
    left: "Old new mine",
  },
  { what: "a tag that was removed meanwhile stays away", current: ["b"], tags: ["Old", "b", "c"], left: "b c" },
  { what: "a removed tag goes in any letter case", current: ["OLD", "new"], tags: ["b"], left: "new" },
  {
    what: "a tag that both have added is there once",
    current: ["Old", "b", "New"],
    tags: ["Old", "new"],
    left: "Old New",
  },
  { what: "a tag can get other letters", current: ["Old", "b"], tags: ["OLD", "b"], left: "b OLD" },
  {
    what: "one of two that differ in letter case only can go",
    former: ["Old", "old"],
    current: ["Old", "old", "new"],
    tags: ["old"],
    left: "old new",
  },
];
for (const { what, former = ["Old", "b"], current, tags, left } of tagEdits) {
  test(`of two who change tags, ${what}`, async () => {
    const { db, ask } = await startAssets();
    addAsset(db, { id: "a", tags: current });
    const edited = await ask("PATCH /api/models/a", { tags, formerTags: former });
    expect(edited.body.tags.join(" ")).toBe(left);
  });
}

test("a product is answered in its normal form, which takes its time from what is stored", async () => {
  const { db, ask } = await startAssets();
  const stored = { copy: "A lamp", price: "12.50", tags: "a;b" };
  addAsset(db, {
    id: "a",
    name: "Lamp",
    source: "productpack",
    addedAt: "2026-01-01T00:00:00.000Z",
    properties: stored,
  });
  expect((await ask("GET /api/models/a")).body).toMatchObject({
    assetType: "product",
    properties: {
      packageId: "a",
      title: "Lamp",
      description: "A lamp",
      price: 12.5,
      tags: ["a", "b"],
      updatedAt: "2026-01-01T00:00:00.000Z",
    },
  });
});

test("an edit that changes nothing, or can't be stored, leaves no trace", async () => {
  const { db, ask, events } = await startAssets();
  addAsset(db, { id: "a", tags: ["x"] });
  expect(await ask("PATCH /api/models/a", { fileHash: "evil" })).toMatchObject({ status: 200, body: { version: 1 } });
  expect((await ask("PATCH /api/models/a", { name: null, tags: [] })).status).toBe(500);
  expect((await ask("PATCH /api/models/b", { name: "b" })).status).toBe(404);
  expect((await ask("GET /api/models/a")).body).toMatchObject({ name: "a", tags: ["x"], version: 1 });
  expect(events).toEqual([]);
});

test("the size on the disk follows what other programs save and remove", async () => {
  const { db, DIRS, ask } = await startAssets();
  const files = ["saved.3mf", "gone.stl"].map((name) => ({ name, localName: name, size: 7, downloaded: true }));
  addAsset(db, { id: "a", folder: "Boat", files, totalSizeBytes: 14 });
  putFile(join(DIRS.downloads, "Boat", "saved.3mf"), "x".repeat(1000));
  expect((await ask("GET /api/models/a/size-on-disk")).body).toEqual({ bytes: 1000 });
});

test("a trashed asset is out of sight, and only its own pending jobs are cancelled", async () => {
  const { db, ask, events, sidecarOf } = await startAssets();
  addAsset(db, { id: "a", name: "Dragon", tags: ["x"] });
  const addJob = db.prepare("INSERT INTO job_queue (type, modelId, status, payload) VALUES (?, ?, ?, ?)");
  addJob.run("own", "a", "pending", "not JSON");
  addJob.run("in payload", null, "pending", '{"modelId":"a"}');
  addJob.run("running", "a", "processing", null);
  addJob.run("of another", "b", "pending", '{"modelId":"b","similarTo":"a"}');

  expect(await ask("DELETE /api/models/a")).toMatchObject({ status: 200, body: { success: true } });
  expect(db.prepare("SELECT type FROM job_queue WHERE status = 'cancelled'").pluck().all()).toEqual([
    "own",
    "in payload",
  ]);
  expect(await ask("GET /api/models/a")).toMatchObject({ status: 404, body: { error: "not found" } });
  expect(await ask("DELETE /api/models/a")).toMatchObject({ status: 404, body: { error: "Not found" } });
  expect(events).toEqual([["model.deleted", { id: "a", name: "Dragon" }]]);
  expect(sidecarOf("a")).toMatchObject({ deleted: true, version: 2 });
  expect(db.prepare("SELECT COUNT(*) FROM model_tags").pluck().get()).toBe(1);
});

test("an asset is made without its file, with the cover that was given", async () => {
  const { ask, DIRS, events, sidecarOf } = await startAssets();
  const picture = png();
  const coverDataUrl = `data:image/svg+xml;base64,${picture.toString("base64")}`;
  const fileUrl = "https://example.com/files/dragon%20head.stl?key=1";
  const { status, body } = await ask("POST /api/models", { coverDataUrl, fileUrl, tags: ["Big", 3], modelId: 77 });
  expect({ status, body }).toMatchObject({
    status: 201,
    body: { name: "Unnamed Model", source: "local", modelId: "77", tags: ["Big", "3"], hasDownloads: 0 },
  });
  expect(body.files).toEqual([
    { name: "dragon%20head.stl", url: fileUrl, downloaded: false, localName: null, size: 0 },
  ]);
  expect(readFileSync(join(DIRS.covers, `${body.id}.png`))).toEqual(picture);
  expect(events).toEqual([["model.created", { id: body.id, name: "Unnamed Model", source: "local" }]]);
  expect(sidecarOf(body.id)).toMatchObject({ code: body.code, cover: `${body.id}.png` });
  expect((await ask(`GET /api/models/${body.id}`)).body.tags).toEqual(["3", "big"]);
});

test("an asset is made with all that a client of the described interface sends", async () => {
  const { ask } = await startAssets();
  const { id } = (await ask("POST /api/models", { name: "Lamp", notes: "bright", rating: 4.5, source: "agent" })).body;
  const made = (await ask(`GET /api/models/${id}`)).body;
  expect(made).toMatchObject({ name: "Lamp", notes: "bright", rating: 4.5, source: "agent" });
});

test("a cover is fetched from its address; without one the asset is made all the same", async () => {
  const { ask, DIRS } = await startAssets();
  const site = (await openOutsideWorld()).host("photos.example");
  site.get("/a.b/:name", (_req, res) => void res.send("picture"));
  site.get("/endless.png", (_req, res) => {
    const piece = Buffer.alloc(1024 * 1024);
    Readable.from(Array(200).fill(piece)).pipe(res);
  });
  site.get("/inside.png", (_req, res) => res.redirect(`${home}/a.png`));
  const home = await serve((_req, res) => void res.end("secret"));
  const address = "http://photos.example";
  const coverOf = async (coverUrl: string) => (await ask("POST /api/models", { coverUrl })).body;
  const fetched = await coverOf(`${address}/a.b/photo.webp!small`);
  expect(fetched.cover).toBe(`${fetched.id}.webp`);
  expect(readFileSync(join(DIRS.covers, fetched.cover), "utf8")).toBe("picture");
  for (const missing of [
    `${address}/gone.png`,
    `${address}/endless.png`,
    `${address}/inside.png`,
    `${home}/a.png`,
    "no address",
  ])
    expect((await coverOf(missing)).cover).toBeNull();
});

test("a use is counted without changing the asset", async () => {
  const { db, ask } = await startAssets();
  addAsset(db, { id: "a" });
  for (const id of ["a", "a", "gone"]) {
    expect((await ask(`POST /api/models/${id}/touch`)).body).toEqual({ ok: true });
  }
  expect((await ask("GET /api/models/a")).body).toMatchObject({ accessCount: 2, version: 1 });
});
