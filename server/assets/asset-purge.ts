import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import { type ModelRow, rowToModel, type ThinAssetRecord } from "../db/asset-record.ts";
import { isManagedFolder, placesOfEntry } from "../files/asset-files.ts";
import { type OwnedTarget, removeOwnedPaths } from "../files/owned-path-operations.ts";
import type { AssetServices } from "./asset-services.ts";
import { findPlaceUsers, type LibraryFolders, placesOfPictures } from "./files/place-users.ts";

export interface PurgeLibrary extends Pick<AssetServices, "deleteMetadata"> {
  db: Database;
  DIRS: LibraryFolders;
}

const IN_TRASH = 1;
/** Neither live nor in the trash: an asset that has lost files must not come back. */
const BEING_PURGED = 2;

/**
 * Answers how to remove each of these assets of the trash for good, with its files, its sidecar and its rows. It fails
 * when the files can't be removed; the asset then stays in the trash.
 */
export function createPurge(library: PurgeLibrary, assets: readonly ThinAssetRecord[]) {
  const { db } = library;
  const placesOf = new Map(assets.map((asset) => [asset.id, listPlaces(library, asset)]));
  const usersOf = findPlaceUsers(
    library,
    [...placesOf.values()].flatMap(({ folder, files }) => [...folder, ...files]),
  );
  const purged = new Set<string>();

  return function purge({ id }: ThinAssetRecord): void {
    const isOwn = (place: OwnedTarget) => [...usersOf(place)].every((user) => user === id || purged.has(user));
    const { folder, files } = placesOf.get(id)!;
    const ownFolder = folder.filter(isOwn);
    markAs(db, id, BEING_PURGED);
    try {
      removeOwnedPaths(ownFolder.length > 0 ? ownFolder : files.filter(isOwn));
    } catch (error) {
      markAs(db, id, IN_TRASH);
      throw error;
    }
    removeSidecar(library, id);
    deleteRows(db, id);
    purged.add(id);
  };
}

/** Brings to an end what the end of the process has cut off. */
export function finishPurges(library: PurgeLibrary): void {
  const rows = library.db.prepare<[number], ModelRow>("SELECT * FROM models WHERE deleted = ?").all(BEING_PURGED);
  if (rows.length === 0) return;
  const assets = rows.map((row) => rowToModel(row, { thin: true }));
  const purge = createPurge(library, assets);
  for (const asset of assets) {
    try {
      purge(asset);
    } catch (error) {
      console.warn("[trash] Asset stays in the trash:", asset.id, (error as Error).message);
    }
  }
}

/** What may go: the asset's folder as a whole, else each of its files. */
function listPlaces(
  { db, DIRS }: PurgeLibrary,
  asset: ThinAssetRecord,
): { folder: OwnedTarget[]; files: OwnedTarget[] } {
  const { id, folder, files, sync_state } = asset;
  // An asset that was found again elsewhere got the folder in which its file lay, with whatever else is in there.
  const hasOwnFolder = isManagedFolder(folder) && sync_state !== "reanchored";
  const isInPlace = folder && !isManagedFolder(folder);
  const entries = files.filter(({ localName, downloaded }) => localName && (downloaded || !isInPlace));
  const names = new Set([
    ...entries.map((entry) => firstExisting(DIRS, placesOfEntry(asset, entry.localName!))),
    ...listDownloadedRows(db, id).map((localName) => firstExisting(DIRS, placesOfEntry(asset, localName).reverse())),
  ]);
  return {
    folder: hasOwnFolder ? [{ root: DIRS.downloads, name: folder, recursive: true }] : [],
    files: [...placesOfPictures(DIRS, asset), ...[...names].map((name) => ({ root: DIRS.downloads, name }))],
  };
}

function firstExisting({ downloads }: LibraryFolders, names: readonly string[]): string {
  return names.find((name) => existsSync(join(downloads, name))) ?? names[0]!;
}

/** Older versions of a file have a row only. */
function listDownloadedRows(db: Database, modelId: string): string[] {
  return db
    .prepare<[string], string>(
      "SELECT localName FROM model_files WHERE modelId = ? AND downloaded = 1 AND localName <> ''",
    )
    .pluck()
    .all(modelId);
}

function markAs(db: Database, id: string, state: typeof IN_TRASH | typeof BEING_PURGED): void {
  db.prepare("UPDATE models SET deleted = ? WHERE id = ?").run(state, id);
}

function removeSidecar({ deleteMetadata }: PurgeLibrary, id: string): void {
  try {
    deleteMetadata(id);
  } catch (error) {
    // The files are gone, so the asset has to go as well.
    console.warn("[trash] Sidecar stays:", id, (error as Error).message);
  }
}

/** The file rows, tags and embeddings go with the asset's row; the other tables don't know whom they belong to. */
function deleteRows(db: Database, id: string): void {
  db.transaction(() => {
    db.prepare("DELETE FROM models WHERE id = ?").run(id);
    db.prepare("DELETE FROM model_tags WHERE modelId = ?").run(id);
    db.prepare("DELETE FROM model_collections WHERE modelId = ?").run(id);
    db.prepare("DELETE FROM asset_edges WHERE source_asset_id = @id OR target_asset_id = @id").run({ id });
  })();
}
