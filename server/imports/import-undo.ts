import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../common/asset-events.ts";
import { toAuditedState } from "../assets/asset-change.ts";
import type { LibraryFolders } from "../assets/places/asset-places.ts";
import { type ArrivedAsset, runOutsideWorkJob } from "../assets/places/outside-work.ts";
import { arrivalPath, requireSeenDisk } from "../assets/places/storage-disk.ts";
import type { EmitEvent } from "../core/event-bus.ts";
import type { AuditLog } from "../core/logs.ts";
import type { ModelRow } from "../db/asset-record.ts";
import type { WriteMetadata } from "../db/metadata-sidecar.ts";
import { changeWithSpareRoom } from "../db/spare-room.ts";
import { LONGEST_STEP_MS, measureClockLag } from "../files/disk-clock.ts";
import type { StoredImportRun } from "./import-run-record.ts";

interface UndoServices {
  db: Database;
  DIRS: LibraryFolders;
  emitEvent: EmitEvent;
  auditLog: AuditLog;
  writeMetadata: WriteMetadata;
}

interface UndoConflict {
  id: string;
  name: string;
  reason: "modified_after_import" | "referenced_after_import";
}

const MAX_NAME_LENGTH = 240;
/** A thread is asked about so many assets together: small ones take less time than a question. */
const ASSETS_AT_ONCE = 50;
/** The window gives new assets their names and tags under this id: that is a part of their import. */
const IMPORT_DIALOG = "import-dialog";

/**
 * Moves the assets that a run created to the trash, with their files. Whatever has been worked on since then stays, and
 * so do reused assets and the sources. Can be repeated.
 */
export async function undoImport(services: UndoServices, run: StoredImportRun, actor: EventActor) {
  const workedOn = await findWorkedOn(services, run);
  const { db } = services;
  const { trashed, alreadyUndone, conflicts } = changeWithSpareRoom(db.name, () =>
    db.transaction(trashCreatedAssets).immediate(db, run, workedOn),
  );
  for (const asset of trashed) {
    services.writeMetadata(asset);
    services.auditLog(actor, "IMPORT_UNDO", "models", asset.id, toAuditedState(asset, true), null);
    services.emitEvent("model.deleted", actor, null, { id: asset.id, importRunId: run.runId, softDelete: true });
    await nextTurn(); // a large import takes seconds, in which others want answers
  }
  return {
    success: true,
    runId: run.runId,
    undone: trashed.map(({ id }) => id),
    alreadyUndone,
    conflicts,
    requiresManualReview: conflicts.length > 0,
    reusedAssetsPreserved: run.items.filter(({ status }) => status === "reused").length,
    sourceFilesDeleted: false,
  };
}

/** Answers the trashed assets as they were before. */
function trashCreatedAssets(db: Database, run: StoredImportRun, workedOn: ReadonlySet<string>) {
  const findAsset = createAssetSearch(db);
  const trash = db.prepare("UPDATE models SET deleted = 1, deletedAt = ?, version = version + 1 WHERE id = ?");
  const findConflict = createConflictSearch(db, run);
  const deletedAt = new Date().toISOString();
  const trashed: ModelRow[] = [];
  const alreadyUndone: string[] = [];
  const conflicts: UndoConflict[] = [];
  for (const id of createdAssets(run)) {
    const asset = findAsset.get(id);
    if (!asset || asset.deleted) {
      alreadyUndone.push(id);
      continue;
    }
    const reason = workedOn.has(id) ? "modified_after_import" : findConflict(id);
    if (reason) {
      conflicts.push({ id, name: asset.name.slice(0, MAX_NAME_LENGTH) || "Imported asset", reason });
    } else {
      trash.run(deletedAt, id);
      trashed.push(asset);
    }
  }
  return { trashed, alreadyUndone, conflicts };
}

function createdAssets({ items }: StoredImportRun): Set<string> {
  const created = items.filter(({ status }) => status === "imported").map(({ assetId }) => assetId);
  return new Set(created.filter((id) => id !== null));
}

/** Tells of an asset whether somebody has worked on it since the import, or with it. */
function createConflictSearch(db: Database, { runId, targetAssetId }: StoredImportRun) {
  const wasModified = db.prepare(`
    SELECT 1 FROM audit_log
    WHERE resource = 'models' AND resourceId = ? AND action <> 'CREATE' AND actor IS NOT '${IMPORT_DIALOG}'
  `);
  // That assets are alike is noticed by itself, and no use of them.
  const isReferenced = db.prepare(`
    SELECT 1 FROM asset_edges
    WHERE (source_asset_id = @id OR target_asset_id = @id) AND relation NOT IN ('duplicate_of', 'similar_to')
  `);
  /** A later import has left out its own copy, because the asset was there. */
  const isCountedOn = db.prepare(`
    SELECT 1 FROM import_items
    WHERE existing_asset_id = ? AND status IN ('reused', 'ignored') AND run_id <> ?
  `);
  return function findConflict(id: string): UndoConflict["reason"] | null {
    // What only got files by the import had been there before.
    if (id === targetAssetId || wasModified.get(id)) return "modified_after_import";
    return isReferenced.get({ id }) || isCountedOn.get(id, runId) ? "referenced_after_import" : null;
  };
}

/**
 * The assets into whose files another program has saved something, or beside them. Looked for before the transaction, since
 * thousands of files on a slow disk would hold up everybody.
 */
async function findWorkedOn({ db, DIRS }: UndoServices, run: StoredImportRun): Promise<Set<string>> {
  const findAsset = createAssetSearch(db);
  const findCompletion = createCompletionSearch(db);
  const { downloads, covers, images } = DIRS;
  const lagMs = measureClockLag(arrivalPath(downloads));
  const begunAt = run.createdAt - lagMs - 2 * LONGEST_STEP_MS; // the lag is one step too short, and times are rounded down
  const found = new Set<string>();
  const created = [...createdAssets(run)];
  for (let start = 0; start < created.length; start += ASSETS_AT_ONCE) {
    const assets = created.slice(start, start + ASSETS_AT_ONCE).flatMap((id): ArrivedAsset[] => {
      const asset = findAsset.get(id);
      if (!asset || asset.deleted) return [];
      const completedAt = Date.parse(findCompletion.get(id) ?? asset.addedAt ?? "") || 0;
      return [{ asset, arrival: { from: begunAt, until: completedAt - lagMs } }];
    });
    for (const id of await listWorkedOn({ downloads, covers, images }, assets)) found.add(id);
  }
  requireSeenDisk(downloads); // else nobody seems to have worked on what is still on it
  return found;
}

/** What can't be looked into stays, and keeps no other asset from being undone. */
async function listWorkedOn(dirs: LibraryFolders, assets: readonly ArrivedAsset[]): Promise<string[]> {
  try {
    return await runOutsideWorkJob("listWorkedOn", dirs, assets);
  } catch (error) {
    if (assets.length > 1) return (await Promise.all(assets.map((one) => listWorkedOn(dirs, [one])))).flat();
    const ids = assets.map(({ asset }) => asset.id);
    console.warn("[import] An asset that can't be looked into isn't undone:", ...ids, (error as Error).message);
    return ids;
  }
}

/** When an asset was complete: some bear the time at which their files were only about to be written. */
function createCompletionSearch(db: Database) {
  return db
    .prepare<[string], string>(`
      SELECT ts FROM audit_log
      WHERE resource = 'models' AND resourceId = ? AND action = 'CREATE'
      ORDER BY id DESC
      LIMIT 1
    `)
    .pluck();
}

function createAssetSearch(db: Database) {
  return db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?");
}
