import { relative } from "node:path";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import type { ModelFileRow } from "../../db/mirror-rows.ts";
import { findFileOfRow } from "../../files/asset-files.ts";
import { type OwnedTarget, removeOwnedPath } from "../../files/owned-path-operations.ts";
import { type ChangeServices, recordAssetChange } from "../asset-change.ts";
import { type AssetServices, refreshFileFields } from "../asset-services.ts";
import type { LibraryFolders } from "../places/asset-places.ts";
import { findPlaceUsers } from "../places/place-users.ts";
import { createEntryMatcher, listFileRows } from "./file-rows.ts";
import { primaryEntry } from "./primary-file.ts";

type Library = ChangeServices & Pick<AssetServices, "getModelById"> & { db: Database; DIRS: LibraryFolders };

/** Takes one file out of an asset, and on request off the disk. Other versions of the file stay. */
export function deleteFile(
  library: Library,
  file: ModelFileRow,
  { deleteDisk }: { deleteDisk: boolean },
  actor?: EventActor,
): void {
  const { id, modelId, name, localName } = file;
  const place = deleteDisk ? findPlace(library, file) : null;
  const isUnused = library.db
    .transaction(() => {
      dropEntry(library, file);
      passOnVersions(library.db, file);
      library.db.prepare("DELETE FROM model_files WHERE id = ?").run(id);
      refreshFileFields(library.db, modelId);
      return place !== null && findPlaceUsers(library, [place])(place).size === 0;
    })
    .immediate();
  // The file goes last: one that nobody lists does less harm than an asset that lists a missing one.
  if (place && isUnused) removeIfPossible(place);
  recordAssetChange(library, {
    actor,
    resource: "model_files",
    id,
    sidecarsOf: [modelId],
    pluginAudit: {
      operation: "DELETE_FILE",
      before: { modelId, name, localName },
      after: { modelId, deleted: true },
    },
    event: { type: "model.file_deleted", payload: { modelId, name } },
  });
}

function findPlace({ DIRS, getModelById }: Library, file: ModelFileRow): OwnedTarget | null {
  const path = file.downloaded ? findFileOfRow(DIRS, getModelById(file.modelId)!, file) : null;
  return path ? { root: DIRS.downloads, name: relative(DIRS.downloads, path) } : null;
}

function dropEntry({ db, getModelById }: Library, { id, modelId }: ModelFileRow): void {
  const asset = getModelById(modelId)!;
  const findRowOf = createEntryMatcher(asset, listFileRows(db, modelId));
  const files = asset.files.filter((entry) => findRowOf(entry)?.id !== id);
  // A fingerprint of a file that is gone would have the next upload of it taken for a duplicate, and thrown away.
  const fileHash = primaryEntry(files) === primaryEntry(asset.files) ? asset.fileHash : null;
  db.prepare("UPDATE models SET files = ?, fileHash = ? WHERE id = ?").run(JSON.stringify(files), fileHash, modelId);
}

/** The current version, else the newest, takes the place of a first version that goes: a chain needs its beginning. */
function passOnVersions(db: Database, { id, modelId }: ModelFileRow): void {
  const heir = db
    .prepare<[string, string], string>(`
      SELECT id FROM model_files
      WHERE modelId = ? AND versionOf = ?
      ORDER BY isCurrentVer DESC, versionNum DESC
    `)
    .pluck()
    .get(modelId, id);
  if (!heir) return;
  db.prepare("UPDATE model_files SET versionOf = @heir WHERE modelId = @modelId AND versionOf = @id").run({
    heir,
    modelId,
    id,
  });
  db.prepare("UPDATE model_files SET versionOf = NULL, isCurrentVer = 1 WHERE id = ?").run(heir);
}

function removeIfPossible({ root, name }: OwnedTarget): void {
  try {
    removeOwnedPath(root, name);
  } catch {
    // The asset no longer has the file, which is what was asked for.
  }
}
