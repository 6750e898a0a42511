import Database from "better-sqlite3";
import { answerJobs } from "../files/worker-jobs.ts";

const JOBS = { checkpoint };

export type CheckpointJobs = typeof JOBS;

answerJobs(JOBS);

/** Moves what the log holds by now into the library. Nobody who writes or reads has to wait for it. */
function checkpoint(databasePath: string): void {
  const db = new Database(databasePath, { fileMustExist: true });
  try {
    db.pragma("wal_checkpoint(PASSIVE)");
  } finally {
    db.close();
  }
}
