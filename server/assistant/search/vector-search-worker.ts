import Database from "better-sqlite3";
import { loadSqliteVecExtension } from "../../db/vector-extension.ts";
import { answerJobs } from "../../files/worker-jobs.ts";
import { VECTOR_QUERIES } from "./vector-queries.ts";

type Query = (db: Database.Database, ...input: unknown[]) => unknown;

const jobs = Object.entries(VECTOR_QUERIES).map(([name, query]) => [name, withLibrary(query as Query)]);
answerJobs(Object.fromEntries(jobs));

/** Each query opens the library anew: one that stayed open would keep the log beside it from being emptied. */
function withLibrary(query: Query) {
  return (databasePath: string, ...input: unknown[]) => {
    const db = new Database(databasePath, { fileMustExist: true });
    try {
      db.pragma("busy_timeout = 5000");
      tryLoadExtension(db);
      return query(db, ...input);
    } finally {
      db.close();
    }
  };
}

function tryLoadExtension(db: Database.Database): void {
  try {
    loadSqliteVecExtension(db);
  } catch {
    // One query does without it, and the others fail where they need it.
  }
}
