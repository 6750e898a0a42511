import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { Database } from "better-sqlite3";
import { archiveAddress, readArchiveAddress } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { IS_KEPT, type ModelRow, parseArr } from "../../db/asset-record.ts";
import { findOwnFile, isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { isWithin } from "../../files/contained-path.ts";
import { forEachAsset } from "../library-walk.ts";
import { type RepairTally, repairAssets } from "./repair-tally.ts";

interface Library {
  db: Database;
  DATA_DIR: string;
  DIRS: { downloads: string };
}

/** Points files inside archives that lie elsewhere at the library's own copy of the archive, where there is one. */
export function repairArchivePaths(library: Library): Promise<RepairTally> {
  return repairAssets(library.db, "deleted = 0 AND files <> '[]'", (asset) => useOwnArchives(library, asset));
}

/** Does the same for all assets that list such files, after the library's folders may have been moved. */
export async function followMovedArchives(library: Library, signal?: AbortSignal): Promise<void> {
  const listsMembers = `${IS_KEPT} AND files LIKE '%"archivePath"%'`;
  try {
    await forEachAsset(library.db, listsMembers, (asset) => useOwnArchives(library, asset), signal);
  } catch (error) {
    if (!signal?.aborted) console.warn("[archives] Moved archives could not be found:", (error as Error).message);
  }
}

/** Whether something had to be changed. */
function useOwnArchives(library: Library, asset: ModelRow): boolean {
  const files = parseArr<AssetFileEntry>(asset.files);
  const findArchive = createArchiveSearch(library, asset, files);
  let isChanged = false;
  const repaired = files.map((entry) => {
    const member = readArchiveAddress(entry.archivePath ?? "");
    const archivePath = member && findArchive(member.archivePath);
    if (!archivePath || archivePath === member.archivePath) return entry;
    isChanged = true;
    return { ...entry, archivePath: archiveAddress({ ...member, archivePath }) };
  });
  if (isChanged) library.db.prepare("UPDATE models SET files = ? WHERE id = ?").run(JSON.stringify(repaired), asset.id);
  return isChanged;
}

/** Answers where an archive of the asset lies now; null when the library has no copy. Hundreds of files may lie in one. */
function createArchiveSearch({ DATA_DIR, DIRS }: Library, asset: ModelRow, files: readonly AssetFileEntry[]) {
  const found = new Map<string, string | null>();
  return function findArchive(listed: string): string | null {
    if (!found.has(listed)) found.set(listed, isOwn(listed) ? listed : findCopy(listed));
    return found.get(listed)!;
  };

  function isOwn(path: string): boolean {
    return [DATA_DIR, DIRS.downloads].some((own) => isWithin(own, resolve(path))) && existsSync(path);
  }

  function findCopy(listed: string): string | null {
    const { folder } = asset;
    if (folder && !isManagedFolder(folder)) return null; // indexed in place: the archive is the user's own
    const copies = files.filter(({ localName, archivePath }) => localName && !archivePath);
    const copy =
      copies.find(({ originalArchive }) => originalArchive) ??
      copies.find(({ localName }) => nameOf(localName!) === nameOf(listed));
    const path = copy && findOwnFile(DIRS, asset, copy);
    if (path || !folder) return path ?? null;
    // Earlier releases stored the copy without an entry of its own.
    const stored = placeNewFile(DIRS, asset, nameOf(listed).replace(/[^\w.-]/g, "_")).path;
    return existsSync(stored) ? stored : null;
  }
}

/** The library may come from another system. */
function nameOf(path: string): string {
  return path.split(/[\\/]/).at(-1)!;
}
