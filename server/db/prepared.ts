import type { Database, Statement } from "better-sqlite3";

const statementsOf = new WeakMap<Database, Map<string, Statement>>();

/**
 * The statement of an unchanging text, for what is done thousands of times: to prepare it takes longer than to run it.
 * Everybody gets the same one: none may be left in the middle of its rows, and who wants a single column says so.
 */
export function prepared<Values extends unknown[] = unknown[], Row = unknown>(
  db: Database,
  sql: string,
): Statement<Values, Row> {
  const statements = statementsOf.get(db) ?? new Map<string, Statement>();
  statementsOf.set(db, statements);
  const statement = statements.get(sql) ?? db.prepare(sql);
  statements.set(sql, statement);
  return statement as Statement<Values, Row>;
}
