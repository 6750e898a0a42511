import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { registerCollectionRoutes } from "./collections.ts";

async function startCollections() {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => registerCollectionRoutes(app, library));
  const create = async (name: string, more = {}): Promise<string> =>
    (await ask("POST /api/collections", { name, ...more })).body.id;
  const namesInOrder = async () =>
    (await ask("GET /api/collections")).body.map(({ name }: { name: string }) => name).join(" ");
  return { ...library, ask, create, namesInOrder };
}

test("a collection is made, listed, changed and deleted", async () => {
  const { db, ask, events } = await startCollections();
  const rules = [{ field: "tag", op: "has", value: "red" }];
  const created = await ask("POST /api/collections", { name: "Red", type: "smart", rules });
  const { id } = created.body;
  expect(created.body).toEqual({
    id,
    name: "Red",
    color: "#6b6f82",
    parentId: null,
    type: "smart",
    rules,
    createdAt: expect.any(String),
  });
  expect((await ask("GET /api/collections")).body).toEqual([{ ...created.body, icon: "📁", sortOrder: 0, pinned: 0 }]);

  const change = { name: "Blue", pinned: "yes", type: "normal", rules: null };
  expect((await ask(`PATCH /api/collections/${id}`, change)).body).toMatchObject({
    name: "Blue",
    pinned: 1,
    type: "smart",
    rules: [],
  });
  expect(await ask(`PATCH /api/collections/${id}`, {})).toMatchObject({ status: 200, body: { name: "Blue" } });
  expect((await ask(`PATCH /api/collections/${id}`, { name: null })).status).toBe(500);
  expect((await ask(`DELETE /api/collections/${id}`)).body).toEqual({ success: true });
  expect(events).toEqual([
    ["collection.created", { id, name: "Red" }],
    ["collection.updated", { id }],
    ["collection.updated", { id }],
    ["collection.deleted", { id, name: "Blue" }],
  ]);
  expect(db.prepare("SELECT action FROM audit_log ORDER BY id").pluck().all()).toEqual([
    "CREATE",
    "UPDATE",
    "UPDATE",
    "DELETE",
  ]);
  for (const [request, status, error] of [
    [`PATCH /api/collections/${id}`, 404, "Not found"],
    [`DELETE /api/collections/${id}`, 404, "Not found"],
    ["POST /api/collections", 400, "name required"],
    ["POST /api/collections/reorder", 400, "ids required"],
  ] as const) {
    expect(await ask(request, request.startsWith("DELETE") ? undefined : {})).toMatchObject({
      status,
      body: { error },
    });
  }
});

test("collections stand in the user's order, pinned ones first", async () => {
  const { ask, create, namesInOrder } = await startCollections();
  const [a, b, c] = [await create("a"), await create("b"), await create("c")];
  await ask("POST /api/collections/reorder", { ids: [c, "gone", b, a] });
  expect(await namesInOrder()).toBe("c b a");
  await ask(`PATCH /api/collections/${a}`, { pinned: true });
  expect(await namesInOrder()).toBe("a c b");
});

test("a collection never comes to lie in itself", async () => {
  const { ask, create } = await startCollections();
  const top = await create("top");
  const middle = await create("middle", { parentId: top });
  const low = await create("low", { parentId: middle });
  const move = async (id: string, parentId: string | null) =>
    (await ask(`PATCH /api/collections/${id}`, { parentId })).body;
  expect(await move(top, top)).toEqual({ error: "A project cannot be its own parent" });
  expect(await move(top, low)).toEqual({ error: "That would create a cycle" });
  expect(await move(low, top)).toMatchObject({ parentId: top });
  expect(await move(low, "unknown")).toMatchObject({ parentId: "unknown" });
  expect(await move(low, "")).toMatchObject({ parentId: null });
});

test("the assets of a deleted collection only leave it", async () => {
  const { db, DIRS, ask, create, getModelById } = await startCollections();
  const collectionId = await create("project");
  const child = await create("child", { parentId: collectionId });
  addAsset(db, { id: "live", collectionId });
  addAsset(db, { id: "trashed", collectionId, deleted: true });
  await ask(`DELETE /api/collections/${collectionId}`);
  for (const id of ["live", "trashed"]) {
    expect(getModelById(id)).toMatchObject({ collectionId: null, version: 1 });
    expect(JSON.parse(readFileSync(join(DIRS.metadata, `${id}.json`), "utf8")).collectionId).toBeNull();
  }
  expect((await ask("GET /api/collections")).body).toMatchObject([{ id: child, parentId: collectionId }]);
});
