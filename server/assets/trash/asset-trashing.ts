import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { cancelPendingJobs } from "../../tasks/job-queue.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";

/**
 * Moves an asset to the trash. Its files, cover, tags and collections stay, so that a restore finds them; with `keepsJobs`
 * also what waits to be done for it.
 */
export function trashAsset(
  library: ChangeServices & { db: Database },
  asset: ThinAssetRecord,
  actor?: EventActor,
  { keepsJobs = false } = {},
): void {
  const { id, name } = asset;
  library.db
    .transaction(() => {
      library.db
        .prepare("UPDATE models SET deleted = 1, deletedAt = ?, version = version + 1 WHERE id = ?")
        .run(new Date().toISOString(), id);
      if (!keepsJobs) cancelPendingJobs(library.db, id);
    })
    .immediate();
  recordAssetChange(library, {
    actor,
    id,
    before: asset,
    after: null,
    sidecarsOf: [id],
    audit: "DELETE",
    leavesFiles: true,
    pluginAudit: { operation: "DELETE_MODEL" },
    event: { type: "model.deleted", payload: { id, name } },
  });
}
