import SqliteDatabase, { type Database } from "better-sqlite3";

const PARTS = ["data", "idx", "docsize", "config"];

/**
 * Whether full-text search finds the assets by what they say today. The database only checks an index that it may write
 * to, and lets nobody else write meanwhile: so it gets a copy, which takes a second where a new index takes many.
 */
export function isTextIndexSound({ name: path, memory }: Database): boolean {
  if (memory) return false; // only that very connection sees it, and so few assets are soon indexed anew
  const db = new SqliteDatabase(path, { readonly: true });
  try {
    db.unsafeMode(); // else the parts of an index can't be filled; all that can be written here are temporary tables
    return db.transaction(checkCopy)(db);
  } finally {
    db.close();
  }
}

function checkCopy(db: Database): boolean {
  const definition = db.prepare("SELECT sql FROM main.sqlite_schema WHERE name = 'models_fts'").pluck().get() as string;
  db.exec("CREATE TEMP VIEW copied_models AS SELECT rowid, name, notes, tags FROM main.models");
  db.exec(definition.replace("models_fts", "temp.copied_fts").replace("'models'", "'copied_models'"));
  for (const part of PARTS) {
    db.exec(`
      DELETE FROM temp.copied_fts_${part};
      INSERT INTO temp.copied_fts_${part} SELECT * FROM main.models_fts_${part};
    `);
  }
  try {
    db.exec("INSERT INTO temp.copied_fts (copied_fts, rank) VALUES ('integrity-check', 1)");
    return true;
  } catch (error) {
    if ((error as { code?: string }).code === "SQLITE_CORRUPT_VTAB") return false;
    throw error;
  }
}
