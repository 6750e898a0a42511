import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { movePrimaryCollection } from "../../db/collection-membership.ts";
import { changeWithSpareRoom } from "../../db/spare-room.ts";
import { type ChangeServices, noteWork, recordAssetChange, writeManySidecars } from "../asset-change.ts";
import type { AssetServices } from "../asset-services.ts";
import { type PurgeLibrary, purgeAssets } from "../trash/asset-purge.ts";

export interface BatchRequest {
  action: string;
  /** As the caller gave them. */
  ids: readonly unknown[];
  /** Null for none. */
  collectionId?: string | null;
  addTags: readonly string[];
  removeTags: readonly string[];
  tags: readonly string[];
  rating?: number;
  /** Null takes it off. */
  colorLabel?: string | null;
  appendNotes?: string;
}

type Library = ChangeServices & PurgeLibrary & Pick<AssetServices, "syncModelTags">;

interface BatchAction {
  /** Changes the assets, of which some may lie in the trash, and answers how many it changed. */
  run: (library: Library, assetIds: readonly string[], request: BatchRequest) => number | Promise<number>;
  operation: string;
  event: string;
  /** What of the request the event tells. */
  tells: readonly (keyof BatchRequest)[];
}

const editing = { run: editAssets, operation: "BATCH_EDIT", event: "model.batch_edited", tells: ["ids"] } as const;
const ACTIONS = new Map<string, BatchAction>(
  Object.entries({
    delete: { run: trashAssets, operation: "BATCH_DELETE", event: "model.batch_deleted", tells: ["ids"] },
    purge: { run: purgeTrashed, operation: "BATCH_PURGE", event: "model.batch_purged", tells: [] },
    move: { run: moveAssets, operation: "BATCH_MOVE", event: "model.batch_moved", tells: ["ids", "collectionId"] },
    tag: editing,
    edit: editing,
  }),
);

/** Whoever throws assets away has not worked on them. */
const REMOVING = ["delete", "purge"];

/** The writes of a plug-in are kept for the first assets of a batch only. */
const MAX_AUDITED = 200;

/** Does the same with many assets at once and answers how many it changed; null when there is no such action. */
export async function changeBatch(library: Library, request: BatchRequest, actor?: EventActor): Promise<number | null> {
  const action = ACTIONS.get(request.action);
  if (!action) return null;
  const assetIds = findAssets(library.db, request.ids);
  const count = await action.run(library, assetIds, request);
  // Plug-ins tag new assets by themselves.
  if (!REMOVING.includes(request.action) && actor?.type !== "plugin") {
    library.db.transaction(() => noteWork(library, assetIds, actor)).immediate(); // one by one would take seconds
  }
  const told = Object.fromEntries(action.tells.map((key) => [key, request[key]]));
  recordAssetChange(library, {
    actor,
    event: { type: action.event, payload: { ...told, count } },
  });
  const metadata = { action: request.action, collectionId: request.collectionId ?? null, count };
  for (const id of request.ids.slice(0, MAX_AUDITED)) {
    library.recordPluginAssetWrite({ actor, operation: action.operation, resourceId: String(id), metadata });
  }
  if (request.action !== "purge") await writeManySidecars(library, assetIds);
  return count;
}

/** Those of the assets that exist, each once. All ids go in as one value, since a statement takes only so many. */
function findAssets(db: Database, ids: readonly unknown[]): string[] {
  return db
    .prepare<[string], string>("SELECT id FROM models WHERE id IN (SELECT value FROM json_each(?))")
    .pluck()
    .all(JSON.stringify(ids.map(String)));
}

function trashAssets({ db }: Library, assetIds: readonly string[]): number {
  // The plus keeps SQLite off the index on `deleted`: nearly all assets are live.
  const trash = db.prepare(`
    UPDATE models SET deleted = 1, deletedAt = ?, version = version + 1
    WHERE +deleted = 0 AND id IN (SELECT value FROM json_each(?))
  `);
  return changeWithSpareRoom(db.name, () => trash.run(new Date().toISOString(), JSON.stringify(assetIds)).changes);
}

/** What can't go stays in the trash, and the caller sees by the count that something did. */
async function purgeTrashed(library: Library, assetIds: readonly string[]): Promise<number> {
  const ids = library.db
    .prepare<[string], string>("SELECT id FROM models WHERE +deleted = 1 AND id IN (SELECT value FROM json_each(?))")
    .pluck()
    .all(JSON.stringify(assetIds));
  return (await purgeAssets(library, ids)).purged.size;
}

function moveAssets({ db }: Library, assetIds: readonly string[], { collectionId }: BatchRequest): number {
  return db
    .transaction(() => assetIds.reduce((count, id) => count + movePrimaryCollection(db, id, collectionId ?? null), 0))
    .immediate();
}

function editAssets({ db, syncModelTags }: Library, assetIds: readonly string[], request: BatchRequest): number {
  const readAsset = db.prepare<[string], Pick<ModelRow, "tags" | "notes">>(
    "SELECT tags, notes FROM models WHERE id = ?",
  );
  const writeAsset = db.prepare(`
    UPDATE models
    SET tags = @tags, notes = @notes, rating = COALESCE(@rating, rating), version = version + 1,
      colorLabel = CASE WHEN @setsLabel THEN @colorLabel ELSE colorLabel END
    WHERE id = @id
  `);
  const { rating = null, colorLabel = null, appendNotes } = request;
  const setsLabel = request.colorLabel === undefined ? 0 : 1;
  db.transaction(() => {
    for (const id of assetIds) {
      const asset = readAsset.get(id)!;
      const tags = changeTags(parseArr<string>(asset.tags), request);
      const notes = appendNotes ? [asset.notes, appendNotes].filter(Boolean).join("\n") : asset.notes;
      writeAsset.run({ id, tags: JSON.stringify(tags), notes, rating, setsLabel, colorLabel });
      syncModelTags(id, tags);
    }
  }).immediate();
  return assetIds.length;
}

/** A tag that is both added and removed goes, unless it stands among `tags`. */
function changeTags(old: readonly string[], { addTags, removeTags, tags }: BatchRequest): string[] {
  const kept = withTags(old, addTags).filter((tag) => !removeTags.includes(tag));
  return withTags(kept, tags);
}

function withTags(old: readonly string[], added: readonly string[]): string[] {
  return [...old, ...new Set(added.filter((tag) => !old.includes(tag)))];
}
