import { isDeepStrictEqual } from "node:util";
import type { Database } from "better-sqlite3";
import { type ModelPatch, normalizeModelPatch } from "../../common/asset-contracts.ts";
import type { EventActor } from "../../common/asset-events.ts";
import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import { type ChangeServices, recordAssetChange, toAuditedState } from "../assets/asset-change.ts";
import { writeAssetFields } from "../assets/asset-edit.ts";
import type { AssetServices } from "../assets/asset-services.ts";
import { findCollection } from "../assets/collections/collections.ts";
import { findAuditEntry } from "../core/logs.ts";
import type { ThinAssetRecord } from "../db/asset-record.ts";

interface Library extends ChangeServices, Pick<AssetServices, "getModelById" | "syncModelTags"> {
  db: Database;
}

type AuditEntry = NonNullable<ReturnType<typeof findAuditEntry>>;

/** Takes back what an entry tells of an asset. The asset may be gone by now. */
type Undo = (library: Library, asset: ThinAssetRecord | null, entry: AuditEntry) => void;

const UNDOS = new Map<string, Undo>([
  ["CREATE", undoCreation],
  ["DELETE", undoDeletion],
  ["UPDATE", undoUpdate],
]);

const REVERSIBLE_FIELDS = [
  "name",
  "tags",
  "notes",
  "rating",
  "collectionId",
  "isFavorite",
  "colorLabel",
  "status",
] as const;

/** Takes back one change of an asset that the audit trail tells of, whoever made it. Each change can be undone once. */
export function undoAuditEntry(library: Library, wantedId: string, actor: EventActor) {
  const { db, getModelById } = library;
  const entry = findAuditEntry(db, wantedId);
  if (!entry) throw new Failure(404, "Audit record not found");
  const { action: sourceAction, resource } = entry;
  const auditId = String(entry.id); // "012" finds the twelfth entry, too
  const id = entry.resourceId ?? "";
  const undo = resource === "models" ? UNDOS.get(sourceAction) : undefined;
  if (!undo) throw new Failure(409, "This action does not have a supported local undo operation.");
  if (isUndone(db, id, auditId)) throw new Failure(409, "This audit record has already been undone.");

  db.transaction(() => undo(library, getModelById(id), entry)).immediate();

  const model = getModelById(id);
  recordAssetChange(library, {
    actor,
    id,
    before: entry.after ?? entry.before,
    after: { sourceAuditId: auditId, sourceAction, restored: toAuditedState(model, true) },
    sidecarsOf: [id],
    audit: "AGENT_UNDO",
    leavesFiles: true,
    event: { type: "agent.action_undone", payload: { auditId, modelId: id, sourceAction } },
  });
  return { ok: true, auditId, sourceAction, model };
}

function isUndone(db: Database, assetId: string, auditId: string): boolean {
  const undo = db.prepare(`
    SELECT 1 FROM audit_log
    WHERE resource = 'models' AND resourceId = ? AND action = 'AGENT_UNDO'
      AND json_extract(after, '$.sourceAuditId') = ?
  `);
  return undo.get(assetId, auditId) !== undefined;
}

function undoCreation(library: Library, asset: ThinAssetRecord | null): void {
  if (!asset || asset.deleted) throw new Failure(409, "Created model is no longer active.");
  writeAssetFields(library, asset, { deleted: true, deletedAt: new Date().toISOString() });
}

/** The asset comes back with the tags and the collection that it had, where the entry tells of them. */
function undoDeletion(library: Library, asset: ThinAssetRecord | null, { before }: AuditEntry): void {
  if (!isPlainRecord(before)) throw new Failure(409, "Delete audit record has no restorable snapshot.");
  if (!asset?.deleted) throw new Failure(409, "Deleted model is already restored or missing.");
  const fields = readFields(library.db, before, ["tags", "collectionId"]);
  writeAssetFields(library, asset, { ...fields, deleted: false, deletedAt: null });
}

/** Only what the update itself has changed goes back, so that later changes of everything else stay. */
function undoUpdate(library: Library, asset: ThinAssetRecord | null, { before, after }: AuditEntry): void {
  if (!isPlainRecord(before)) throw new Failure(409, "Update audit record has no restorable snapshot.");
  const updated = recordOrEmpty(after);
  const changed = REVERSIBLE_FIELDS.filter((field) => !isDeepStrictEqual(before[field], updated[field]));
  const fields = readFields(library.db, before, changed);
  if (Object.keys(fields).length === 0) throw new Failure(409, "Update has no reversible fields.");
  if (!asset || asset.deleted) throw new Failure(409, "Model is missing or deleted.");
  writeAssetFields(library, asset, fields);
}

/** These fields of a stored record. A collection that was deleted since then is none. */
function readFields(db: Database, record: UnknownRecord, names: readonly (keyof ModelPatch)[]): ModelPatch {
  const fields = normalizeModelPatch(Object.fromEntries(names.map((name) => [name, record[name]])));
  if (fields.collectionId && !findCollection(db, fields.collectionId)) fields.collectionId = null;
  return fields;
}
