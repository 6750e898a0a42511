import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import type { GenerateModelCode } from "./asset-code.ts";
import { noteCopiedVersions } from "./copied-versions.ts";
import { archiveLegacy, type ModelToRow } from "./legacy-library.ts";
import { reserveFile, sqliteFilename } from "./sqlite-filename.ts";
import { applyChanges } from "./startup-changes.ts";
import { type InspectedLibrary, inspectLibrary } from "./startup-safety.ts";

export interface LibraryOptions {
  /** The library's file, or ":memory:" for one that lasts as long as its handle. */
  databasePath: string;
  backupDir: string;
  /** The JSON file in which an earlier release kept the library. */
  legacyPath: string;
  /** Where the assets' own records lie: as long as there are any, an empty file is no new library. */
  metadataDir: string;
  modelToRow: ModelToRow;
  generateModelCode: GenerateModelCode;
}

const IN_MEMORY = ":memory:";

const HANDLE_SETTINGS = [
  "journal_mode = WAL",
  "synchronous = NORMAL",
  "busy_timeout = 5000",
  "cache_size = -65536", // KiB
  "mmap_size = 268435456",
  "temp_store = MEMORY",
  "wal_autocheckpoint = 100",
];

const changedDuringStartup = () => new Error("ERR_DB_CHANGED_DURING_STARTUP");

/**
 * Opens the library, for the life of the process. It is either brought fully to the newest version, in one transaction
 * and after a verified copy, or stays as it was; a damaged one or one of a newer release is refused untouched.
 */
export async function openLibrary(options: LibraryOptions): Promise<Database.Database> {
  const { databasePath, backupDir, legacyPath } = options;
  const isPersistent = databasePath !== IN_MEMORY;
  const isNew = !isPersistent || reserveLibrary(databasePath);
  const inspected = isNew ? undefined : await inspectLibrary(databasePath, options);
  const db = inspected?.db ?? new Database(sqliteFilename(databasePath), { fileMustExist: isPersistent });
  try {
    db.pragma("query_only = OFF");
    db.pragma("foreign_keys = ON");
    // Once a transaction has begun this would do nothing.
    if (isNew) db.pragma("auto_vacuum = INCREMENTAL");
    const hasImportedLegacy = changeLibrary(db, inspected, options);
    inspected?.close();
    // A library in memory is gone with the process: the old one must stay where the next start finds it.
    if (hasImportedLegacy && isPersistent) archiveLegacy(legacyPath);
    mkdirSync(backupDir, { recursive: true });
    if (!isNew) noteCopiedVersions(db);
    configure(db);
  } catch (error) {
    db.close();
    inspected?.close();
    throw error;
  }
  console.log("[DB] Integrity check: ok");
  return db;
}

/** Creates the file of a new library, so that no two processes take a missing one for theirs. False when it exists. */
function reserveLibrary(databasePath: string): boolean {
  mkdirSync(dirname(databasePath), { recursive: true });
  try {
    reserveFile(databasePath);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/** Holds the write lock from the last look at the library to the end of all changes. */
function changeLibrary(
  db: Database.Database,
  inspected: InspectedLibrary | undefined,
  options: LibraryOptions,
): boolean {
  if (inspected && !inspected.needsChanges) return false; // others may write to it all the time
  const change = db.transaction(() => {
    const isAsExpected = inspected ? !inspected.hasChanged() : isEmptyLibrary(db);
    if (!isAsExpected) throw changedDuringStartup();
    return applyChanges(db, options);
  });
  return change.immediate();
}

function isEmptyLibrary(db: Database.Database): boolean {
  return db.prepare("SELECT 1 FROM sqlite_schema").get() === undefined;
}

function configure(db: Database.Database): void {
  for (const setting of HANDLE_SETTINGS) db.pragma(setting);
  try {
    db.pragma("optimize");
  } catch {
    // only makes queries faster
  }
}
