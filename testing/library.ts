import { join } from "node:path";
import Database from "better-sqlite3";
import { generateModelCode } from "../server/db/asset-code.ts";
import { modelToRow } from "../server/db/asset-record.ts";
import type { LibraryOptions } from "../server/db/library.ts";
import { createBaseSchema } from "../server/db/migrations/base-schema.ts";
import { MIGRATIONS } from "../server/db/migrations/index.ts";

let newest: Buffer | undefined;

/** An empty library of the newest version, in memory; each call opens one of its own. */
export function openTestLibrary(): Database.Database {
  newest ??= migrateOnce();
  const db = new Database(newest);
  db.pragma("foreign_keys = ON");
  return db;
}

/** What the server hands to `openLibrary` for the library in that data folder. */
export function libraryOptions(dataDir: string): LibraryOptions {
  return {
    databasePath: join(dataDir, "plivora.db"),
    backupDir: join(dataDir, "backups"),
    legacyPath: join(dataDir, "db.json"),
    metadataDir: join(dataDir, "metadata"),
    modelToRow: (record) => modelToRow(record, { thin: true }),
    generateModelCode,
  };
}

/** Makes the tables of an empty database as a release of that version left them. */
export function createTablesOfVersion(db: Database.Database, newestVersion: number): void {
  const createTables = db.transaction(() => {
    createBaseSchema(db);
    const record = db.prepare("INSERT INTO schema_migrations (version, name, appliedAt) VALUES (?, ?, '2026-01-01')");
    for (const { version, name, up } of MIGRATIONS) {
      if (version > newestVersion) continue;
      up(db);
      record.run(version, name);
    }
  });
  createTables();
}

function migrateOnce(): Buffer {
  const db = new Database(":memory:");
  createTablesOfVersion(db, Number.POSITIVE_INFINITY);
  const image = db.serialize();
  db.close();
  return image;
}
