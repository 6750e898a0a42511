import { randomUUID } from "node:crypto";
import { accessSync, constants, existsSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { removeWhenFree, renameWhenFree } from "../files/held-files.ts";
import { isLegacyImportDue } from "./legacy-library.ts";
import { hasBaseSchema } from "./migrations/base-schema.ts";
import { MIGRATIONS } from "./migrations/index.ts";
import { reserveFile, sqliteFilename } from "./sqlite-filename.ts";

const MAX_SCHEMA_VERSION = Math.max(...MIGRATIONS.map(({ version }) => version));

const UNUSABLE_FILE_CODES = new Set([
  "SQLITE_NOTADB",
  "SQLITE_CORRUPT",
  "SQLITE_CORRUPT_VTAB",
  "SQLITE_CORRUPT_SEQUENCE",
  "SQLITE_CORRUPT_INDEX",
]);

const CHECK_SETTINGS = ["cache_size = -65536", "mmap_size = 268435456"];

/** Whoever starts the server tells these refusals apart by their message alone. */
const invalidVersion = () => new Error("ERR_DB_SCHEMA_VERSION_INVALID");
const newerThanApp = () => new Error("ERR_DB_NEWER_THAN_APP");
const notSound = (cause?: unknown) => new Error("ERR_DB_INTEGRITY_CHECK", { cause });
const backupFailed = (cause: unknown) => new Error("ERR_DB_BACKUP_FAILED", { cause });
const backupOfOtherVersion = () => new Error("ERR_DB_BACKUP_VERSION");

/** An existing library that was looked at and not changed yet. */
export interface InspectedLibrary {
  /** The handle with which the server goes on; until then it only reads. */
  db: Database.Database;
  needsChanges: boolean;
  /** Whether another connection has written since. */
  hasChanged(): boolean;
  close(): void;
}

/**
 * Finds out whether an existing library is sound, known to this release and up to date, and copies one that has to
 * change. A library that is refused keeps every byte, and so does the log beside it.
 */
export async function inspectLibrary(
  databasePath: string,
  { backupDir, legacyPath, metadataDir }: { backupDir: string; legacyPath: string; metadataDir: string },
): Promise<InspectedLibrary> {
  accessSync(databasePath, constants.W_OK); // SQLite opens it all the same, and fails at every change
  refuseEmptied(databasePath, metadataDir);
  const filename = sqliteFilename(databasePath);
  const reader = openSnapshot(filename);
  let db: Database.Database | undefined;
  try {
    const version = schemaVersion(reader);
    const dataVersion = readDataVersion(reader);
    db = new Database(filename, { fileMustExist: true });
    db.pragma("query_only = ON");
    // The check reads every page, and many of them often.
    for (const setting of CHECK_SETTINGS) db.pragma(setting);
    verifyIntegrity(db);
    const needsChanges = hasPendingChanges(reader, version, legacyPath);
    if (needsChanges) await backupOrRefuse(reader, backupDir);
    reader.exec("COMMIT");
    return {
      db,
      needsChanges,
      hasChanged: () => readDataVersion(reader) !== dataVersion,
      close: () => reader.close(),
    };
  } catch (error) {
    // The reader goes last: a handle that may write would move the log into the library if it were the last to close.
    db?.close();
    reader.close();
    throw asRefusal(error);
  }
}

/** The highest migration that the library has seen; 0 for one without any. */
export function schemaVersion(db: Database.Database): number {
  const hasMigrations = db.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'schema_migrations'").get();
  if (!hasMigrations) return 0;
  const version = db.prepare("SELECT MAX(version) FROM schema_migrations").pluck().get() ?? 0;
  if (!Number.isSafeInteger(version) || (version as number) < 0) throw invalidVersion();
  if ((version as number) > MAX_SCHEMA_VERSION) throw newerThanApp();
  return version as number;
}

export function verifyIntegrity(db: Database.Database): void {
  const answers = db.prepare("PRAGMA integrity_check").pluck().all();
  if (answers.length !== 1 || answers[0] !== "ok") throw notSound(answers);
}

/** Copies exactly the state that the reader sees, checks the copy and returns its path. */
export async function backupPreMigration(reader: Database.Database, backupDir: string): Promise<string> {
  mkdirSync(backupDir, { recursive: true });
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const finalPath = join(backupDir, `plivora_premigration_${stamp}_${randomUUID()}.db`);
  const workingPath = `${finalPath}.partial`;
  reserveFile(workingPath);
  try {
    await reader.backup(sqliteFilename(workingPath));
    verifyCopy(workingPath, schemaVersion(reader));
    await renameWhenFree(workingPath, finalPath);
    return finalPath;
  } catch (error) {
    removeWhenFree(workingPath);
    throw error;
  }
}

async function backupOrRefuse(reader: Database.Database, backupDir: string): Promise<void> {
  try {
    await backupPreMigration(reader, backupDir);
  } catch (error) {
    throw backupFailed(error);
  }
}

function verifyCopy(path: string, expectedVersion: number): void {
  const copy = new Database(sqliteFilename(path), { fileMustExist: true });
  try {
    copy.pragma("journal_mode = DELETE"); // one file that is complete by itself
    verifyIntegrity(copy);
    if (schemaVersion(copy) !== expectedVersion) throw backupOfOtherVersion();
  } finally {
    copy.close();
  }
}

function hasPendingChanges(db: Database.Database, version: number, legacyPath: string): boolean {
  return (
    version < MAX_SCHEMA_VERSION ||
    !hasBaseSchema(db) ||
    db.prepare("SELECT 1 FROM models WHERE code IS NULL OR code = ''").get() !== undefined ||
    isLegacyImportDue(db, legacyPath)
  );
}

/** SQLite takes an emptied library for a new one and deletes the log, with the last changes in it. */
function refuseEmptied(databasePath: string, metadataDir: string): void {
  const isEmpty = (path: string) => !statSync(path, { throwIfNoEntry: false })?.size;
  const hadAssets = () => !isEmpty(`${databasePath}-wal`) || holdsRecords(metadataDir);
  if (isEmpty(databasePath) && hadAssets()) throw notSound();
}

function holdsRecords(metadataDir: string): boolean {
  return existsSync(metadataDir) && readdirSync(metadataDir).some((name) => name.endsWith(".json"));
}

/** A read-only handle whose open transaction holds on to the state that is inspected and copied. */
function openSnapshot(filename: string): Database.Database {
  try {
    return beginSnapshot(filename);
  } catch (error) {
    if (resultCode(error) !== "SQLITE_READONLY_ROLLBACK") throw error;
    rollBackInterruptedChange(filename);
    return beginSnapshot(filename);
  }
}

function beginSnapshot(filename: string): Database.Database {
  const reader = new Database(filename, { readonly: true, fileMustExist: true });
  try {
    reader.exec("BEGIN; SELECT 1 FROM sqlite_schema");
    return reader;
  } catch (error) {
    reader.close();
    throw asRefusal(error);
  }
}

/** A killed process may leave half a change and the journal to undo it, which takes a handle that may write. */
function rollBackInterruptedChange(filename: string): void {
  const db = new Database(filename, { fileMustExist: true });
  try {
    db.exec("SELECT 1 FROM sqlite_schema");
  } finally {
    db.close();
  }
}

function readDataVersion(db: Database.Database): unknown {
  return db.pragma("data_version", { simple: true });
}

function asRefusal(error: unknown): unknown {
  return UNUSABLE_FILE_CODES.has(resultCode(error)) ? notSound(error) : error;
}

function resultCode(error: unknown): string {
  return error instanceof Database.SqliteError ? error.code : "";
}
