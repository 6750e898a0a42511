import { existsSync } from "node:fs";
import { basename, resolve } from "node:path";
import type { Database } from "better-sqlite3";
import { archiveAddress, readArchiveAddress } from "../../../common/archive-address.ts";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { type ModelRow, parseArr } from "../../db/asset-record.ts";
import { isManagedFolder, placeNewFile } from "../../files/asset-files.ts";
import { isWithin } from "../../files/contained-path.ts";
import { type RepairTally, repairAssets } from "./repair-tally.ts";

interface Library {
  db: Database;
  DATA_DIR: string;
  DIRS: { downloads: string };
}

/** Points files inside archives that lie elsewhere at the library's own copy of the archive, where there is one. */
export function repairArchivePaths(library: Library): Promise<RepairTally> {
  const writeFiles = library.db.prepare("UPDATE models SET files = ? WHERE id = ?");
  return repairAssets(library.db, "deleted = 0 AND files <> '[]'", (asset) => {
    const files = parseArr<AssetFileEntry>(asset.files);
    const repaired = files.map((entry) => useOwnArchive(library, asset, entry));
    const isChanged = repaired.some((entry, index) => entry !== files[index]);
    if (isChanged) writeFiles.run(JSON.stringify(repaired), asset.id);
    return isChanged;
  });
}

function useOwnArchive({ DATA_DIR, DIRS }: Library, { folder }: ModelRow, entry: AssetFileEntry): AssetFileEntry {
  const { archivePath, entryName = "" } = readArchiveAddress(entry.archivePath ?? "") ?? {};
  if (!archivePath || !isManagedFolder(folder)) return entry;
  if ([DATA_DIR, DIRS.downloads].some((own) => isWithin(own, resolve(archivePath)))) return entry;
  const { path } = placeNewFile(DIRS, { folder }, basename(archivePath).replace(/[^\w.-]/g, "_"));
  return existsSync(path) ? { ...entry, archivePath: archiveAddress({ archivePath: path, entryName }) } : entry;
}
