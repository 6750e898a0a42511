import type { Database } from "better-sqlite3";

/** Column names with their definitions, in the order in which they are added. */
export type Columns = Readonly<Record<string, string>>;

/**
 * Adds the columns that the table lacks and returns their names. Any failure ends the migration: a column passed over
 * here would be missing for ever, since the version counts as reached.
 */
export function addColumns(db: Database, table: string, columns: Columns): string[] {
  const missing = missingColumns(db, table, columns);
  for (const column of missing) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${columns[column]}`);
  return missing;
}

export function missingColumns(db: Database, table: string, columns: Columns): string[] {
  const present = new Set(columnNames(db, table).map((name) => name.toLowerCase()));
  return Object.keys(columns).filter((column) => !present.has(column.toLowerCase()));
}

/** The table's columns; none when there is no such table. */
export function columnNames(db: Database, table: string): string[] {
  return db.prepare<[string], string>("SELECT name FROM pragma_table_info(?)").pluck().all(table);
}

/**
 * Runs a step that the library can do without. Its failure is passed over only while the transaction stands: after a
 * full disk SQLite may have rolled everything back, and whatever followed would be written outside of it.
 */
export function tryStep(db: Database, step: () => void): boolean {
  try {
    step();
    return true;
  } catch (error) {
    if (!db.inTransaction) throw error;
    return false;
  }
}
