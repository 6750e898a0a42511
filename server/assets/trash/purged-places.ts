import { existsSync, readdirSync } from "node:fs";
import { relative } from "node:path";
import type { Database } from "better-sqlite3";
import { archiveOf } from "../../../common/archive-address.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { isWithin } from "../../files/contained-path.ts";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { groupBy } from "../group-by.ts";
import {
  type LibraryFolders,
  pathOfPlace,
  placeOfFolder,
  placesOfCopies,
  placesOfPictures,
  readEntries,
} from "../places/asset-places.ts";
import type { ListedAsset } from "../places/unlisted-files.ts";
import { foldersOfVersions, type KeptVersions } from "../versions/kept-files.ts";

export interface PurgedPlaces {
  places: OwnedTarget[];
  asset: PurgedAsset;
}

/** The files of its saved versions are no places yet: nobody else uses them, and there may be hundreds of thousands. */
export type PurgedAsset = ListedAsset & KeptVersions;

/** What the library keeps for each of the assets; older ones have files outside of their folder, too. */
export function listPurgedPlaces(
  { db, DIRS }: { db: Database; DIRS: LibraryFolders },
  ids: readonly string[],
): Map<string, PurgedPlaces> {
  const picturesOf = findPictures(DIRS, new Set(ids));
  return new Map(
    readAssets(db, ids).map((asset) => {
      const { source, addedAt, versions } = asset;
      const folder = placeOfFolder(DIRS, asset);
      const places = [
        ...(folder ? [folder, ...placesOfArchives(folder, asset)] : []),
        ...placesOfPictures(DIRS, asset),
        ...placesOfCopies(DIRS, asset, listDownloadedRows(db, asset.id)),
        ...foldersOfVersions(DIRS, asset),
        ...(picturesOf.get(asset.id) ?? []),
      ];
      return [asset.id, { places, asset: { source, addedAt, folder: asset.folder, versions } }];
    }),
  );
}

/** Earlier releases kept an archive without an entry of its own: only its members tell of it. */
function placesOfArchives(folder: OwnedTarget, { files }: ModelRow): OwnedTarget[] {
  const archives = new Set(
    readEntries(files).flatMap(({ archivePath }) => (archivePath ? archiveOf(String(archivePath)) : [])),
  );
  return [...archives]
    .filter((path) => isWithin(pathOfPlace(folder), path))
    .map((path) => ({ root: folder.root, name: relative(folder.root, path) }));
}

/** The pictures that the covers folder holds for assets, also those that no row names: their names begin with the id. */
function findPictures({ covers }: LibraryFolders, ids: ReadonlySet<string>): Map<string, OwnedTarget[]> {
  const pictures = existsSync(covers) ? readdirSync(covers) : []; // the user may have deleted all of them
  const names = pictures.flatMap((name) => {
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

/** What the tables around `models` hold of assets that went in another way: whom those rows belonged to. */
export function listStrayOwners(db: Database): string[] {
  return db
    .prepare<[], string>(`
      SELECT modelId FROM model_tags WHERE modelId NOT IN (SELECT id FROM models)
      UNION SELECT modelId FROM model_collections WHERE modelId NOT IN (SELECT id FROM models)
      UNION SELECT source_asset_id FROM asset_edges WHERE source_asset_id NOT IN (SELECT id FROM models)
      UNION SELECT target_asset_id FROM asset_edges WHERE target_asset_id NOT IN (SELECT id FROM models)
    `)
    .pluck()
    .all();
}
