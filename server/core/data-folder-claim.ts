import { accessSync, constants } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { sqliteFilename } from "../db/sqlite-filename.ts";
import { makeFolder } from "./managed-folders.ts";

/** A server that is just ending needs a moment to let go. */
const PATIENCE_MS = 1000;

const refusal = (code: string | undefined, message: string, cause: unknown) =>
  Object.assign(new Error(message, { cause }), { code });

/**
 * Keeps every other server away from a data folder: it would take for leftovers what this one is importing. Answers how
 * to let it go; the system does so too, however the process ends.
 */
export function claimDataFolder(dataDir: string): () => void {
  requireWritable(dataDir);
  const lock = new Database(sqliteFilename(join(dataDir, "server.lock")), { timeout: PATIENCE_MS });
  try {
    lock.pragma("journal_mode = MEMORY"); // a full disk has no room for one
    lock.exec("BEGIN EXCLUSIVE");
  } catch (error) {
    lock.close();
    if ((error as NodeJS.ErrnoException).code !== "SQLITE_BUSY") throw error;
    throw refusal("DESKTOP_SINGLE_INSTANCE_REJECTED", `Another server uses the data folder ${dataDir}.`, error);
  }
  return () => void lock.close();
}

function requireWritable(dataDir: string): void {
  try {
    makeFolder(dataDir);
    accessSync(dataDir, constants.W_OK);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    throw refusal(code, `The data folder ${dataDir} can't be written: ${message}`, error);
  }
}
