/*
 * Stores the collections of the library and reports each change to them. Every change follows one
 * path: the row is written first, then recordAssetChange gets the states before and after for the
 * audit trail and the event. Rules are JSON text in the table and are parsed on the way to most
 * callers. Edits and deletions start from a row that the caller has looked up, and an edit writes
 * the parent it is given, so findParentObstacle has to be asked beforehand.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { tryParse } from "../../db/asset-record.ts";
import { clearCollectionMembership } from "../../db/collection-membership.ts";
import { type ChangeServices, recordAssetChange, writeManySidecars } from "../asset-change.ts";

/** A row of `collections`, as the changes are noted in the audit trail. */
interface CollectionRow {
  id: string;
  name: string;
  icon: string | null;
  color: string | null;
  sortOrder: number | null;
  createdAt: string | null;
  type: string | null;
  /** JSON text. */
  rules: string | null;
  parentId: string | null;
  pinned: number | null;
}

interface NewCollection {
  name: string;
  color?: string;
  parentId?: string;
  type?: string;
  rules?: unknown[];
}

/** The fields that are given are written, a null too. */
type CollectionChange = Partial<Record<"name" | "color" | "parentId", unknown>> & {
  rules?: unknown[];
  pinned?: boolean;
};

type Library = ChangeServices & { db: Database };

const USUAL_COLOR = "#6b6f82";
/**
 * Ends the walk up the parents even if the stored ones already form a circle that the moved
 * collection isn't part of.
 */
const MAX_PARENTS = 100;

/**
 * SQLite sorts NULL lowest: within the pinned and the other collections, those without a sortOrder
 * come before the arranged ones, by name.
 */
export function listCollections(db: Database) {
  return db
    .prepare<[], CollectionRow>("SELECT * FROM collections ORDER BY pinned DESC, sortOrder, name")
    .all()
    .map(withParsedRules);
}

/** Every collection as it is stored. */
export function listCollectionRows(db: Database): CollectionRow[] {
  return db.prepare<[], CollectionRow>("SELECT * FROM collections ORDER BY name").all();
}

export function findCollection(db: Database, id: string): CollectionRow | undefined {
  return db.prepare<[string], CollectionRow>("SELECT * FROM collections WHERE id = ?").get(id);
}

/**
 * An empty parentId becomes null, which means the top level. The answer carries the rules as a
 * list, while the table and the audit trail get them as text.
 */
export function createCollection(library: Library, wanted: NewCollection, actor?: EventActor) {
  const collection = {
    id: randomUUID(),
    name: wanted.name,
    color: wanted.color ?? USUAL_COLOR,
    parentId: wanted.parentId || null,
    type: wanted.type ?? "normal",
    rules: wanted.rules ?? [],
    createdAt: new Date().toISOString(),
  };
  const row = { ...collection, rules: JSON.stringify(collection.rules) };
  library.db
    .prepare(`
      INSERT INTO collections (id, name, color, parentId, type, rules, createdAt)
      VALUES (@id, @name, @color, @parentId, @type, @rules, @createdAt)
    `)
    .run(row);
  const { id, name, type } = collection;
  recordAssetChange(library, {
    actor,
    resource: "collections",
    id,
    after: row,
    audit: "CREATE",
    pluginAudit: { operation: "CREATE_COLLECTION", after: collection, metadata: { type } },
    event: { type: "collection.created", payload: { id, name } },
  });
  return collection;
}

/** Puts collections that stand beside each other into the order in which they are given. */
export function arrangeCollections(library: Library, ids: readonly unknown[], actor?: EventActor): void {
  const place = library.db.prepare("UPDATE collections SET sortOrder = ? WHERE id = ?");
  // One transaction, so a failure halfway leaves the former order. Positions start at 0: ["b",
  // "a"] gives b 0 and a 1. An id that no collection has changes nothing.
  library.db
    .transaction(() => {
      for (const [position, id] of ids.entries()) place.run(position, id);
    })
    .immediate();
  // No single collection is meant, so a fixed word stands in place of the id.
  recordAssetChange(library, {
    actor,
    resource: "collections",
    id: "reorder",
    after: { ids },
    audit: "UPDATE",
    event: { type: "collection.reordered", payload: { ids } },
  });
}

/** Why a collection can't get that parent; null when it can. Whether there is such a parent is left open. */
export function findParentObstacle(db: Database, id: string, parentId: unknown): string | null {
  if (parentId === id) return "A project cannot be its own parent";
  const parentOf = db.prepare<[unknown], string | null>("SELECT parentId FROM collections WHERE id = ?").pluck();
  let current = parentId;
  // Climbs from the wanted parent to the top. If A is to go into C, and C lies in B and B in A,
  // the walk meets C, B and then A: a cycle. It ends without an obstacle at a null parent or at an
  // id that has no row.
  for (let steps = 0; current && steps < MAX_PARENTS; steps++) {
    if (current === id) return "That would create a cycle";
    current = parentOf.get(current);
  }
  return null;
}

export function editCollection(library: Library, before: CollectionRow, change: CollectionChange, actor?: EventActor) {
  const { db } = library;
  const { id } = before;
  writeFields(db, id, change);
  // Read again rather than merged from the change, so that the audit trail and the answer show
  // what the table holds. The row must still exist here.
  const after = findCollection(db, id)!;
  recordAssetChange(library, {
    actor,
    resource: "collections",
    id,
    before,
    after,
    audit: "UPDATE",
    pluginAudit: { operation: "UPDATE_COLLECTION" },
    event: { type: "collection.updated", payload: { id } },
  });
  return withParsedRules(after);
}

/** Deletes a collection. Its assets only leave it, and the collections in it keep their parent's id. */
export async function deleteCollection(library: Library, before: CollectionRow, actor?: EventActor): Promise<void> {
  const { id, name } = before;
  // The members are needed after the deletion: their sidecars are rewritten last, once the change
  // has been recorded.
  const members = clearCollectionMembership(library.db, id);
  recordAssetChange(library, {
    actor,
    resource: "collections",
    id,
    before,
    audit: "DELETE",
    pluginAudit: { operation: "DELETE_COLLECTION" },
    event: { type: "collection.deleted", payload: { id, name } },
  });
  await writeManySidecars(
    library,
    members.map((member) => member.id),
  );
}

function withParsedRules(row: CollectionRow) {
  return { ...row, rules: tryParse<unknown>(row.rules, []) };
}

function writeFields(db: Database, id: string, change: CollectionChange): void {
  const values = {
    name: change.name,
    color: change.color,
    rules: change.rules && JSON.stringify(change.rules),
    pinned: change.pinned === undefined ? undefined : Number(change.pinned),
    parentId: change.parentId === undefined ? undefined : change.parentId || null,
  };
  const given = Object.entries(values).filter(([, value]) => value !== undefined);
  // Without this, an empty change would make an UPDATE with nothing after SET, which is a syntax
  // error.
  if (given.length === 0) return;
  const assignments = given.map(([field]) => `${field} = @${field}`);
  db.prepare(`UPDATE collections SET ${assignments.join(", ")} WHERE id = @id`).run({ ...values, id });
}
