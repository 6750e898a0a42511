import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { type OwnedTarget, removeOwnedPaths } from "../../files/owned-path-operations.ts";
import type { AssetServices } from "../asset-services.ts";
import { type LibraryFolders, placeOfFolder, placesOfCopies, placesOfPictures } from "../places/asset-places.ts";
import { findPlaceUsers } from "../places/place-users.ts";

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
export function createPurge(library: PurgeLibrary, ids: readonly string[]): (id: string) => void {
  const { db } = library;
  const placesOf = new Map(readAssets(db, ids).map((asset) => [asset.id, listPlaces(library, asset)]));
  const allPlaces = [...placesOf.values()].flatMap((places) => [
    ...places.folder,
    ...places.copies,
    ...places.pictures,
  ]);
  const usersOf = findPlaceUsers(library, allPlaces);
  const purged = new Set<string>();

  return function purge(id) {
    const isOwn = (place: OwnedTarget) => [...usersOf(place)].every((user) => user === id || purged.has(user));
    const { folder, copies, pictures } = placesOf.get(id)!;
    const ownFolder = folder.filter(isOwn);
    markAs(db, id, BEING_PURGED);
    try {
      // Older libraries keep files of such an asset outside of its folder too.
      removeOwnedPaths([...(ownFolder.length > 0 ? ownFolder : pictures.filter(isOwn)), ...copies.filter(isOwn)]);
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
  const ids = library.db.prepare<[number], string>("SELECT id FROM models WHERE deleted = ?").pluck().all(BEING_PURGED);
  const purge = createPurge(library, ids);
  for (const id of ids) {
    try {
      purge(id);
    } catch (error) {
      console.warn("[trash] Asset stays in the trash:", id, (error as Error).message);
    }
  }
}

function readAssets(db: Database, ids: readonly string[]): ModelRow[] {
  return db
    .prepare<[string], ModelRow>("SELECT * FROM models WHERE id IN (SELECT value FROM json_each(?))")
    .all(JSON.stringify(ids));
}

function listPlaces({ db, DIRS }: PurgeLibrary, asset: ModelRow) {
  const folder = placeOfFolder(DIRS, asset);
  return {
    folder: folder ? [folder] : [],
    copies: placesOfCopies(DIRS, asset, listDownloadedRows(db, asset.id)),
    pictures: placesOfPictures(DIRS, asset),
  };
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
  }).immediate();
}
