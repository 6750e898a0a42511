import { existsSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { openAssetLibrary, serveToCaller } from "../../../testing/asset-library.ts";
import { addAsset } from "../../../testing/assets.ts";
import { putFile } from "../../../testing/folders.ts";
import { registerBatchRoutes } from "./batch.ts";

async function startBatch(headers?: Record<string, string>) {
  const library = openAssetLibrary();
  const ask = await serveToCaller((app) => registerBatchRoutes(app, library), headers);
  const change = async (action: string, ids: unknown[], more = {}) =>
    (await ask("POST /api/batch", { action, ids, ...more })).body;
  const sidecarOf = (id: string) => JSON.parse(readFileSync(join(library.DIRS.metadata, `${id}.json`), "utf8"));
  return { ...library, ask, change, sidecarOf };
}

test("a selection is trashed, and what lay in the trash stays as it was", async () => {
  const { db, change, getModelById, sidecarOf, events } = await startBatch({ "X-Actor-Type": "plugin" });
  const deletedAt = "2026-01-01T00:00:00.000Z";
  addAsset(db, { id: "a" });
  addAsset(db, { id: "b", deleted: true, deletedAt });
  const ids = ["a", "a", "b", "gone"];
  expect(await change("delete", ids)).toEqual({ success: true, count: 1 });
  expect(getModelById("a")).toMatchObject({ deleted: true, version: 2 });
  expect(getModelById("b")).toMatchObject({ deletedAt, version: 1 });
  expect(sidecarOf("a").deleted).toBe(true);
  expect(events).toEqual([["model.batch_deleted", { ids, count: 1 }]]);
  expect(db.prepare("SELECT resource_id, operation FROM plugin_asset_audit").all()).toEqual(
    ids.map((resource_id) => ({ resource_id, operation: "BATCH_DELETE" })),
  );
});

test("only what lies in the trash is purged, and what can't be removed stays there", async () => {
  const { db, DIRS, change, events, getModelById } = await startBatch();
  const put = (id: string) => putFile(join(DIRS.downloads, id, "a.stl"));
  addAsset(db, { id: "live", folder: "live" });
  const files = [{ name: "a.stl", localName: "a.stl", downloaded: true }];
  for (const id of ["a", "b", "linked"]) addAsset(db, { id, folder: id, files, deleted: true });
  const paths = ["live", "a", "b", "linked"].map(put);
  symlinkSync("/etc", join(DIRS.downloads, "linked/etc"));
  expect(await change("purge", ["live", "a", "b", "linked"])).toEqual({ success: true, count: 2 });
  expect(paths.map(existsSync)).toEqual([true, false, false, true]);
  expect(["live", "a", "b", "linked"].map((id) => getModelById(id)?.deleted)).toEqual([
    false,
    undefined,
    undefined,
    true,
  ]);
  expect(events).toEqual([["model.batch_purged", { count: 2 }]]);
});

test("a selection moves to another collection, and out of it again", async () => {
  const { db, change, getModelById, events } = await startBatch();
  const memberships = () => db.prepare("SELECT modelId, collectionId FROM model_collections").all();
  addAsset(db, { id: "a", collectionId: "old" });
  db.prepare("INSERT INTO model_collections (modelId, collectionId) VALUES ('a', 'old')").run();
  expect(await change("move", ["a", "gone"], { collectionId: "new" })).toEqual({ success: true, count: 1 });
  expect(memberships()).toEqual([{ modelId: "a", collectionId: "new" }]);
  expect(await change("move", ["a"], { collectionId: "" })).toEqual({ success: true, count: 1 });
  expect(memberships()).toEqual([]);
  expect(getModelById("a")).toMatchObject({ collectionId: null, version: 3 });
  expect(events[0]).toEqual(["model.batch_moved", { ids: ["a", "gone"], collectionId: "new", count: 1 }]);
});

const edits = [
  { request: { addTags: ["b", "a", "b"] }, result: { tags: ["a", "b"] } },
  { request: { addTags: ["b"], removeTags: ["b", "a"] }, result: { tags: [] } },
  { request: { tags: ["b"], removeTags: ["b"] }, result: { tags: ["a", "b"] } },
  { request: { setRating: 9 }, result: { rating: 5, tags: ["a"], colorLabel: "red", notes: "old" } },
  { request: { setRating: "no number" }, result: { rating: 0 } },
  { request: { setRating: null, setColorLabel: null }, result: { rating: 3, colorLabel: null } },
  { request: { setColorLabel: "blue", appendNotes: "new" }, result: { colorLabel: "blue", notes: "old\nnew" } },
];
for (const { request, result } of edits) {
  test(`an edit by ${JSON.stringify(request)} leaves ${JSON.stringify(result)}`, async () => {
    const { db, change, getModelById } = await startBatch();
    addAsset(db, { id: "a", tags: ["a"], rating: 3, colorLabel: "red", notes: "old" });
    expect(await change("edit", ["a"], request)).toEqual({ success: true, count: 1 });
    expect(getModelById("a")).toMatchObject({ version: 2, ...result });
  });
}

test("a selection larger than a statement's parameters is changed as a whole", async () => {
  const { db, change } = await startBatch();
  const ids = Array.from({ length: 40_000 }, (_, number) => `asset-${number}`);
  addAsset(db, { id: "asset-39999" });
  for (const action of ["tag", "move", "delete", "purge"]) {
    expect(await change(action, ids, { addTags: ["x"] }), action).toEqual({ success: true, count: 1 });
  }
});

test("while the sidecars of a selection are written, others have their turn", async () => {
  const library = openAssetLibrary();
  const steps: string[] = [];
  const writeMetadata = ({ id }: { id: string }) => {
    steps.push(id);
    setImmediate(() => steps.push("somebody else"));
  };
  const ask = await serveToCaller((app) => registerBatchRoutes(app, { ...library, writeMetadata }));
  for (const id of ["a", "b"]) addAsset(library.db, { id });
  let clockMs = 0;
  vi.spyOn(performance, "now").mockImplementation(() => (clockMs += 1000)); // each sidecar takes long
  onTestFinished(() => void vi.restoreAllMocks());
  await ask("POST /api/batch", { action: "edit", ids: ["a", "b"], setRating: 4 });
  expect(steps.slice(0, 3)).toEqual(["a", "somebody else", "b"]);
});

test("a batch without assets or without a known action changes nothing", async () => {
  const { db, ask, getModelById } = await startBatch();
  addAsset(db, { id: "a" });
  for (const [request, error] of [
    [{ action: "nonsense" }, "ids required"],
    [{ action: "delete", ids: [] }, "ids required"],
    [{ action: "constructor", ids: ["a"] }, "Unknown batch action: constructor"],
    [{ ids: ["a"] }, "Unknown batch action: undefined"],
  ] as const) {
    expect(await ask("POST /api/batch", request)).toMatchObject({ status: 400, body: { error } });
  }
  expect(getModelById("a")!.version).toBe(1);
});
