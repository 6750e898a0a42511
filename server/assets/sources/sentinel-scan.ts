import { randomUUID } from "node:crypto";
import { relative, sep } from "node:path";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { isManagedFolder } from "../../files/asset-files.ts";
import { forEachAsset } from "../library-walk.ts";
import { noteFoundFolder } from "../places/found-folder.ts";
import { isOfKeptVersion } from "../versions/kept-files.ts";
import { indexContent } from "./content-index.ts";
import type { ReanchorServices } from "./file-integrity.ts";
import { addFileUser, collectFileUsers, fileUsersOf } from "./file-users.ts";
import { type FiledAsset, findManagedFiles, managedEntries } from "./managed-entries.ts";
import { moveFileRows } from "./moved-file-rows.ts";

export interface ScanResult {
  /** How many different contents were found. */
  scanned: number;
  reanchored: number;
}

/** Where all files of an asset were found. */
interface NewPlace {
  /** That of its main file, below the downloads folder. */
  newPath: string;
  folder: string | null;
  files: string;
  paths: readonly string[];
}

const ORPHANED = "deleted = 0 AND sync_state = 'orphaned'";

/**
 * Looks through the downloads folder for the files of orphaned assets, by their content, and points each asset at the
 * place where all of its files are. What another asset lists is never taken.
 */
export async function runSentinelScan(services: ReanchorServices, signal?: AbortSignal): Promise<ScanResult> {
  const { db, DIRS, emitEvent } = services;
  const found = await indexContent(DIRS.downloads, await findSearched(services, signal), signal);
  console.log(`[ReanchorEngine] Sentinel: ${found.size} file(s) indexed`);

  const writePlace = db.prepare(`
    UPDATE models
    SET files = @files, folder = @folder, metaSourceMap = @metaSourceMap,
      sync_state = 'reanchored', last_seen_at = datetime('now'), version = version + 1
    WHERE id = @id AND ${ORPHANED} AND folder IS ? AND files IS ? AND metaSourceMap IS ?
  `);
  const users = await collectFileUsers(services, signal); // anew, since reading a large folder takes its time
  let reanchored = 0;
  await forEachAsset(db, `${ORPHANED} AND fileHash <> ''`, reanchor, signal);
  recordScan(db, { dir: DIRS.downloads, found: found.size, reanchored });
  return { scanned: found.size, reanchored };

  async function reanchor(asset: ModelRow, giveWay: () => Promise<void>): Promise<void> {
    const place = await findNewPlace(asset, giveWay);
    if (!place || !db.transaction(() => move(asset, place)).immediate()) return;
    const { id, name } = asset;
    const { newPath } = place;
    for (const path of place.paths) addFileUser(users, path, id);
    reanchored++;
    emitEvent("model.reanchored", "system", "reanchor", { id, name, newPath, method: "hash_match" });
    console.log(`[ReanchorEngine] Reanchored "${name}" → ${newPath}`);
  }

  /** False when somebody has changed the asset while its files were looked for. */
  function move(asset: ModelRow, place: NewPlace): boolean {
    const { id, folder, files, metaSourceMap } = asset;
    const moved = { id, folder: place.folder, files: place.files, metaSourceMap: noteFoundFolder(metaSourceMap) };
    if (writePlace.run(moved, folder, files, metaSourceMap).changes === 0) return false;
    moveFileRows(services, asset, place);
    return true;
  }

  async function findNewPlace(asset: ModelRow, giveWay: () => Promise<void>): Promise<NewPlace | null> {
    const isInPlace = asset.folder && !isManagedFolder(asset.folder);
    if (isInPlace || managedEntries(asset).length === 0) return null;
    const isFree = (path: string) => fileUsersOf(users, path).every((user) => user === asset.id);
    for (const path of found.get(asset.fileHash!)?.filter(isFree) ?? []) {
      const newPath = relative(DIRS.downloads, path);
      const moved = moveMainFile(asset, newPath);
      const paths = await findManagedFiles(DIRS, moved, giveWay);
      if (paths?.every(isFree)) return { newPath, paths, ...moved };
    }
    return null;
  }
}

/** Files of assets that have all of theirs needn't be read, which spares the search nearly the whole library. */
async function findSearched({ db, DIRS }: ReanchorServices, signal?: AbortSignal): Promise<(path: string) => boolean> {
  const users = await collectFileUsers({ db, DIRS }, signal);
  const orphans = new Set(db.prepare<[], string>(`SELECT id FROM models WHERE ${ORPHANED}`).pluck().all());
  return (path) => !isOfKeptVersion(path) && fileUsersOf(users, path).every((user) => orphans.has(user));
}

/** The asset with its main file at a path below the downloads folder; the others lie as before, in the new folder. */
function moveMainFile(asset: FiledAsset, newPath: string): { folder: string | null; files: string } {
  const [first, ...rest] = newPath.split(sep);
  const place = rest.length > 0 ? { folder: first!, localName: rest.join(sep) } : { folder: null, localName: newPath };
  const [main] = managedEntries(asset);
  const files = parseArr<AssetFileEntry>(asset.files).map((entry) =>
    entry?.localName === main!.localName && entry.downloaded ? { ...entry, localName: place.localName } : entry,
  );
  return { folder: place.folder, files: JSON.stringify(files) };
}

function recordScan(db: Database, scan: { dir: string; found: number; reanchored: number }): void {
  try {
    db.prepare(`
      INSERT INTO sentinel_scans (id, dir, found, reanchored)
      VALUES (@id, @dir, @found, @reanchored)
    `).run({ id: randomUUID(), ...scan });
  } catch {
    // The record only tells that there was a search; what it found stands.
  }
}
