import { dirname, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { primaryEntry } from "../../../common/main-file.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { syncStoredRows } from "../../db/stored-rows.ts";
import { findFileOfRow, findFileToRead, localNameInEntry } from "../../files/asset-files.ts";
import { syncFolders } from "../../files/disk-sync.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import { type OwnedTarget, removeOwnedPath } from "../../files/owned-path-operations.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { followMainFile, type PreviewServices } from "../asset-pipeline.ts";
import { type AssetServices, refreshFileFields } from "../asset-services.ts";
import { readMainPath } from "../main-file.ts";
import { type LibraryFolders, pathOfPlace } from "../places/asset-places.ts";
import { withPlaceUsers } from "../places/current-place-users.ts";
import { requireSeenDisk } from "../places/storage-disk.ts";
import { noteFile } from "../unfinished-notes.ts";
import { createEntryMatcher, findFileRow, listFileRows } from "./file-rows.ts";

type Library = ChangeServices & PreviewServices & Pick<AssetServices, "getModelById"> & { DIRS: LibraryFolders };

/** Takes one file out of an asset, and on request off the disk. Another version of the file takes its place. */
export async function deleteFile(
  library: Library,
  file: ModelFileRow,
  { deleteDisk }: { deleteDisk: boolean },
  actor?: EventActor,
): Promise<void> {
  const { id, modelId, name, localName } = file;
  const { db } = library;
  const place = deleteDisk ? findPlace(library, file) : null;
  const isDeleted = await withPlaceUsers(library, place ? [place] : [], async (isUnused) => {
    const latest = findFileRow(db, modelId, id);
    const isAsBefore =
      latest && isDeepStrictEqual([latest, deleteDisk ? findPlace(library, latest) : null], [file, place]);
    if (isAsBefore) await deleteNow(library, file, place, isUnused);
    return isAsBefore;
  });
  if (!isDeleted) {
    // Somebody else has changed the file meanwhile, or deleted it.
    const latest = findFileRow(db, modelId, id);
    if (latest) await deleteFile(library, latest, { deleteDisk }, actor);
    return;
  }
  recordAssetChange(library, {
    actor,
    resource: "model_files",
    id,
    sidecarsOf: [modelId],
    workedOn: [modelId],
    pluginAudit: {
      operation: "DELETE_FILE",
      before: { modelId, name, localName },
      after: { modelId, deleted: true },
    },
    event: { type: "model.file_deleted", payload: { modelId, name } },
  });
}

async function deleteNow(
  library: Library,
  file: ModelFileRow,
  place: OwnedTarget | null,
  isUnused: (place: OwnedTarget) => boolean,
): Promise<void> {
  const { db } = library;
  const { id, modelId } = file;
  const deleteRows = db.transaction(() => {
    const formerMain = readMainPath(library, modelId);
    replaceEntry(library, file, passOnVersions(db, file));
    db.prepare("DELETE FROM model_files WHERE id = ?").run(id);
    refreshFileFields(db, modelId);
    followMainFile(library, modelId, formerMain);
    return place && isUnused(place) ? noteFile(library.DIRS, pathOfPlace(place)) : null;
  });
  // The file goes last: one that nobody lists does less harm than an asset that lists a missing one.
  const dropNote = deleteRows.immediate();
  if (place && dropNote) {
    await syncStoredRows(db); // after a power failure, too
    if (isUnused(place)) removeIfPossible(place);
    // Such a failure could also bring the file back, and nobody would know it: the note stays until it can't.
    await syncFolders([dirname(pathOfPlace(place))]).catch(() => {});
    dropNote();
  }
}

function findPlace({ DIRS, getModelById }: Library, file: ModelFileRow): OwnedTarget | null {
  requireSeenDisk(DIRS.downloads); // else a file that stays there would count as somebody else's
  const path = file.downloaded ? findFileOfRow(DIRS, getModelById(file.modelId)!, file) : null;
  return path ? { root: DIRS.downloads, name: relative(DIRS.downloads, path) } : null;
}

/** Gives a file's family another head if it needs one, and answers it: the current version, else the newest that is left. */
function passOnVersions(db: Database, { id, modelId, versionOf }: ModelFileRow): ModelFileRow | undefined {
  const heir = db
    .prepare<object, ModelFileRow>(`
      SELECT * FROM model_files
      WHERE modelId = @modelId AND id <> @id AND @familyId IN (id, versionOf)
      ORDER BY isCurrentVer DESC, versionNum DESC
    `)
    .get({ modelId, id, familyId: versionOf ?? id });
  if (!heir) return undefined;
  db.prepare("UPDATE model_files SET isCurrentVer = 1 WHERE id = ?").run(heir.id);
  if (!versionOf) {
    // A chain of versions needs its beginning.
    db.prepare(`
      UPDATE model_files SET versionOf = iif(id = @heirId, NULL, @heirId)
      WHERE modelId = @modelId AND versionOf = @id
    `).run({ modelId, id, heirId: heir.id });
  }
  return heir;
}

/** Has the asset list the heir where it listed the file; without one it lists the others only. */
function replaceEntry({ db, DIRS, getModelById }: Library, file: ModelFileRow, heir: ModelFileRow | undefined): void {
  const asset = getModelById(file.modelId)!;
  const findRowOf = createEntryMatcher(asset, listFileRows(db, asset.id));
  const files = asset.files.flatMap((entry) => {
    if (findRowOf(entry)?.id !== file.id) return [entry];
    return heir ? [{ ...entry, ...placeInEntry(asset, heir) }] : [];
  });
  const primary = primaryEntry(files);
  // The fingerprint of a file that is gone would have the next upload of it taken for a duplicate, and thrown away.
  const fileHash = primary === primaryEntry(asset.files) ? asset.fileHash : fingerprintOf(primary);
  db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, asset.id);

  function fingerprintOf(entry: AssetFileEntry | undefined): string | null {
    const path = asset.fileHash && entry ? findFileToRead(DIRS, asset, entry) : null;
    return path && hashFileSHA256(path);
  }
}

function placeInEntry(asset: ThinAssetRecord, { localName, size, downloaded }: ModelFileRow) {
  return { localName: localName && localNameInEntry(asset, localName), size, downloaded: Boolean(downloaded) };
}

function removeIfPossible({ root, name }: OwnedTarget): void {
  try {
    removeOwnedPath(root, name);
  } catch {
    // The asset no longer has the file, which is what was asked for.
  }
}
