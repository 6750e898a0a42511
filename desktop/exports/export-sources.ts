import { closeSync, mkdirSync, openSync, readSync, statSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isWithin, realPathOf } from "../../server/files/contained-path.ts";
import { syncContent, syncFolders } from "../../server/files/disk-sync.ts";
import { listEntries } from "../../server/files/folder-entries.ts";
import { removeWhenFree, whenScannedSync } from "../../server/files/held-files.ts";
import { createJobRunner } from "../../server/files/worker-jobs.ts";
import { type PublicError, publicError } from "./export-failures.ts";
import { dateExport, listReplacedFiles } from "./older-export.ts";

/** A file of the library as an export has found it. */
export interface ExportSource {
  /** Where it may lie below the library's folder of files. */
  places: readonly string[];
  /** With every link followed. */
  path: string;
  size: number;
  mtimeMs: number;
  dev: number;
}

const DAY_MS = 86_400_000;
/** Between two pieces the page learns how far it is, and can cancel. */
const PIECE_BYTES = 4 * 1024 * 1024;

/** What the page learns of it is decided by the code. */
const refusal = (code: string) => Object.assign(new Error(code), { code });
const sourceMissing = () => refusal("ENOENT");
const sourceOutside = () => refusal("EXPORT_SOURCE_OUTSIDE_LIBRARY");
const sourceChanged = () => refusal("EXPORT_SOURCE_CHANGED");

/** Runs the functions below in a thread. Done from the event loop, call by call, small files take ten times as long. */
export const runExportJob = createJobRunner<typeof EXPORT_JOBS>("desktop/exports/export-worker", { timeoutMs: DAY_MS });

export const EXPORT_JOBS = { findExportSources, copyNextPiece, dateExport, listReplacedFiles, syncExport };

/** Finds files at the first of their possible places, or says why they can't be exported. */
function findExportSources(
  downloads: string,
  listOfPlaces: readonly (readonly string[])[],
): (ExportSource | PublicError)[] {
  return listOfPlaces.map((places) => {
    try {
      return findExportSource(downloads, places);
    } catch (error) {
      return publicError(error);
    }
  });
}

/**
 * Copies a piece of a file behind the `copied` bytes that are there, and answers its length. A file that is changed
 * meanwhile would be half old and half new, so it is looked at before and after. A failed copy is removed.
 */
function copyNextPiece(downloads: string, source: ExportSource, target: string, copied: number): number {
  try {
    requireUnchanged(downloads, source);
    mkdirSync(dirname(target), { recursive: true });
    const piece = readPiece(source, copied);
    writeFileSync(target, piece, { flag: copied === 0 ? "wx" : "a" });
    requireUnchanged(downloads, source);
    return piece.length;
  } catch (error) {
    removeWhenFree(target);
    throw error;
  }
}

function readPiece({ path, size }: ExportSource, position: number): Buffer {
  const piece = Buffer.allocUnsafe(Math.min(size - position, PIECE_BYTES));
  const file = whenScannedSync(() => openSync(path, "r"));
  try {
    const length = readSync(file, piece, { position });
    if (length < piece.length) throw sourceChanged();
    return piece;
  } finally {
    closeSync(file);
  }
}

/** The number of a file tells nothing: exFAT and FAT give it another one once the system has forgotten it. */
function requireUnchanged(downloads: string, source: ExportSource): void {
  const { path, size, mtimeMs, dev } = findExportSource(downloads, source.places);
  const isSame = path === source.path && size === source.size && mtimeMs === source.mtimeMs && dev === source.dev;
  if (!isSame) throw sourceChanged();
}

/** A link that leads out of the library isn't followed. */
function findExportSource(downloads: string, places: readonly string[]): ExportSource {
  const path = firstExisting(places.map((place) => join(downloads, place)));
  // The folder may have another real path: Windows tells one for a network drive, and its own letter case.
  if (!isWithin(downloads, path) && !isWithin(realPathOf(downloads), path)) throw sourceOutside();
  const found = statSync(path);
  if (!found.isFile()) throw sourceMissing();
  const { size, mtimeMs, dev } = found;
  return { places, path, size, mtimeMs, dev };
}

function firstExisting(paths: readonly string[]): string {
  for (const path of paths) {
    try {
      return realPathOf(path);
    } catch (error) {
      const { code = "" } = error as NodeJS.ErrnoException;
      if (!["ENOENT", "ENOTDIR"].includes(code)) throw error;
    }
  }
  throw sourceMissing();
}

/** Waits for the folders, too: the file systems of most sticks write a new file without the new folders that lead to it. */
async function syncExport(staging: string): Promise<void> {
  await syncContent([staging]);
  if (!statSync(staging).isDirectory()) return;
  await syncFolders(listEntries(staging).map(({ parentPath }) => parentPath));
}
