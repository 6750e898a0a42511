import { workerData } from "node:worker_threads";
import Database from "better-sqlite3";
import { vacuumBackup } from "../db/sqlite-filename.ts";

const { library, destination } = workerData as { library: string; destination: string };
const db = new Database(library, { fileMustExist: true });
try {
  // While it waits for a reader, a checkpoint keeps every writer out, and the server's event loop with them: don't wait.
  db.pragma("busy_timeout = 0");
  db.pragma("wal_checkpoint(TRUNCATE)");
  db.pragma("busy_timeout = 5000");
  vacuumBackup(db, destination);
} finally {
  db.close();
}
