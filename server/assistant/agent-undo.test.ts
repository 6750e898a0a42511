import { expect, test } from "vitest";
import { openAssetLibrary } from "../../testing/asset-library.ts";
import { addAsset } from "../../testing/assets.ts";
import { editAsset } from "../assets/asset-edit.ts";
import { trashAsset } from "../assets/trash/asset-trashing.ts";
import { clearCollectionMembership } from "../db/collection-membership.ts";
import { undoAuditEntry } from "./agent-undo.ts";

const user = { type: "user", id: "local" };

/** An asset "a" whose own collection is "one", and which is in "two" as well. */
function openUndo() {
  const library = openAssetLibrary();
  const { db, getModelById } = library;
  db.exec("INSERT INTO collections (id, name) VALUES ('one', 'One'), ('two', 'Two'), ('three', 'Three')");
  addAsset(db, { id: "a", name: "Dragon", tags: ["Toy"], collectionId: "one" });
  db.exec("INSERT INTO model_collections (modelId, collectionId) VALUES ('a', 'two')");
  const asset = () => getModelById("a")!;
  return {
    library,
    asset,
    memberships: () => db.prepare("SELECT collectionId FROM model_collections ORDER BY 1").pluck().all(),
    edit: (patch: Parameters<typeof editAsset>[2]) =>
      editAsset(library, asset(), patch, user, { keepsOtherCollections: true }),
    trash: () => trashAsset(library, asset(), user),
    /** Answers the id of the new entry in the audit trail. */
    note(action: string, before?: object, after?: object, resource = "models") {
      library.auditLog(user, action, resource, "a", before, after);
      return newestEntry();
    },
    undo: (id = newestEntry()) => undoAuditEntry(library, id, user),
  };

  function newestEntry(): string {
    return String(db.prepare("SELECT max(id) FROM audit_log").pluck().get());
  }
}

test("only what an update has changed goes back, and what was changed since then stays", () => {
  const { edit, undo, asset, memberships } = openUndo();
  edit({ name: "Wyvern", tags: ["Gift"], collectionId: "three", isFavorite: true });
  expect(memberships()).toEqual(["three", "two"]);
  edit({ notes: "Printed well", rating: 5 });
  expect(undo("1")).toMatchObject({ ok: true, auditId: "1", sourceAction: "UPDATE", model: { name: "Dragon" } });
  const notes = "Printed well";
  expect(asset()).toMatchObject({ name: "Dragon", tags: ["Toy"], isFavorite: false, notes, rating: 5, version: 4 });
  expect(memberships()).toEqual(["one", "two"]);
});

test("a deleted asset comes back as it was, but into no collection that is gone", () => {
  const { library, trash, undo, asset, memberships } = openUndo();
  const before = asset();
  trash();
  undo();
  expect(asset()).toEqual({ ...before, version: 3 });
  expect(memberships()).toEqual(["one", "two"]);
  trash();
  clearCollectionMembership(library.db, "one");
  undo();
  expect(asset()).toMatchObject({ deleted: false, collectionId: null });
  expect(memberships()).toEqual(["two"]);
});

test("a deletion of which only the name was kept leaves the tags alone", () => {
  const { trash, note, undo, asset } = openUndo();
  trash();
  undo(note("DELETE", { id: "a", name: "Dragon" }, { reason: "unfinished" }));
  expect(asset()).toMatchObject({ deleted: false, tags: ["Toy"], collectionId: "one" });
});

test("a change is undone once, and the undo itself not at all", () => {
  const { note, undo, asset } = openUndo();
  const created = note("CREATE", undefined, asset());
  undo(created);
  expect(asset().deleted).toBe(true);
  expect(() => undo(created)).toThrow("This audit record has already been undone.");
  expect(() => undo()).toThrow("This action does not have a supported local undo operation.");
});

type Steps = ReturnType<typeof openUndo>;
const refused: [what: string, message: string, prepare: (steps: Steps) => string][] = [
  ["an entry that doesn't exist", "Audit record not found", () => "99"],
  [
    "an upload, which changed the files only",
    "Update has no reversible fields.",
    ({ note, asset }) => note("UPDATE", asset(), { ...asset(), files: [{ name: "a.stl" }] }),
  ],
  [
    "a change without a record of before",
    "Update audit record has no restorable snapshot.",
    ({ note }) => note("UPDATE"),
  ],
  [
    "a change of an asset in the trash",
    "Model is missing or deleted.",
    ({ edit, trash }) => {
      edit({ rating: 1 });
      trash();
      return "1";
    },
  ],
  [
    "a deletion that was taken back by other means",
    "Deleted model is already restored or missing.",
    ({ note, asset }) => note("DELETE", asset()),
  ],
  [
    "a change of a collection",
    "This action does not have a supported local undo operation.",
    ({ note }) => note("UPDATE", { name: "One" }, { name: "1" }, "collections"),
  ],
];
for (const [what, message, prepare] of refused) {
  test(`${what} can't be undone`, () => {
    const steps = openUndo();
    const entry = prepare(steps);
    const before = steps.asset();
    expect(() => steps.undo(entry)).toThrow(message);
    expect(steps.asset()).toEqual(before);
  });
}
