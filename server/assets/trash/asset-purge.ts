import { readdirSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { type OwnedTarget, removeOwnedPaths } from "../../files/owned-path-operations.ts";
import type { AssetServices } from "../asset-services.ts";
import { groupBy } from "../group-by.ts";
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
 * Removes assets of the trash for good, with their files, their sidecars and their rows. Those whose files can't be removed
 * stay in the trash: answered is why, by their ids.
 */
export function purgeAssets(library: PurgeLibrary, ids: readonly string[]): Map<string, Error> {
  const { db } = library;
  const assets = listPlaces(library, ids);
  const usersOf = findPlaceUsers(library, [...assets.values()].flat());
  const removed = new Set<string>();
  const failures = new Map<string, Error>();
  markAs(db, ids, BEING_PURGED);
  for (const [id, places] of assets) {
    const isOwn = (place: OwnedTarget) => [...usersOf(place)].every((user) => user === id || removed.has(user));
    try {
      removeOwnedPaths(places.filter(isOwn));
      removed.add(id);
      removeSidecar(library, id);
    } catch (error) {
      failures.set(id, error as Error);
    }
  }
  const writeRows = db.transaction(() => {
    deleteRows(db, [...removed]);
    markAs(db, [...failures.keys()], IN_TRASH);
  });
  writeRows.immediate();
  return failures;
}

/** Whether the asset has lost its sidecar, or is about to, while its row is still there. */
export function isBeingPurged(db: Database, id: string): boolean {
  return db.prepare("SELECT deleted FROM models WHERE id = ?").pluck().get(id) === BEING_PURGED;
}

/** Brings to an end what the end of the process has cut off. */
export function finishPurges(library: PurgeLibrary): void {
  const ids = library.db.prepare<[number], string>("SELECT id FROM models WHERE deleted = ?").pluck().all(BEING_PURGED);
  if (ids.length === 0) return;
  for (const [id, { message }] of purgeAssets(library, ids)) {
    console.warn("[trash] Asset stays in the trash:", id, message);
  }
}

/** Everything that the library keeps for each of the assets; older ones have files outside of their folder, too. */
function listPlaces({ db, DIRS }: PurgeLibrary, ids: readonly string[]): Map<string, OwnedTarget[]> {
  const picturesOf = findPictures(DIRS, new Set(ids));
  return new Map(
    readAssets(db, ids).map((asset) => {
      const folder = placeOfFolder(DIRS, asset);
      const copies = placesOfCopies(DIRS, asset, listDownloadedRows(db, asset.id));
      const pictures = placesOfPictures(DIRS, asset);
      return [asset.id, [...(folder ? [folder] : []), ...pictures, ...copies, ...(picturesOf.get(asset.id) ?? [])]];
    }),
  );
}

/** The pictures that the covers folder holds for assets, also those that no row names: their names begin with the id. */
function findPictures({ covers }: LibraryFolders, ids: ReadonlySet<string>): Map<string, OwnedTarget[]> {
  const names = readdirSync(covers).flatMap((name) => {
    const ends = [...name.matchAll(/[._]/g)].map(({ index }) => name.slice(0, index));
    return ends.filter((id) => ids.has(id)).map((id) => ({ id, place: { root: covers, name } }));
  });
  const byId = groupBy(names, ({ id }) => id);
  return new Map([...byId].map(([id, found]) => [id, found.map(({ place }) => place)]));
}

function readAssets(db: Database, ids: readonly string[]): ModelRow[] {
  return db
    .prepare<[string], ModelRow>("SELECT * FROM models WHERE id IN (SELECT value FROM json_each(?))")
    .all(JSON.stringify(ids));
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

function markAs(db: Database, ids: readonly string[], state: typeof IN_TRASH | typeof BEING_PURGED): void {
  db.prepare("UPDATE models SET deleted = ? WHERE id IN (SELECT value FROM json_each(?))").run(
    state,
    JSON.stringify(ids),
  );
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
function deleteRows(db: Database, ids: readonly string[]): void {
  const purged = "(SELECT value FROM json_each(@ids))";
  for (const statement of [
    `DELETE FROM models WHERE id IN ${purged}`,
    `DELETE FROM model_tags WHERE modelId IN ${purged}`,
    `DELETE FROM model_collections WHERE modelId IN ${purged}`,
    `DELETE FROM asset_edges WHERE source_asset_id IN ${purged} OR target_asset_id IN ${purged}`,
  ]) {
    db.prepare(statement).run({ ids: JSON.stringify(ids) });
  }
}
