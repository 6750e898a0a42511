import type { Database } from "better-sqlite3";
import type { ModelPatch } from "../../common/asset-contracts.ts";
import type { EventActor } from "../../common/asset-events.ts";
import type { ThinAssetRecord } from "../db/asset-record.ts";
import { moveMembership } from "../db/collection-membership.ts";
import { type ChangeServices, recordAssetChange } from "./asset-change.ts";
import type { AssetServices } from "./asset-services.ts";
import { tagsAfterEdit } from "./tag-edit.ts";

interface FieldServices extends Pick<AssetServices, "syncModelTags"> {
  db: Database;
}

type Library = ChangeServices & FieldServices & Pick<AssetServices, "getModelById">;

/** The fields bear the names of their columns. */
interface AssetFields extends ModelPatch {
  deleted?: boolean;
  deletedAt?: string | null;
  sourceUrl?: string;
  properties_json?: string;
}

interface EditOptions {
  keepsOtherCollections?: boolean;
  /** The tags of which the patch has made its own. What others have added or removed meanwhile stays so. */
  formerTags?: readonly string[];
}

/**
 * Changes the fields of a patch, and answers the asset as it is then; an empty patch leaves no trace. Whoever moves an
 * asset to another collection takes it out of all others, too, unless it `keepsOtherCollections`.
 */
export function editAsset(
  library: Library,
  before: ThinAssetRecord,
  patch: ModelPatch,
  actor?: EventActor,
  { keepsOtherCollections = false, formerTags }: EditOptions = {},
): ThinAssetRecord {
  const { id } = before;
  const { collectionId } = patch;
  const fields = Object.keys(patch);
  if (fields.length === 0) return before;
  library.db
    .transaction(() => {
      // Read only now: an outside assistant may have written while this had to wait for it.
      const latest = formerTags && patch.tags && library.getModelById(id);
      const tags = latest && { tags: tagsAfterEdit(latest.tags, formerTags, patch.tags!) };
      writeAssetFields(library, before, { ...patch, ...tags });
      if (collectionId === undefined || keepsOtherCollections) return;
      library.db
        .prepare("DELETE FROM model_collections WHERE modelId = ? AND collectionId IS NOT ?")
        .run(id, collectionId);
    })
    .immediate();
  const after = library.getModelById(id)!;
  recordAssetChange(library, {
    actor,
    id,
    before,
    after,
    audit: "UPDATE",
    leavesFiles: true,
    pluginAudit: { operation: "UPDATE_MODEL", metadata: { fields } },
    event: { type: "model.updated", payload: { id, fields } },
    sidecarsOf: [id],
    sidecarsLast: true,
  });
  return after;
}

/** Writes fields of an asset and what mirrors them, as one change of the asset. Whom that concerns is told by the caller. */
export function writeAssetFields(
  { db, syncModelTags }: FieldServices,
  { id, collectionId }: Pick<ThinAssetRecord, "id" | "collectionId">,
  fields: AssetFields,
): void {
  const assignments = Object.keys(fields).map((field) => `${field} = @${field}`);
  const write = db.prepare(`UPDATE models SET ${assignments.join(", ")}, version = version + 1 WHERE id = @id`);
  const writeAll = db.transaction(() => {
    write.run({ ...Object.fromEntries(Object.entries(fields).map(toColumn)), id });
    if (fields.tags) syncModelTags(id, fields.tags);
    if (fields.collectionId !== undefined) moveMembership(db, id, { from: collectionId, to: fields.collectionId });
  });
  writeAll.immediate();
}

function toColumn([field, value]: [string, unknown]): [string, unknown] {
  if (Array.isArray(value)) return [field, JSON.stringify(value)];
  return [field, typeof value === "boolean" ? Number(value) : value];
}
