import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AppLog } from "../../core/logs.ts";
import { type ModelRow, rowToModel, type ThinAssetRecord } from "../../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { type PurgeLibrary, purgeAssets } from "./asset-purge.ts";

/** The assets in the trash, the latest first. */
export function listTrash(db: Database): ThinAssetRecord[] {
  const rows = db.prepare<[], ModelRow>("SELECT * FROM models WHERE deleted = 1 ORDER BY deletedAt DESC").all();
  return rows.map(toAsset);
}

/** Null for an asset that is live or gone. */
export function findTrashed(db: Database, id: string): ThinAssetRecord | null {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ? AND deleted = 1").get(id);
  return row ? toAsset(row) : null;
}

/** Brings an asset back as it was when it was trashed. */
export function restoreAsset(
  library: ChangeServices & { db: Database },
  before: ThinAssetRecord,
  actor?: EventActor,
): ThinAssetRecord {
  const { id } = before;
  const row = library.db
    .prepare<[string], ModelRow>(`
      UPDATE models SET deleted = 0, deletedAt = NULL, version = version + 1
      WHERE id = ?
      RETURNING *
    `)
    .get(id);
  const after = toAsset(row!);
  const { version } = after;
  recordAssetChange(library, {
    actor,
    id,
    before,
    after,
    sidecarsOf: [id],
    audit: "RESTORE",
    pluginAudit: {
      operation: "RESTORE_MODEL",
      before: { deleted: true, deletedAt: before.deletedAt, version: before.version },
      after: { deleted: false, deletedAt: null, version },
    },
    event: { type: "model.restored", payload: { id, version } },
  });
  return after;
}

/** Removes one asset of the trash for good. Fails when its files can't be removed; then nothing has changed. */
export function purgeAsset(library: ChangeServices & PurgeLibrary, asset: ThinAssetRecord, actor?: EventActor): void {
  const { id } = asset;
  const failure = purgeAssets(library, [id]).get(id);
  if (failure) throw failure;
  recordAssetChange(library, {
    actor,
    id,
    before: asset,
    audit: "PURGE",
    pluginAudit: { operation: "PURGE_MODEL" },
    event: { type: "model.purged", payload: { id } },
  });
}

/** Removes everything in the trash for good. What has files that can't be removed stays there and is counted. */
export function emptyTrash(library: ChangeServices & PurgeLibrary & { appLog: AppLog }, actor?: EventActor) {
  const ids = library.db.prepare<[], string>("SELECT id FROM models WHERE deleted = 1").pluck().all();
  const failures = purgeAssets(library, ids);
  for (const [id, { message }] of failures) {
    library.appLog("warn", `Trash: folder delete failed for ${id}: ${message}`);
  }
  removeStrayRows(library.db);
  const filesFailedToDelete = failures.size;
  const count = ids.length - filesFailedToDelete;
  recordAssetChange(library, {
    actor,
    pluginAudit: { operation: "EMPTY_TRASH", metadata: { count } },
    event: { type: "model.trash_emptied", payload: { count } },
  });
  return { count, filesFailedToDelete };
}

const toAsset = (row: ModelRow) => rowToModel(row, { thin: true });

/** Rows of assets that went in another way. */
function removeStrayRows(db: Database): void {
  db.transaction(() => {
    db.exec(`
      DELETE FROM model_tags WHERE modelId NOT IN (SELECT id FROM models);
      DELETE FROM model_collections WHERE modelId NOT IN (SELECT id FROM models);
      DELETE FROM asset_edges
      WHERE source_asset_id NOT IN (SELECT id FROM models) OR target_asset_id NOT IN (SELECT id FROM models);
    `);
  }).immediate();
}
