import { readdirSync, writeFileSync } from "node:fs";
import { isAbsolute, join } from "node:path";
import type { Database } from "better-sqlite3";
import { Failure } from "../../../common/failure.ts";
import { makeFolder } from "../../core/managed-folders.ts";
import type { ModelRow } from "../../db/asset-record.ts";
import { isManagedFolder } from "../../files/asset-files.ts";
import { isReallyWithin, isWithin } from "../../files/contained-path.ts";
import { isIgnorableImportPath } from "../../files/import-file-filter.ts";
import { dropAllNotes, NOTES_FOLDER } from "../unfinished-notes.ts";
import type { LibraryFolders } from "./asset-places.ts";
import { hasFoundFolder } from "./found-folder.ts";
import { expectStorageDisk } from "./storage-disk.ts";

interface Library {
  db: Database;
  DIRS: LibraryFolders;
  DATA_DIR: string;
}

/** The storage folder of those who have chosen none. */
const USUAL_NAME = "downloads";
/**
 * Lies in each folder that was chosen, which may stay empty for a while. An empty one without it is the place of a disk that
 * isn't there now. No start ever writes it: without the disk, it would come to lie in just that place.
 */
const CHOSEN = ".plivora-storage";
/** Beside the files that no import takes, what operating systems put on each disk: it is as good as empty. */
const OF_EVERY_DISK =
  /^(lost\+found|\.trash(es|-\d+)?|\$recycle\.bin|system volume information|\.spotlight-v100|\.fseventsd)$/i;

const noFolder = () => new Failure(400, "The downloads folder must be an absolute path.");
const unusable = (cause: Error) => new Failure(400, `The downloads folder can't be used: ${cause.message}`);
const unsuitable = () =>
  new Failure(400, "Choose an empty folder that Plivora doesn't use for anything else.", {
    code: "STORAGE_FOLDER_UNSUITABLE",
  });

const diskMissing = (folder: string) =>
  Object.assign(
    new Error(
      `The storage folder ${folder} is empty. Connect its disk, or move the library's files there. ` +
        'If they are gone for good, set "downloadsDir" in config.json to "".',
    ),
    { code: "ENOENT", setting: "downloadsDir" },
  );

/**
 * Makes a folder ready to hold the assets' files from the next start on. All that lies in it will count as the library's
 * own, to be replaced and deleted: so one with anything else in it is refused, and stays as it is.
 */
export function prepareStorageFolder(library: Library, folder: unknown): void {
  if (typeof folder !== "string" || !isAbsolute(folder)) throw noFolder();
  try {
    if (!isSuitable(library, folder)) throw unsuitable();
    makeFolder(folder);
    // By notes that came along with somebody else's files, the next start would delete what lies there.
    if (!isSamePlace(folder, library.DIRS.downloads)) dropAllNotes({ ...library.DIRS, downloads: folder });
    writeFileSync(join(folder, CHOSEN), "");
  } catch (error) {
    throw error instanceof Failure ? error : unusable(error as Error);
  }
}

/**
 * Refuses to start while the disk of the chosen folder is missing: what came in then would lie below its place, and be out
 * of reach once it is back. From then on it has to stay.
 */
export function requireStorageDisk({ db, DIRS, DATA_DIR }: Library, chosen: unknown): void {
  if (chosen && !isReallyWithin(DATA_DIR, DIRS.downloads) && !isFilled(DIRS)) {
    const findFile = db.prepare("SELECT 1 FROM model_files WHERE downloaded = 1 AND localName <> '' LIMIT 1");
    if (findFile.get()) throw diskMissing(DIRS.downloads);
  }
  expectStorageDisk(DIRS.downloads);
}

/** Whether a folder with these names in it was chosen to hold the library's files, or has held some. */
export function isStorageFolder(names: readonly string[]): boolean {
  return names.includes(CHOSEN) || names.includes(NOTES_FOLDER);
}

function isSuitable(library: Library, folder: string): boolean {
  const { db, DIRS, DATA_DIR } = library;
  if (isSamePlace(folder, DIRS.downloads)) return true;
  if (isReallyWithin(folder, DATA_DIR)) return false;
  const names = listNames(folder).filter((name) => name !== CHOSEN && !isOfSystem(name));
  return holdsLibrary(db, names) || (names.length === 0 && !isTaken(library, folder));
}

/**
 * Whether the library's files lie there, or have lain there: those who have moved them by hand may have left out what is
 * hidden. A folder that was found for an asset has the user's own name, which may stand beside their originals, too.
 */
function holdsLibrary(db: Database, names: readonly string[]): boolean {
  if (names.includes(NOTES_FOLDER)) return true;
  return db
    .prepare<[string], Pick<ModelRow, "folder" | "sync_state" | "metaSourceMap">>(
      "SELECT folder, sync_state, metaSourceMap FROM models WHERE folder IN (SELECT value FROM json_each(?))",
    )
    .all(JSON.stringify(names))
    .some((asset) => isManagedFolder(asset.folder) && !hasFoundFolder(asset));
}

/** Covers, backups, plug-ins and the like have folders that may be empty, too. */
function isTaken({ DIRS, DATA_DIR }: Library, folder: string): boolean {
  const usual = join(DATA_DIR, USUAL_NAME);
  if (isSamePlace(folder, usual)) return false;
  const inDataFolder = readdirSync(DATA_DIR).map((name) => join(DATA_DIR, name));
  return [...Object.values(DIRS), ...inDataFolder].some((own) => isReallyWithin(own, folder));
}

function isSamePlace(one: string, other: string): boolean {
  return isReallyWithin(one, other) && isReallyWithin(other, one);
}

/** Whether anything lies in the storage folder. Other folders of the library may, and a start has just made them anew. */
function isFilled({ downloads, ...others }: LibraryFolders): boolean {
  const isOther = (path: string) => Object.values(others).some((folder) => isWithin(path, folder));
  return readdirSync(downloads).some((name) => !isOfSystem(name) && !isOther(join(downloads, name)));
}

function isOfSystem(name: string): boolean {
  return isIgnorableImportPath(name) || OF_EVERY_DISK.test(name);
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return [];
    throw error;
  }
}
