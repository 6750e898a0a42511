import { workerData } from "node:worker_threads";
import Database from "better-sqlite3";
import { vacuumBackup } from "../db/sqlite-filename.ts";

const { library, destination } = workerData as { library: string; destination: string };
const db = new Database(library, { fileMustExist: true });
try {
  db.pragma("wal_checkpoint(PASSIVE)"); // any other kind keeps writers out
  vacuumBackup(db, destination);
} finally {
  db.close();
}
