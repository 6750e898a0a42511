import type { Database } from "better-sqlite3";
import type { JobRow } from "../server/tasks/batch-task.ts";

type Columns = Partial<Omit<JobRow, "payload">> & { type: string; payload?: unknown };

/** Puts a row into the queue as others may have left it; answers its id. A payload that is a text stays as it is. */
export function addJobRow(db: Database, { payload = {}, ...columns }: Columns): number {
  const row = { payload: typeof payload === "string" ? payload : JSON.stringify(payload), ...columns };
  const names = Object.keys(row);
  const insert = `INSERT INTO job_queue (${names.join(", ")}) VALUES (${names.map((name) => `@${name}`).join(", ")})`;
  return Number(db.prepare(insert).run(row).lastInsertRowid);
}

export function readJobRow(db: Database, id: number): JobRow {
  return db.prepare<[number], JobRow>("SELECT * FROM job_queue WHERE id = ?").get(id)!;
}
