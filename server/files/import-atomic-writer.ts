import { createHash } from "node:crypto";
import { existsSync, linkSync, lstatSync, mkdirSync, readdirSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import type { Database } from "better-sqlite3";
import { syncContent, syncFolders } from "./disk-sync.ts";
import { removeWhenFree, renameWhenFreeSync, untilFree } from "./held-files.ts";
import { nameOnAnyDisk } from "./name-spelling.ts";

type WriterState = "staging" | "committed" | "aborted";

interface StagedEntry {
  finalPath: string;
  temporaryPath: string;
  backupPath: string;
  kind: "file" | "directory";
  /** Whether its content is on the disk. */
  isSettled: boolean;
  isPromoted: boolean;
  hasReplaced: boolean;
}

/**
 * Lets files and the rows that describe them appear together or not at all. The caller stages its destinations, fills
 * the hidden paths that it gets for them, has them settled, and commits.
 */
export interface AtomicImportWriter {
  readonly state: WriterState;
  /** Answers the path at which the caller writes the whole file. */
  stageFile(finalPath: string): string;
  /** Answers an empty folder that the caller fills. */
  stageDirectory(finalPath: string): string;
  /** Forgets a destination again; false when it was never staged. */
  discard(finalPath: string): boolean;
  /**
   * Waits until everything that was staged is on the disk: a power failure may leave the rows, and files that were only
   * about to be written would be empty then. That can take long, so it comes before the transaction, which refuses what
   * isn't settled. New files also get their names here, which no row may tell of before they are on the disk.
   */
  settle(): Promise<void>;
  /** Waits until the names that the commit has given, to folders and in the place of other files, are on the disk, too. */
  settleNames(): Promise<void>;
  /** Puts everything in place and runs the database write in one transaction; any failure undoes it all. */
  commit(databaseWrite: () => void): void;
  /**
   * The same as a part of the caller's transaction, which goes on after a failure. Answers what the caller has to call
   * with the end of that transaction: were its rows not stored, the files go too.
   */
  commitWithin(databaseWrite: () => void): (isStored: boolean) => void;
  abort(): void;
}

/** Where files are about to appear, as on a disk that takes most spellings for one. */
const stagedPaths = new Set<string>();

/**
 * Whether there is something at a path, or will be when somebody's commit is done. A name that is written in another way
 * counts, too: the folder may move to a disk that takes both for one, and one of the files would be lost there.
 */
export function isPathTaken(path: string): boolean {
  return stagedPaths.has(nameOnAnyDisk(resolve(path))) || existsSync(path) || hasTwin(path);
}

const LOOK_LASTS_MS = 1_000;
let lastLook = { folder: "", names: new Set<string>(), endsAt: 0 };

/** To look through 50,000 files takes 65 ms, and thousands may be added in a row: one look serves for all that come soon. */
function hasTwin(path: string): boolean {
  const folder = dirname(path);
  const name = nameOnAnyDisk(basename(path));
  const isRecent = lastLook.folder === folder && performance.now() < lastLook.endsAt;
  if (!isRecent || lastLook.names.has(name)) {
    const names = new Set(existsSync(folder) ? readdirSync(folder).map(nameOnAnyDisk) : []);
    lastLook = { folder, names, endsAt: performance.now() + LOOK_LASTS_MS };
    if (names.has(name)) return true;
  }
  lastLook.names.add(name); // whoever asks is about to take it
  return false;
}

/** Names of 255 bytes are the longest that common file systems take. */
const MAX_NAME_BYTES = 255;

export function createAtomicImportWriter({
  db,
  operationId,
  requireDisk,
  notes,
}: {
  db: Pick<Database, "transaction">;
  operationId: string;
  /** Throws when the disk has gone on which the files lie. */
  requireDisk?: () => void;
  /** Hears of each destination before anything is written for it, and keeps that in a file. */
  notes?: { path: string; add(finalPath: string): void };
}): AtomicImportWriter {
  if (typeof db?.transaction !== "function") throw new Error("Atomic import writer requires a SQLite database.");
  const operation = safeOperationId(operationId);
  const entries = new Map<string, StagedEntry>();
  let state: WriterState = "staging";
  return {
    get state() {
      return state;
    },
    stageFile: (finalPath) => stage(finalPath, "file"),
    stageDirectory,
    discard,
    settle,
    settleNames,
    commit,
    commitWithin,
    abort,
  };

  function stageDirectory(finalPath: string): string {
    if (finalPath && existsSync(finalPath)) throw destinationExists(finalPath);
    return stage(finalPath, "directory");
  }

  function stage(destination: string, kind: StagedEntry["kind"]): string {
    requireStaging();
    if (!destination) throw new Error("Atomic import destination is required.");
    const finalPath = resolve(destination);
    if (entries.has(finalPath)) {
      throw new Error(`Atomic import destination was registered twice: ${basename(finalPath)}`);
    }
    const { temporaryPath, backupPath } = hiddenPaths(finalPath, operation);
    notes?.add(finalPath);
    mkdirSync(dirname(finalPath), { recursive: true });
    remove(temporaryPath);
    remove(backupPath);
    if (kind === "directory") mkdirSync(temporaryPath);
    const progress = { isSettled: false, isPromoted: false, hasReplaced: false };
    entries.set(finalPath, { finalPath, temporaryPath, backupPath, kind, ...progress });
    stagedPaths.add(nameOnAnyDisk(finalPath));
    return temporaryPath;
  }

  function discard(finalPath: string): boolean {
    requireStaging();
    const entry = entries.get(resolve(finalPath));
    if (!entry) return false;
    takeBack(entry);
    stagedPaths.delete(nameOnAnyDisk(entry.finalPath));
    return entries.delete(entry.finalPath);
  }

  async function settle(): Promise<void> {
    requireStaging();
    const written = [...entries.values()].filter(({ isSettled }) => !isSettled);
    // Only the notes lead to a file that no row names. A folder is found without, and an import may have thousands.
    const needsNotes = notes && written.some(({ kind }) => kind === "file");
    await syncContent([...written.map(({ temporaryPath }) => temporaryPath), ...(needsNotes ? [notes.path] : [])]);
    await Promise.all(written.map(({ temporaryPath }) => untilFree(temporaryPath)));
    requireStaging();
    for (const entry of written) entry.isSettled = true;
    const newFiles = written.filter(
      ({ kind, finalPath, temporaryPath }) => kind === "file" && !existsSync(finalPath) && existsSync(temporaryPath),
    );
    for (const entry of newFiles) promote(entry);
    await syncNames(newFiles);
  }

  async function settleNames(): Promise<void> {
    await syncNames([...entries.values()].filter(({ kind, hasReplaced }) => kind === "directory" || hasReplaced));
  }

  function commit(databaseWrite: () => void) {
    commitWithin(databaseWrite)(true);
  }

  function commitWithin(databaseWrite: () => void) {
    requireStaging();
    if (typeof databaseWrite !== "function") throw new Error("Atomic import database write callback is required.");
    for (const { isSettled, finalPath } of entries.values()) if (!isSettled) throw notSettled(finalPath);
    requireDisk?.(); // to copy large files takes long
    try {
      db.transaction(() => {
        databaseWrite();
        // Last: should the process end before the rows are stored, the files would stay without anybody to know them.
        for (const entry of entries.values()) promote(entry);
      }).immediate();
    } catch (error) {
      rollBack();
      throw error;
    }
    state = "committed";
    freePaths();
    return end;
  }

  function end(isStored: boolean) {
    if (!isStored) rollBack();
    else for (const { backupPath, hasReplaced } of entries.values()) if (hasReplaced) remove(backupPath);
  }

  function abort() {
    if (state === "staging") rollBack();
  }

  function rollBack() {
    for (const entry of [...entries.values()].reverse()) takeBack(entry);
    state = "aborted";
    freePaths();
  }

  function freePaths() {
    for (const { finalPath } of entries.values()) stagedPaths.delete(nameOnAnyDisk(finalPath));
  }

  function requireStaging() {
    if (state !== "staging") throw new Error(`Atomic import writer is ${state}.`);
  }
}

function syncNames(entries: readonly StagedEntry[]): Promise<void> {
  return syncFolders(entries.map(({ finalPath }) => dirname(finalPath)));
}

/** Where a writer keeps the new content of a destination until its commit, and the former one until it is done. */
export function hiddenPaths(finalPath: string, operationId: string): { temporaryPath: string; backupPath: string } {
  const operation = safeOperationId(operationId);
  return {
    temporaryPath: hiddenSibling(finalPath, `.${operation}.part`),
    backupPath: hiddenSibling(finalPath, `.${operation}.rollback`),
  };
}

const destinationExists = (path: string) => new Error(`Atomic import destination already exists: ${basename(path)}`);

const notSettled = (path: string) => new Error(`Atomic import content isn't settled: ${basename(path)}`);

function safeOperationId(operationId: string): string {
  const safe = String(operationId ?? "")
    .replace(/[^A-Za-z0-9_-]/g, "")
    .slice(0, 64);
  if (!safe) throw new Error("Atomic import writer requires an operation id.");
  return safe;
}

function promote(entry: StagedEntry): void {
  const { finalPath, temporaryPath, backupPath, kind, isPromoted } = entry;
  if (!existsSync(isPromoted ? finalPath : temporaryPath)) {
    throw new Error(`Atomic import staged ${kind} is missing: ${basename(finalPath)}`);
  }
  if (isPromoted) return; // a new file, since it was settled
  const existing = lstatSync(finalPath, { throwIfNoEntry: false });
  if (existing) {
    if (kind === "directory" || existing.isDirectory()) throw destinationExists(finalPath);
    keepBackup(finalPath, backupPath);
    entry.hasReplaced = true;
  }
  renameWhenFreeSync(temporaryPath, finalPath);
  entry.isPromoted = true;
}

/** A second name for the old file: should the process end now, the file is still in its place. */
function keepBackup(finalPath: string, backupPath: string): void {
  try {
    linkSync(finalPath, backupPath);
  } catch {
    // Not every file system has hard links.
    renameWhenFreeSync(finalPath, backupPath);
  }
}

function takeBack(entry: StagedEntry): void {
  const { finalPath, temporaryPath, backupPath } = entry;
  if (entry.isPromoted) remove(finalPath);
  remove(temporaryPath);
  entry.isPromoted = false;
  if (entry.hasReplaced && !moveBack(backupPath, finalPath)) return;
  remove(backupPath);
}

/** False when the only copy of the replaced file is the backup. */
function moveBack(backupPath: string, finalPath: string): boolean {
  try {
    if (existsSync(backupPath)) renameWhenFreeSync(backupPath, finalPath);
    return true;
  } catch {
    return false;
  }
}

/** What can't be removed stays as a hidden file: no reason to fail an import. */
function remove(path: string): void {
  try {
    // Mostly there is nothing, and to find that out is what takes `rmSync` longest.
    if (lstatSync(path, { throwIfNoEntry: false })) removeWhenFree(path, { recursive: true });
  } catch {}
}

/** A name that would grow too long is cut, and told apart by a digest of the whole. */
function hiddenSibling(path: string, ending: string): string {
  const name = basename(path);
  const roomBytes = MAX_NAME_BYTES - 1 - ending.length;
  if (Buffer.byteLength(name) <= roomBytes) return join(dirname(path), `.${name}${ending}`);
  const digest = createHash("sha256").update(name).digest("hex").slice(0, 16);
  return join(dirname(path), `.${cutToBytes(name, roomBytes - digest.length - 1)}~${digest}${ending}`);
}

function cutToBytes(text: string, maxBytes: number): string {
  let cut = "";
  let bytes = 0;
  for (const character of text) {
    bytes += Buffer.byteLength(character);
    if (bytes > maxBytes) break;
    cut += character;
  }
  return cut;
}
