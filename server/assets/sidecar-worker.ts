import Database from "better-sqlite3";
import { captureIndexMetadata } from "../db/metadata-sidecar.ts";
import { removeWhenFree } from "../files/held-files.ts";
import { metadataPath } from "../files/owned-path-operations.ts";
import { replaceFile } from "../files/replace-file.ts";
import { answerJobs } from "../files/worker-jobs.ts";

const JOBS = { writeSidecars };

export type SidecarJobs = typeof JOBS;

/** It lasts as long as the thread: a new one would take as long as several sidecars. */
let library: Database.Database | undefined;

answerJobs(JOBS);

/** Answers the assets whose sidecars couldn't be written. */
function writeSidecars(databasePath: string, metadata: string, ids: readonly string[]): string[] {
  library ??= openLibrary(databasePath);
  const db = library;
  const written = new Map<string, string | null>();
  const failed: string[] = [];
  // The server may change an asset and write its sidecar meanwhile: in the end the newest one has to be there.
  for (let unsure = ids; unsure.length > 0; ) {
    const state = readState(db);
    unsure = unsure.filter(writeIfChanged);
    if (readState(db) === state) break;
  }
  return failed;

  /** Whether it had to be written. */
  function writeIfChanged(id: string): boolean {
    try {
      const content = readContent(db, id);
      if (content === written.get(id)) return false;
      const path = metadataPath({ metadata }, id);
      if (content === null) removeWhenFree(path);
      else replaceFile(path, content, { durable: false });
      written.set(id, content);
      return true;
    } catch {
      failed.push(id);
      return false;
    }
  }
}

/** The handle may write, though it never does: when it closes last, it has to move the log into the library. */
function openLibrary(path: string): Database.Database {
  const db = new Database(path, { fileMustExist: true });
  db.pragma("query_only = ON");
  return db;
}

/** Another number after every change that came through another handle. */
function readState(db: Database.Database): unknown {
  return db.pragma("data_version", { simple: true });
}

/** Null for an asset that is gone or on its way: a sidecar that stayed would bring it back with a lost library. */
function readContent(db: Database.Database, id: string): string | null {
  try {
    return JSON.stringify(captureIndexMetadata(db, { id }), null, 2);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "SIDECAR_MODEL_MISSING") return null;
    throw error;
  }
}
