import { randomUUID } from "node:crypto";
import { appendFileSync, existsSync, lstatSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import type { Database } from "better-sqlite3";
import { isPlainRecord } from "../../common/exact-record.ts";
import { tryParse } from "../db/asset-record.ts";
import { isReallyWithin, isWithin } from "../files/contained-path.ts";
import { removeWhenFree, whenScannedSync } from "../files/held-files.ts";
import { type AtomicImportWriter, createAtomicImportWriter } from "../files/import-atomic-writer.ts";
import { requireSeenDisk } from "./places/storage-disk.ts";

/** Below the downloads folder: a file for each operation under way, with a line for everything that it touches. */
export const NOTES_FOLDER = ".unfinished";

export interface NotedFolders {
  downloads: string;
  covers: string;
}

/** A file or a folder that an operation adds, replaces or removes. */
export interface NotedFile {
  place: keyof NotedFolders;
  /** Relative to that folder. */
  name: string;
  /** The asset whose file is replaced. What is new or is to go has none: it may only stay if a row names it. */
  assetId?: string;
}

/**
 * Notes a file that may only stay if a row names it. Files and rows can't be changed in one step: should the process end
 * between the two, the note lets the next start tidy up. Answers how to drop it.
 */
export function noteFile(DIRS: NotedFolders, path: string): () => void {
  const operationId = randomUUID();
  try {
    addNote(DIRS, operationId, path);
  } catch {
    // On a full disk there is no room for it, and the user may be about to make some.
  }
  return () => dropNotes(DIRS, operationId);
}

/**
 * Opens a writer for files of an asset, which leaves a note of each. Whatever isn't committed is taken back when it is
 * closed.
 */
export function openNotedWriter(
  { db, DIRS }: { db: Database; DIRS: NotedFolders },
  { assetId, operationId }: { assetId: string; operationId: string },
): { writer: AtomicImportWriter; close: () => void } {
  const requireDisk = () => requireSeenDisk(DIRS.downloads);
  requireDisk();
  const writer = createAtomicImportWriter({
    db,
    operationId,
    requireDisk,
    notes: {
      path: pathOfNotes(DIRS, operationId),
      add: (path) => addNote(DIRS, operationId, path, existsSync(path) ? assetId : undefined),
    },
  });
  return {
    writer,
    close() {
      writer.abort();
      dropNotes(DIRS, operationId);
    },
  };
}

/** What operations have left that the previous process didn't bring to an end. */
export function readNotes(DIRS: NotedFolders): { operationId: string; files: NotedFile[] }[] {
  return listOperations(DIRS).map((operationId) => {
    const lines = readFileSync(pathOfNotes(DIRS, operationId), "utf8").split("\n");
    // A line that was cut off names nothing that is there: it comes before the file.
    const notes = lines.map((line) => tryParse<unknown>(line, null));
    return { operationId, files: notes.filter((note) => isNote(DIRS, note)) };
  });
}

/** What the notes in a folder name is left alone from now on. */
export function dropAllNotes(DIRS: NotedFolders): void {
  for (const operationId of listOperations(DIRS)) dropNotes(DIRS, operationId);
}

/**
 * Notes that stayed would do harm: should the asset be deleted for good before the next start, that would take its folder
 * for one without an owner, and with it what other programs have saved there.
 */
export function dropNotes(DIRS: NotedFolders, operationId: string): void {
  try {
    removeWhenFree(pathOfNotes(DIRS, operationId));
  } catch {
    // The disk has gone, or somebody holds them for long.
  }
}

function addNote(DIRS: NotedFolders, operationId: string, path: string, assetId?: string): void {
  requireSeenDisk(DIRS.downloads);
  // One of the folders may lie in the other.
  const [place] = (["downloads", "covers"] as const)
    .filter((one) => isWithin(DIRS[one], path))
    .sort((one, other) => DIRS[other].length - DIRS[one].length);
  if (!place) return;
  const note: NotedFile = { place, name: relative(DIRS[place], path), assetId };
  const notes = pathOfNotes(DIRS, operationId);
  // Never the downloads folder itself: its disk may have gone, and would hide what is written in its place meanwhile.
  if (!existsSync(dirname(notes))) mkdirSync(dirname(notes));
  whenScannedSync(() =>
    appendFileSync(
      notes,
      `${JSON.stringify(note)}
`,
    ),
  );
}

function pathOfNotes({ downloads }: NotedFolders, operationId: string): string {
  return join(downloads, NOTES_FOLDER, operationId);
}

/** A library may come from a stranger: what its notes name is removed, so nothing outside of its folders counts. */
function isNote(DIRS: NotedFolders, note: unknown): note is NotedFile {
  if (!isPlainRecord(note)) return false;
  const { place, name, assetId } = note;
  if ((place !== "downloads" && place !== "covers") || typeof name !== "string") return false;
  if (assetId !== undefined && typeof assetId !== "string") return false;
  const path = join(DIRS[place], name);
  return relative(DIRS[place], path) !== "" && isReallyWithin(DIRS[place], path);
}

/** None when nothing was ever added. Never through a link: somebody else's files would pass for notes, and be removed. */
function listOperations({ downloads }: NotedFolders): string[] {
  const folder = join(downloads, NOTES_FOLDER);
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return [];
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map(({ name }) => name);
}
