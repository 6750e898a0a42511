import { existsSync, readdirSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import type { OwnedTarget } from "../../files/owned-path-operations.ts";
import { groupBy } from "../group-by.ts";
import {
  type LibraryFolders,
  pathOfPlace,
  placeOfFolder,
  placesOfCopies,
  placesOfPictures,
} from "../places/asset-places.ts";
import { holdsWorkSince } from "../places/unlisted-files.ts";
import { placesOfSnapshots } from "../versions/kept-files.ts";

/** Some file systems keep times in steps of two seconds. */
const STEP_MS = 2000;

/** Everything that the library keeps for each of the assets; older ones have files outside of their folder, too. */
export function listPurgedPlaces(
  { db, DIRS }: { db: Database; DIRS: LibraryFolders },
  ids: readonly string[],
): Map<string, OwnedTarget[]> {
  const picturesOf = findPictures(DIRS, new Set(ids));
  return new Map(
    readAssets(db, ids).map((asset) => {
      const folder = placeOfFolder(DIRS, asset);
      const copies = placesOfCopies(DIRS, asset, listDownloadedRows(db, asset.id));
      const pictures = placesOfPictures(DIRS, asset);
      const versions = placesOfSnapshots(DIRS, asset);
      const own = [...pictures, ...copies];
      const known = new Set([...own.map(pathOfPlace), ...versions.paths]);
      const folders = [...(folder ? [folder] : []), ...versions.folders];
      const whole = folders.filter((one) => !holdsOtherWork(one, asset, known));
      return [asset.id, [...whole, ...own, ...(picturesOf.get(asset.id) ?? [])]];
    }),
  );
}

/** Then the folder stays, and the asset's own files go one by one. */
function holdsOtherWork(folder: OwnedTarget, { addedAt }: ModelRow, known: ReadonlySet<string>): boolean {
  const path = pathOfPlace(folder);
  return existsSync(path) && holdsWorkSince(path, known, Date.parse(addedAt ?? "") + STEP_MS);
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
