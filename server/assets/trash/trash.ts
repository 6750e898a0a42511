import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AppLog } from "../../core/logs.ts";
import { type ModelRow, rowToModel, type ThinAssetRecord } from "../../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { askLibrary } from "../library-questions.ts";
import { type PurgeLibrary, purgeAssets } from "./asset-purge.ts";

/** Brings an asset back as it was when it was trashed. */
export function restoreAsset(
  library: ChangeServices & { db: Database },
  before: ThinAssetRecord,
  actor?: EventActor,
): ThinAssetRecord {
  const { id } = before;
  const [row] = library.db
    .prepare<[string], ModelRow>(`
      UPDATE models SET deleted = 0, deletedAt = NULL, version = version + 1
      WHERE id = ?
      RETURNING *
    `)
    .all(id); // not `get`: that doesn't hear when a full disk has no room for the change
  const after = rowToModel(row!, { thin: true });
  const { version } = after;
  recordAssetChange(library, {
    actor,
    id,
    before,
    after,
    sidecarsOf: [id],
    audit: "RESTORE",
    leavesFiles: true,
    pluginAudit: {
      operation: "RESTORE_MODEL",
      before: { deleted: true, deletedAt: before.deletedAt, version: before.version },
      after: { deleted: false, deletedAt: null, version },
    },
    event: { type: "model.restored", payload: { id, version } },
  });
  return after;
}

/**
 * Removes one asset of the trash for good. Fails when its files can't be removed; then nothing has changed. False when
 * somebody else was quicker to purge it or to bring it back.
 */
export async function purgeAsset(
  library: ChangeServices & PurgeLibrary,
  asset: ThinAssetRecord,
  actor?: EventActor,
): Promise<boolean> {
  const { id } = asset;
  const { purged, failures } = await purgeAssets(library, [id]);
  if (failures.has(id)) throw failures.get(id);
  if (!purged.has(id)) return false;
  recordAssetChange(library, {
    actor,
    id,
    before: asset,
    audit: "PURGE",
    pluginAudit: { operation: "PURGE_MODEL" },
    event: { type: "model.purged", payload: { id } },
  });
  return true;
}

/** Removes everything in the trash for good. What has files that can't be removed stays there and is counted. */
export async function emptyTrash(library: ChangeServices & PurgeLibrary & { appLog: AppLog }, actor?: EventActor) {
  const { db } = library;
  const ids = db.prepare<[], string>("SELECT id FROM models WHERE deleted = 1").pluck().all();
  const { purged, failures } = await purgeAssets(library, ids);
  for (const [id, { message }] of failures) {
    library.appLog("warn", `Trash: folder delete failed for ${id}: ${message}`);
  }
  removeStrayRows(db, await askLibrary(db, "listStrayOwners"));
  const count = purged.size;
  recordAssetChange(library, {
    actor,
    pluginAudit: { operation: "EMPTY_TRASH", metadata: { count } },
    event: { type: "model.trash_emptied", payload: { count } },
  });
  return { count, filesFailedToDelete: failures.size };
}

/** Rows of assets that went in another way. */
function removeStrayRows(db: Database, owners: readonly string[]): void {
  const strayIds = `(
    SELECT value FROM json_each(@owners)
    WHERE NOT EXISTS (SELECT 1 FROM models WHERE id = value)
  )`;
  db.transaction(() => {
    for (const statement of [
      `DELETE FROM model_tags WHERE modelId IN ${strayIds}`,
      `DELETE FROM model_collections WHERE modelId IN ${strayIds}`,
      `DELETE FROM asset_edges WHERE source_asset_id IN ${strayIds} OR target_asset_id IN ${strayIds}`,
    ]) {
      db.prepare(statement).run({ owners: JSON.stringify(owners) });
    }
  }).immediate();
}
