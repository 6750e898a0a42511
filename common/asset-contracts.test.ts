/*
 * Pins how loose input is coerced into a patch, which keys are derived for an event's payload, and
 * what a stored row with a null or broken payload reads back as.
 */
import { expect, test } from "vitest";
import { normalizeModelPatch } from "./asset-contracts.ts";
import { normalizeAssetEventPayload, toPublicAssetEvent } from "./asset-events.ts";

test("a patch holds the editable fields alone, coerced and in their fixed order", () => {
  const wild = { status: "3.9", isFavorite: "false", rating: 7, tags: "a,b", deleted: 1, name: undefined };
  // Entries are compared as a list, so their order counts too. "3.9" is cut to 3, "false" is a
  // non-empty string and so true, 7 is clamped to 5, and the tags are no array and so become
  // empty.
  expect(Object.entries(normalizeModelPatch(wild))).toEqual([
    ["tags", []],
    ["rating", 5],
    ["status", 3],
    ["isFavorite", true],
  ]);
  expect(normalizeModelPatch({ rating: null, collectionId: "", name: 42, status: null })).toEqual({
    name: "42",
    collectionId: null,
    rating: null,
    status: 2,
  });
  expect(normalizeModelPatch(["name"])).toEqual({});
});

const events = [
  {
    type: "model.updated",
    payload: { id: "a", field: "cover", resource: "mine" },
    derived: { resource: "models", resourceId: "a", assetId: "a", changes: ["cover"] },
  },
  {
    type: "model.file_versioned",
    payload: { modelId: "a", fileId: "f" },
    derived: { resource: "model_files", resourceId: "f", assetId: "a", changes: [] },
  },
  {
    type: "collection.reordered",
    payload: { ids: ["x"] },
    derived: { resource: "collections", resourceId: null, assetId: null },
  },
  {
    type: "asset.inbox.updated",
    payload: "text",
    derived: { value: "text", resource: "models", assetId: null },
  },
];
for (const { type, payload, derived } of events) {
  test(`the payload of ${type} names its resource and its asset`, () => {
    // Only the listed keys are compared; the first event's own resource "mine" must give way to
    // the derived "models".
    expect(normalizeAssetEventPayload(type, payload)).toMatchObject(derived);
  });
}

test("a stored event reads back whole even when its payload is damaged", () => {
  const row = { id: 1, ts: "t", type: "model.created", actorType: null, actorId: "", expiresAt: null };
  expect(toPublicAssetEvent({ ...row, payload: null })).toMatchObject({
    actor: { type: "user", id: "local" },
    payload: {},
    data: {},
    eventVersion: 1,
    eventContract: "plivora.asset-events.v1",
  });
  // "{" is not valid JSON, so the payload is null, and job.done belongs to no asset family.
  expect(toPublicAssetEvent({ ...row, type: "job.done", payload: "{" })).toMatchObject({
    payload: null,
    eventContract: null,
  });
});
