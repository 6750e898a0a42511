import type { Database } from "better-sqlite3";

/** Deletes a collection with all its memberships and names the assets that were in it. */
export function clearCollectionMembership(db: Database, id: string): { id: string }[] {
  return db
    .transaction(() => {
      const members = db
        .prepare<{ id: string }, { id: string }>(`
        SELECT id FROM models WHERE collectionId = @id
        UNION
        SELECT modelId FROM model_collections WHERE collectionId = @id
      `)
        .all({ id });
      db.prepare("DELETE FROM collections WHERE id = ?").run(id);
      db.prepare("UPDATE models SET collectionId = NULL WHERE collectionId = ?").run(id);
      db.prepare("DELETE FROM model_collections WHERE collectionId = ?").run(id);
      return members;
    })
    .immediate();
}

/** Moves an asset to another primary collection, or to none; returns how many assets it changed. */
export function movePrimaryCollection(db: Database, id: string, collectionId: string | null): 0 | 1 {
  const asset = db
    .prepare<[string], { collectionId: string | null }>("SELECT collectionId FROM models WHERE id = ?")
    .get(id);
  if (!asset) return 0;
  db.prepare("UPDATE models SET collectionId = ?, version = version + 1 WHERE id = ?").run(collectionId, id);
  moveMembership(db, id, { from: asset.collectionId, to: collectionId });
  return 1;
}

/** Has an asset's memberships follow its primary collection. The asset stays in all its other collections. */
export function moveMembership(
  db: Database,
  id: string,
  { from, to }: { from: string | null; to: string | null },
): void {
  if (from && from !== to) {
    db.prepare("DELETE FROM model_collections WHERE modelId = ? AND collectionId = ?").run(id, from);
  }
  if (to) db.prepare("INSERT OR IGNORE INTO model_collections (modelId, collectionId) VALUES (?, ?)").run(id, to);
}
