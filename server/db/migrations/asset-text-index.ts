import type { Database } from "better-sqlite3";
import { tryStep } from "./schema-steps.ts";

/** Full-text search over name, notes and tags, kept current by triggers on `models`. */
export function createTextIndex(db: Database): void {
  const hasTrigrams = tryStep(db, () => createTable(db, "trigram"));
  if (!hasTrigrams) createTable(db, "unicode61");
  db.exec(TRIGGERS);
  db.exec("INSERT INTO models_fts(models_fts) VALUES ('rebuild')");
  console.log(`[DB] FTS5 ready (tokenizer: ${hasTrigrams ? "trigram" : "unicode61"})`);
}

function createTable(db: Database, tokenizer: string): void {
  db.exec(`
    CREATE VIRTUAL TABLE IF NOT EXISTS models_fts USING fts5(
      name, notes, tags,
      content = 'models', content_rowid = 'rowid', tokenize = '${tokenizer}'
    )
  `);
}

// A text is only taken out of the index by the very values that went in, so all three fill in for null alike.
const TRIGGERS = `
  CREATE TRIGGER IF NOT EXISTS models_fts_ai AFTER INSERT ON models BEGIN
    INSERT INTO models_fts(rowid, name, notes, tags)
    VALUES (new.rowid, new.name, COALESCE(new.notes, ''), COALESCE(new.tags, '[]'));
  END;

  CREATE TRIGGER IF NOT EXISTS models_fts_ad AFTER DELETE ON models BEGIN
    INSERT INTO models_fts(models_fts, rowid, name, notes, tags)
    VALUES ('delete', old.rowid, old.name, COALESCE(old.notes, ''), COALESCE(old.tags, '[]'));
  END;

  CREATE TRIGGER IF NOT EXISTS models_fts_au AFTER UPDATE ON models BEGIN
    INSERT INTO models_fts(models_fts, rowid, name, notes, tags)
    VALUES ('delete', old.rowid, old.name, COALESCE(old.notes, ''), COALESCE(old.tags, '[]'));
    INSERT INTO models_fts(rowid, name, notes, tags)
    VALUES (new.rowid, new.name, COALESCE(new.notes, ''), COALESCE(new.tags, '[]'));
  END;
`;
