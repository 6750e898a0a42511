import type { Database } from "better-sqlite3";
import type { ModelPatch } from "../../common/asset-contracts.ts";
import type { EventActor } from "../../common/asset-events.ts";
import type { ThinAssetRecord } from "../db/asset-record.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";
import type { AssetServices } from "./asset-services.ts";

type Library = ChangeServices & Pick<AssetServices, "getModelById" | "syncModelTags"> & { db: Database };

/** Changes the fields of a patch, and answers the asset as it is then; an empty patch leaves no trace. */
export function editAsset(
  library: Library,
  before: ThinAssetRecord,
  patch: ModelPatch,
  actor?: EventActor,
): ThinAssetRecord {
  const { id } = before;
  const fields = Object.keys(patch);
  if (fields.length === 0) return before;
  library.db
    .transaction(() => {
      writeFields(library.db, id, patch);
      if (patch.tags) library.syncModelTags(id, patch.tags);
      if (patch.collectionId !== undefined) replaceMemberships(library.db, id, patch.collectionId);
    })
    .immediate();
  const after = library.getModelById(id)!;
  recordAssetChange(library, {
    actor,
    id,
    before,
    after,
    audit: "UPDATE",
    pluginAudit: { operation: "UPDATE_MODEL", metadata: { fields } },
    event: { type: "model.updated", payload: { id, fields } },
    sidecarsOf: [id],
    sidecarsLast: true,
  });
  return after;
}

/** The fields bear the names of their columns. */
function writeFields(db: Database, id: string, patch: ModelPatch): void {
  const values: Record<string, unknown> = { ...patch };
  if (patch.tags) values.tags = JSON.stringify(patch.tags);
  if (patch.isFavorite !== undefined) values.isFavorite = patch.isFavorite ? 1 : 0;
  const assignments = Object.keys(values).map((field) => `${field} = @${field}`);
  db.prepare(`UPDATE models SET ${assignments.join(", ")}, version = version + 1 WHERE id = @id`).run({
    ...values,
    id,
  });
}

function replaceMemberships(db: Database, id: string, collectionId: string | null): void {
  db.prepare("DELETE FROM model_collections WHERE modelId = ?").run(id);
  if (collectionId) {
    db.prepare("INSERT INTO model_collections (modelId, collectionId) VALUES (?, ?)").run(id, collectionId);
  }
}
