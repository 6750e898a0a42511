import type { Database } from "better-sqlite3";
import type { ModelRow } from "../../db/asset-record.ts";
import { nameOnAnyDisk } from "../../files/name-spelling.ts";
import { forEachAsset } from "../library-walk.ts";
import { type LibraryFolders, pathOfRow, usedFiles } from "../places/asset-places.ts";

/** The ids of the assets that list a file, by its path as on any disk: a Mac's lists names in another spelling than ours. */
type FileUsers = Map<string, Set<string>>;

/** Looks at the whole library, assets in the trash and older versions of files included. */
export async function collectFileUsers(
  { db, DIRS }: { db: Database; DIRS: LibraryFolders },
  signal?: AbortSignal,
): Promise<FileUsers> {
  const users: FileUsers = new Map();
  const listRows = db
    .prepare<[string], string>("SELECT localName FROM model_files WHERE modelId = ? AND localName <> ''")
    .pluck();
  const noteFiles = async (asset: ModelRow, giveWay: () => Promise<void>) => {
    for (const localName of listRows.all(asset.id)) addFileUser(users, pathOfRow(DIRS, localName), asset.id);
    for (const path of usedFiles(DIRS, asset)) {
      addFileUser(users, path, asset.id);
      await giveWay();
    }
  };
  await forEachAsset(db, "TRUE", noteFiles, signal);
  return users;
}

export function addFileUser(users: FileUsers, path: string, assetId: string): void {
  const known = users.get(nameOnAnyDisk(path));
  if (known) known.add(assetId);
  else users.set(nameOnAnyDisk(path), new Set([assetId]));
}

export function fileUsersOf(users: FileUsers, path: string): string[] {
  return [...(users.get(nameOnAnyDisk(path)) ?? [])];
}
