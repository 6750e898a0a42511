import type { Database } from "better-sqlite3";
import { oneAtATime } from "../../../common/one-at-a-time.ts";
import { withRareCheckpoints } from "../../db/rare-checkpoints.ts";
import { withSpareRoom } from "../../db/spare-room.ts";
import { syncStoredRows } from "../../db/stored-rows.ts";
import { createTurnTaking } from "../../db/turn-taking.ts";
import { syncFolders } from "../../files/disk-sync.ts";
import { hasUnendedRemovals } from "../../files/whole-removal.ts";
import { createJobRunner } from "../../files/worker-jobs.ts";
import type { AssetServices } from "../asset-services.ts";
import { askLibrary } from "../library-questions.ts";
import type { LibraryFolders } from "../places/asset-places.ts";
import { withPlaceUsers } from "../places/current-place-users.ts";
import { requireSeenDisk } from "../places/storage-disk.ts";
import { dropNotes } from "../unfinished-notes.ts";
import { createFolderSearch } from "./contained-places.ts";
import type { RemovalJobs } from "./removal-worker.ts";

export interface PurgeLibrary extends Pick<AssetServices, "deleteMetadata"> {
  db: Database;
  DIRS: LibraryFolders;
}

interface PurgeResult {
  purged: ReadonlySet<string>;
  /** Why the files of an asset can't be removed, by its id: it stays in the trash. */
  failures: ReadonlyMap<string, Error>;
}

const IN_TRASH = 1;
/** Neither live nor in the trash: an asset that has lost files must not come back. */
const BEING_PURGED = 2;
/** Its files are gone and its row is emptied: it no longer tells what it had, and there is nothing left but to delete it. */
const EMPTIED = 3;
const ASSETS_AT_ONCE = 10;
const FILE_ROWS_AT_ONCE = 1000;
/** Each few make room for the next: all at once would take more than there is before the first one is gone. */
const ASSETS_ON_FULL_DISK = 200;

/** Two at once would each leave a file that assets of both have to the other. */
const inTurn = oneAtATime();
/** An asset may have thousands of files, on a slow disk: a removal that is broken off would leave half of them. */
const removeFiles = createJobRunner<RemovalJobs>("server/assets/trash/removal-worker", {
  timeoutMs: 24 * 60 * 60 * 1000,
  heapMib: 2048, // all files are listed before the first one goes
});

/** Removes assets of the trash for good, with their files, their sidecars and their rows. Others have their turn meanwhile. */
export function purgeAssets(library: PurgeLibrary, ids: readonly string[]): Promise<PurgeResult> {
  return inTurn(async () => {
    requireSeenDisk(library.DIRS.downloads);
    const purged = new Set<string>();
    const failures = new Map<string, Error>();
    const { db } = library;
    await withSpareRoom(db.name, async (isDiskFull) => {
      if (!isDiskFull) return withRareCheckpoints(db, () => purge(library, ids, { purged, failures }));
      for (let start = 0; start < ids.length; start += ASSETS_ON_FULL_DISK) {
        const some = { purged: new Set<string>(), failures };
        await purge(library, ids.slice(start, start + ASSETS_ON_FULL_DISK), some);
        for (const id of some.purged) purged.add(id);
      }
    });
    return { purged, failures };
  });
}

async function purge(
  library: PurgeLibrary,
  wanted: readonly string[],
  { purged, failures }: { purged: Set<string>; failures: Map<string, Error> },
): Promise<void> {
  const { db } = library;
  // From here on nobody brings them back or gives them files, so what is found then is all there is.
  const ids = await inSteps(wanted, (some) => markAs(db, some, BEING_PURGED));
  await syncStoredRows(db); // after a power failure, too
  try {
    await removeAssetFiles(library, ids, { purged, failures });
  } catch (error) {
    const left = ids.filter((id) => !purged.has(id));
    markAs(db, left, IN_TRASH);
    throw error;
  }
  // On another disk than the library's, a power failure could bring files back that no row leads to any more.
  await syncFolders([library.DIRS.downloads]).catch(() => {});
  await clearManyFileRows(db, purged);
  await inSteps([...purged], createRowClearing(db));
  const writeRows = db.transaction(() => {
    deleteRows(db, [...purged]);
    markAs(db, [...failures.keys()], IN_TRASH);
  });
  writeRows.immediate();
}

async function removeAssetFiles(
  library: PurgeLibrary,
  ids: readonly string[],
  { purged, failures }: { purged: Set<string>; failures: Map<string, Error> },
): Promise<void> {
  const { downloads, covers, images } = library.DIRS;
  const dirs = { downloads, covers, images };
  const assets = await askLibrary(library.db, "listPurgedPlaces", dirs, ids);
  const giveWay = createTurnTaking();
  const allPlaces = [...assets.values()].flatMap(({ places }) => places);
  await withPlaceUsers(library, allPlaces, async (isUnused) => {
    for (const [id, { places, asset }] of assets) {
      await giveWay();
      const isLeaving = (user: string) => user === id || purged.has(user);
      const folders = places.filter((place) => place.recursive && isUnused(place, isLeaving));
      const liesInOne = createFolderSearch(folders); // nobody uses what is in there, and it may be thousands of files
      const unused = places.filter((place) => liesInOne(place) || isUnused(place, isLeaving));
      try {
        await removeFiles("removePlaces", dirs, unused, asset);
        requireSeenDisk(downloads); // else they may still be on it
        purged.add(id);
        dropNotes(library.DIRS, id); // those of its import may still be there, held by a virus scanner then
        removeSidecar(library, id);
      } catch (error) {
        failures.set(id, error as Error);
      }
    }
  });
}

/** Changes the rows of a few assets at a time: each by itself takes several times as long, and all at once hold up everybody. */
async function inSteps(ids: readonly string[], change: (ids: readonly string[]) => string[]): Promise<string[]> {
  const giveWay = createTurnTaking();
  const changed: string[] = [];
  for (let start = 0; start < ids.length; start += ASSETS_AT_ONCE) {
    await giveWay();
    changed.push(...change(ids.slice(start, start + ASSETS_AT_ONCE)));
  }
  return changed;
}

/** Brings to an end what the end of the process has cut off. */
export async function finishPurges(library: PurgeLibrary): Promise<void> {
  const { db, DIRS } = library;
  const roots = [DIRS.downloads, DIRS.covers, DIRS.images].filter(hasUnendedRemovals);
  if (roots.length > 0) await removeFiles("endRemovals", roots);
  const findIds = db.prepare<[number], string>("SELECT id FROM models WHERE deleted = ?").pluck();
  const emptied = findIds.all(EMPTIED);
  if (emptied.length > 0) db.transaction(() => deleteRows(db, emptied)).immediate();
  const ids = findIds.all(BEING_PURGED);
  if (ids.length === 0) return;
  for (const [id, { message }] of (await purgeAssets(library, ids)).failures) {
    console.warn("[trash] Asset stays in the trash:", id, message);
  }
}

/** Answers which of the assets could be marked: none that is live or gone. */
function markAs(db: Database, ids: readonly string[], state: typeof IN_TRASH | typeof BEING_PURGED): string[] {
  return db
    .prepare<[number, string], string>(`
      UPDATE models SET deleted = ?
      WHERE +deleted <> 0 AND id IN (SELECT value FROM json_each(?))
      RETURNING id
    `)
    .pluck()
    .all(state, JSON.stringify(ids));
}

function removeSidecar({ deleteMetadata }: PurgeLibrary, id: string): void {
  try {
    deleteMetadata(id);
  } catch (error) {
    // The files are gone, so the asset has to go as well.
    console.warn("[trash] Sidecar stays:", id, (error as Error).message);
  }
}

/**
 * Takes an asset that is being purged out of the indexes, and its rows out of the tables around it. Most of the time that
 * a row takes to delete goes there, and all assets of a purge are deleted at once. The code stays: a start that finds a row
 * without one takes the library for one of an earlier version, and copies all of it first.
 */
function createRowClearing(db: Database): (ids: readonly string[]) => string[] {
  const indexed = db
    .prepare<[], string>(`
      SELECT DISTINCT part.name FROM pragma_index_list('models') AS list, pragma_index_info(list.name) AS part
      WHERE part.name NOT IN ('id', 'name', 'deleted', 'code')
    `)
    .pluck()
    .all();
  const emptied = [...indexed, "notes", "tags"].map((column) => `${column} = NULL`);
  const clearAsset = db.prepare(
    `UPDATE models SET deleted = ${EMPTIED}, name = '', ${emptied.join(", ")} WHERE id = ?`,
  );
  const clearOthers = ["model_files", "model_tags"].map((table) =>
    db.prepare(`DELETE FROM ${table} WHERE modelId = ?`),
  );
  return db.transaction((ids: readonly string[]) => {
    for (const id of ids) for (const statement of [clearAsset, ...clearOthers]) statement.run(id);
    return [...ids];
  }).immediate;
}

/** An asset may have a hundred thousand files, whose rows would hold up everybody when they all went at once. */
async function clearManyFileRows(db: Database, ids: Iterable<string>): Promise<void> {
  const giveWay = createTurnTaking();
  const hasMany = db.prepare(`SELECT 1 FROM model_files WHERE modelId = ? LIMIT 1 OFFSET ${FILE_ROWS_AT_ONCE}`);
  const deleteSome = db.prepare(`
    DELETE FROM model_files
    WHERE rowid IN (SELECT rowid FROM model_files WHERE modelId = ? LIMIT ${FILE_ROWS_AT_ONCE})
  `);
  for (const id of ids) {
    await giveWay();
    while (hasMany.get(id)) {
      deleteSome.run(id);
      await giveWay();
    }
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
