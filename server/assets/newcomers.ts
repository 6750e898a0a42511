import type { Database } from "better-sqlite3";
import { HAS_COPIES, type ModelRow } from "../db/asset-record.ts";

type Newcomer = Pick<ModelRow, "id" | "name" | "fileHash" | "sourceHash" | "files" | "folder" | "storageMode">;

/**
 * Tells which assets have come into the library since it was last asked, whoever brought them. Whether something is there
 * already is looked up before its files are copied, and by the end of that somebody else may have brought it.
 */
export function watchNewcomers(db: Database) {
  const findLastRow = db.prepare<[], number | null>("SELECT max(rowid) FROM models").pluck();
  const readRows = db.prepare<[number], Newcomer>(`
    SELECT id, name, fileHash, sourceHash, files, folder, storageMode FROM models
    WHERE rowid > ? AND +deleted = 0 AND ${HAS_COPIES}
    ORDER BY rowid
  `);
  let lastRow = 0;
  passOver();
  return { read, passOver };

  function read(): Newcomer[] {
    const newcomers = readRows.all(lastRow);
    passOver();
    return newcomers;
  }

  /** For those that the caller has brought in itself. */
  function passOver(): void {
    lastRow = findLastRow.get() ?? 0;
  }
}

/** Throws when an asset with one of these fingerprints has come in since the work began. Due right before the commit. */
export type CheckNewcomers = (fileHashes: readonly (string | null)[]) => void;

const outrun = new Error("Somebody else has just brought in the same file.");

/**
 * Does work that looks whether the library has something and else brings it in. Whoever is outrun looks again, but only once:
 * what still seems alike then mostly begins the projects of a bundle, which may go on coming in for hours.
 */
export async function bringInOnce<Result>(
  db: Database,
  work: (checkNewcomers: CheckNewcomers) => Promise<Result>,
): Promise<Result> {
  const newcomers = watchNewcomers(db);
  try {
    return await work((fileHashes) => {
      if (newcomers.read().some(({ fileHash }) => fileHash && fileHashes.includes(fileHash))) throw outrun;
    });
  } catch (error) {
    if (error !== outrun) throw error;
    return work(() => {});
  }
}
