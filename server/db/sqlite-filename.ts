import { closeSync, openSync, unlinkSync } from "node:fs";
import { toNamespacedPath } from "node:path";
import type { Database } from "better-sqlite3";

/**
 * The name under which SQLite gets a file. On Windows its own limit for plain paths, which counts the suffix of the
 * journal too, is shorter than the file system's; elsewhere the name stays as it is.
 */
export function sqliteFilename(filename: string): string {
  return filename === ":memory:" ? filename : toNamespacedPath(filename);
}

/** Writes a compact copy of the open library into a new file; an existing file of that name is never touched. */
export function vacuumBackup(db: Database, destination: string): void {
  reserveFile(destination);
  try {
    db.prepare("VACUUM INTO ?").run(sqliteFilename(destination));
  } catch (error) {
    unlinkSync(destination);
    throw error;
  }
}

/** Creates an empty file that only the user may read; fails with EEXIST when the name is taken. */
export function reserveFile(path: string): void {
  closeSync(openSync(path, "wx", 0o600));
}
