import { expect, test } from "vitest";
import { addAsset } from "../../testing/assets.ts";
import { openTestLibrary } from "../../testing/library.ts";
import { clearCollectionMembership, movePrimaryCollection } from "./collection-membership.ts";

function openLibraryWithCollections() {
  const db = openTestLibrary();
  db.exec("INSERT INTO collections (id, name) VALUES ('one', 'One'), ('two', 'Two')");
  for (const id of ["a", "b"]) addAsset(db, { id, collectionId: "one" });
  addAsset(db, { id: "c", collectionId: "two" });
  db.exec("INSERT INTO model_collections (modelId, collectionId) VALUES ('c', 'one')");
  const memberships = () =>
    db.prepare("SELECT modelId || ' in ' || collectionId FROM model_collections ORDER BY 1").pluck().all();
  const asset = (id: string) => db.prepare("SELECT collectionId, version FROM models WHERE id = ?").get(id);
  return { db, memberships, asset };
}

test("a deleted collection leaves no trace in its assets, which are all named", () => {
  const { db, memberships, asset } = openLibraryWithCollections();
  expect(clearCollectionMembership(db, "one").map(({ id }) => id)).toEqual(["a", "b", "c"]);
  expect(memberships()).toEqual(["c in two"]);
  expect(asset("a")).toEqual({ collectionId: null, version: 1 });
  expect(asset("c")).toEqual({ collectionId: "two", version: 1 });
});

test("an asset that is moved to where it is keeps the time at which it came there", () => {
  const { db } = openLibraryWithCollections();
  db.exec("UPDATE model_collections SET addedAt = '2026-01-01'");
  movePrimaryCollection(db, "a", "one");
  expect(db.prepare("SELECT addedAt FROM model_collections WHERE modelId = 'a'").pluck().all()).toEqual(["2026-01-01"]);
});

test("a move takes the old membership away and keeps the others", () => {
  const { db, memberships, asset } = openLibraryWithCollections();
  expect(movePrimaryCollection(db, "c", "two")).toBe(1);
  expect(asset("c")).toEqual({ collectionId: "two", version: 2 });
  expect(movePrimaryCollection(db, "c", null)).toBe(1);
  expect(movePrimaryCollection(db, "missing", "one")).toBe(0);
  expect(memberships()).toEqual(["a in one", "b in one", "c in one"]);
});
