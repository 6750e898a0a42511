/*
 * Answers jobs that copy a library database into a backup file, on a connection opened for that
 * one copy and closed even when it fails.
 */
import Database from "better-sqlite3";
import { vacuumBackup } from "../db/sqlite-filename.ts";
import { answerJobs } from "../files/worker-jobs.ts";

const jobs = { copyLibrary };
export type BackupJobs = typeof jobs;

answerJobs(jobs);

function copyLibrary(library: string, destination: string): void {
  // Otherwise a wrong path would create an empty database.
  const db = new Database(library, { fileMustExist: true });
  try {
    db.pragma("wal_checkpoint(PASSIVE)"); // any other kind keeps writers out
    vacuumBackup(db, destination);
  } finally {
    db.close();
  }
}
