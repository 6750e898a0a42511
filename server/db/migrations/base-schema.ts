/*
 * Creates the tables and indexes that later migrations build on, and tells whether a library still
 * has them. createBaseSchema runs the script and then adds the columns an older table may lack;
 * hasBaseSchema looks for the same objects and columns without changing anything. The script, the
 * list of names and the compatibility columns describe one schema and have to be changed together.
 */
import type { Database } from "better-sqlite3";
import { addColumns, type Columns, missingColumns } from "./schema-steps.ts";

/** Version 1 of the library. Every start that changes something runs it again and so restores what is missing. */
const BASE_SCHEMA = `
  CREATE TABLE IF NOT EXISTS models (
    id           TEXT PRIMARY KEY,
    code         TEXT UNIQUE,
    name         TEXT NOT NULL DEFAULT 'Unnamed',
    cover        TEXT,
    source       TEXT DEFAULT 'local',
    sourceUrl    TEXT,
    modelId      TEXT,
    folder       TEXT,
    rating       INTEGER DEFAULT 0,
    printCount   INTEGER DEFAULT 0,
    notes        TEXT DEFAULT '',
    addedAt      TEXT,
    collectionId TEXT,
    deleted      INTEGER DEFAULT 0,
    deletedAt    TEXT,
    fileHash     TEXT,
    groupId      TEXT,
    groupName    TEXT,
    files        TEXT DEFAULT '[]',
    tags         TEXT DEFAULT '[]',
    images       TEXT DEFAULT '[]',
    printHistory TEXT DEFAULT '[]',
    dimensions   TEXT,
    health       TEXT,
    volumeCm3    REAL,
    triangles    INTEGER,
    status       INTEGER DEFAULT 2
  );
  CREATE INDEX IF NOT EXISTS idx_m_addedAt ON models(addedAt DESC);
  CREATE INDEX IF NOT EXISTS idx_m_collection ON models(collectionId);
  CREATE INDEX IF NOT EXISTS idx_m_deleted ON models(deleted);
  CREATE INDEX IF NOT EXISTS idx_m_rating ON models(rating DESC);
  CREATE INDEX IF NOT EXISTS idx_m_name ON models(name COLLATE NOCASE);
  CREATE INDEX IF NOT EXISTS idx_m_source ON models(source);

  CREATE TABLE IF NOT EXISTS collections (
    id        TEXT PRIMARY KEY,
    name      TEXT NOT NULL,
    icon      TEXT DEFAULT '📁',
    color     TEXT DEFAULT '#6366f1',
    sortOrder INTEGER DEFAULT 0,
    createdAt TEXT,
    type      TEXT DEFAULT 'normal',
    rules     TEXT DEFAULT '[]',
    parentId  TEXT,
    pinned    INTEGER DEFAULT 0
  );

  CREATE TABLE IF NOT EXISTS app_log (
    id    INTEGER PRIMARY KEY AUTOINCREMENT,
    ts    TEXT NOT NULL,
    level TEXT NOT NULL,
    msg   TEXT NOT NULL,
    data  TEXT
  );

  CREATE TABLE IF NOT EXISTS schema_migrations (
    version   INTEGER PRIMARY KEY,
    name      TEXT NOT NULL,
    appliedAt TEXT NOT NULL
  );
`;

/**
 * Has to name each table and index of BASE_SCHEMA. One left out could go missing without
 * hasBaseSchema noticing; one that the script doesn't create would make the check fail forever.
 */
const BASE_OBJECTS = [
  "models",
  "collections",
  "app_log",
  "schema_migrations",
  "idx_m_addedAt",
  "idx_m_collection",
  "idx_m_deleted",
  "idx_m_rating",
  "idx_m_name",
  "idx_m_source",
];

/** Columns that libraries of older builds may lack; two of them stand only here, so every library gets them this way. */
const COMPAT_COLUMNS: Readonly<Record<string, Columns>> = {
  models: {
    status: "INTEGER DEFAULT 2",
    storageMode: "TEXT DEFAULT 'copy'",
    metaSourceMap: "TEXT DEFAULT '{}'",
  },
  collections: { pinned: "INTEGER DEFAULT 0" },
};

export function createBaseSchema(db: Database): void {
  // An existing table is left as it is, even if it lacks columns, so addColumns must follow. For
  // the same reason an index over a compatibility column doesn't belong in the script: in an older
  // library it would fail before the column is there. The index on status therefore comes in
  // version 3.
  db.exec(BASE_SCHEMA);
  for (const [table, columns] of Object.entries(COMPAT_COLUMNS)) addColumns(db, table, columns);
}

export function hasBaseSchema(db: Database): boolean {
  // sqlite_schema lists tables and indexes together, and pluck() returns bare names instead of row
  // objects, so one set answers for both.
  const present = new Set(db.prepare("SELECT name FROM sqlite_schema").pluck().all());
  // Only names are compared, not definitions. The columns are looked at after all names were
  // found, so both tables exist by then.
  return (
    BASE_OBJECTS.every((name) => present.has(name)) &&
    Object.entries(COMPAT_COLUMNS).every(([table, columns]) => missingColumns(db, table, columns).length === 0)
  );
}
