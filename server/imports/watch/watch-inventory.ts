import { createHash } from "node:crypto";
import { lstat } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { isStorageFolder } from "../../assets/places/storage-folder.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { createOwnFolderTest } from "../own-folders.ts";

/** As much of a file as tells whether it has changed. */
export interface FileState {
  size: number;
  /** In whole milliseconds. */
  mtimeMs: number;
}

/** The files below a watched folder by their relative paths, with forward slashes. */
export type WatchInventory = Map<string, FileState>;

export interface ChangedFiles {
  paths: string[];
  states: FileState[];
  /** The same for the same files in the same states. */
  signature: string;
}

/** Beside what others keep there: an export into the watched folder while it isn't whole, and the one that it replaces. */
const SKIPPED_FOLDER = /^(__MACOSX|\.git|\.plivora-export-.*\.(part|backup))$/;
const FILES_AT_ONCE = 32;
/** Takes half the time of the one in `fs/promises`, which counts for thousands of files every few seconds. */
const readState = promisify(lstat);

const tooManyFiles = (maximum: number) =>
  Object.assign(new Error(`Watch folder exceeds the ${maximum.toLocaleString("en-US")} file safety limit.`), {
    code: "WATCH_FOLDER_LIMIT",
  });

/**
 * Links are never followed. One folder or file that can't be read fails the whole inventory. The library's own folders
 * are left out: what an import writes there would be the next one to import. So are those in which it keeps its files from
 * the next start on, or has kept them.
 */
export async function takeWatchInventory(
  rootPath: string,
  { maximumFiles, libraryFolders }: { maximumFiles: number; libraryFolders: readonly string[] },
): Promise<WatchInventory> {
  const inventory: WatchInventory = new Map();
  const folders = [""];
  const isOwnFolder = createOwnFolderTest(rootPath, libraryFolders);
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const entries = await readdir(join(rootPath, folder), { withFileTypes: true });
    const names = entries.map(({ name }) => name);
    if (folder && (isOwnFolder(folder) || isStorageFolder(names))) continue;
    const files: string[] = [];
    for (const entry of entries) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isDirectory() && !SKIPPED_FOLDER.test(entry.name)) folders.push(path);
      if (entry.isFile() && !isIgnorableImportPath(entry.name)) files.push(path);
    }
    if (inventory.size + files.length > maximumFiles) throw tooManyFiles(maximumFiles);
    for (let start = 0; start < files.length; start += FILES_AT_ONCE) {
      const paths = files.slice(start, start + FILES_AT_ONCE);
      const states = await Promise.all(paths.map((path) => measureFile(`${rootPath}/${path}`)));
      for (const [index, path] of paths.entries()) inventory.set(path, states[index]!);
    }
  }
  return inventory;
}

/** What is new or different. A file that is gone is no change: there is nothing to import. */
export function findChangedFiles(inventory: WatchInventory, previous: WatchInventory): ChangedFiles {
  const changed = [...inventory].filter(([path, { size, mtimeMs }]) => {
    const known = previous.get(path);
    return known?.size !== size || known.mtimeMs !== mtimeMs;
  });
  changed.sort(([one], [other]) => (one < other ? -1 : 1));
  return {
    paths: changed.map(([path]) => path),
    states: changed.map(([, state]) => state),
    signature: createHash("sha256").update(JSON.stringify(changed)).digest("hex"),
  };
}

async function measureFile(path: string): Promise<FileState> {
  const { size, mtimeMs } = await readState(path);
  return { size, mtimeMs: Math.trunc(mtimeMs) };
}
