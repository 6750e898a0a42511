import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isPlainRecord } from "../../common/exact-record.ts";
import { tryParse } from "../../server/db/asset-record.ts";
import { syncFolders } from "../../server/files/disk-sync.ts";
import { removeWhenFree, renameWhenFreeSync } from "../../server/files/held-files.ts";
import { isTaken } from "./export-destination.ts";

/** What an export leaves in the user's folder when it is broken off. */
export interface UnfinishedExport {
  /** What has been written so far. Once it is complete, it moves from here to its place. */
  staging: string;
  /** An older export that makes room for this one, and where it lies in the meantime. */
  replaced?: { path: string; backup: string };
}

/** How the names end that exports give to both: with the id of their run. */
const OWN_NAME = /[.-][\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}\.(part|backup)$/i;

const placeTaken = () => new Error("Something else has taken the place of the previous export.");
const rollbackFailed = (cause: unknown, restoreError: unknown) =>
  Object.assign(
    new Error("Export publish failed and the previous destination could not be restored automatically.", { cause }),
    { code: "EXPORT_ROLLBACK_FAILED", restoreError },
  );

/**
 * Does the work of an export. Afterwards the user's folder holds the whole export, or what it held before. Should the
 * process end meanwhile, the next start sees to that.
 */
export async function withoutLeftovers<Result>(
  data: string,
  unfinished: UnfinishedExport,
  work: () => Promise<Result>,
): Promise<Result> {
  const forget = noteUnfinished(data, unfinished);
  let failure: unknown;
  try {
    return await work();
  } catch (error) {
    failure = error;
    throw error;
  } finally {
    await tidyUp();
  }

  async function tidyUp(): Promise<void> {
    let leftover: string;
    try {
      leftover = giveBackPlace(unfinished);
    } catch (error) {
      throw rollbackFailed(failure, error);
    }
    // What can't be removed now stays noted. A drive that is unplugged after a success would bring back the older export.
    await rm(leftover, { recursive: true, force: true })
      .then(() => failure || syncFolders([dirname(leftover)]))
      .then(forget, () => {});
  }
}

/** Does the same for exports that ended with their process. Only for whoever owns the data folder. */
export function undoUnfinishedExports(data: string): void {
  const folder = notesFolder(data);
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const note = join(folder, name);
    try {
      // A note that was cut off itself names nothing that is there: it comes first.
      const unfinished = checkNote(tryParse<unknown>(readFileSync(note, "utf8"), null));
      if (unfinished && !existsSync(dirname(unfinished.staging))) continue; // its drive may come back
      if (unfinished) removeWhenFree(giveBackPlace(unfinished), { recursive: true });
      removeWhenFree(note);
    } catch {
      // The folder can't be changed now. A later start tries again.
    }
  }
}

/** Null for one that no export has made: in a library that comes from a stranger, it could name any of the user's files. */
function checkNote(note: unknown): UnfinishedExport | null {
  if (!isPlainRecord(note) || !isOwnPath(note.staging)) return null;
  const { staging, replaced } = note;
  if (replaced === undefined) return { staging };
  if (!isPlainRecord(replaced) || !isOwnPath(replaced.backup) || typeof replaced.path !== "string") return null;
  const { path, backup } = replaced;
  const areTogether = dirname(path) === dirname(staging) && dirname(backup) === dirname(staging);
  return areTogether ? { staging, replaced: { path, backup } } : null;
}

function isOwnPath(path: unknown): path is string {
  return typeof path === "string" && OWN_NAME.test(basename(path));
}

function noteUnfinished(data: string, unfinished: UnfinishedExport): () => void {
  const note = join(notesFolder(data), randomUUID());
  try {
    mkdirSync(dirname(note), { recursive: true });
    writeFileSync(note, JSON.stringify(unfinished), { flush: true }); // a power failure would leave it empty
  } catch {
    // The library's disk may be full, and the export just what makes room there.
  }
  return () => removeWhenFree(note);
}

/** Gives the older export its place again, unless the new one has it. Answers what is left to be removed. */
function giveBackPlace({ staging, replaced }: UnfinishedExport): string {
  if (!replaced || !isTaken(replaced.backup)) return staging;
  if (isTaken(replaced.path)) {
    if (isTaken(staging)) throw placeTaken();
    return giveUp(replaced.backup, staging);
  }
  renameWhenFreeSync(replaced.backup, replaced.path);
  return staging;
}

/**
 * Should the process end while the older export is removed, and the user take the new one elsewhere, half of the older one
 * would come back. Under the name of something unfinished it doesn't.
 */
function giveUp(backup: string, staging: string): string {
  try {
    renameWhenFreeSync(backup, staging);
    return staging;
  } catch {
    return backup; // somebody holds it
  }
}

function notesFolder(data: string): string {
  return join(data, "unfinished-exports");
}
