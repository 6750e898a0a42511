import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { createTestFolder, putFile } from "../../testing/folders.ts";
import { createTablesOfVersion, libraryOptions } from "../../testing/library.ts";
import { type LibraryOptions, openLibrary } from "./library.ts";
import { MIGRATIONS } from "./migrations/index.ts";

const OLD_VERSION = 29;
const VERSIONS = MIGRATIONS.map(({ version }) => version);
const NEWEST_VERSION = Math.max(...VERSIONS);

let options: LibraryOptions;
let databasePath: string;
let backupDir: string;
let legacyPath: string;

beforeEach(() => {
  options = libraryOptions(createTestFolder());
  ({ databasePath, backupDir, legacyPath } = options);
  const log = vi.spyOn(console, "log").mockReturnValue();
  return () => log.mockRestore();
});

test("a new library has every migration, gives space back, and opens again without a change", async () => {
  const tables = await withLibrary((db) => {
    expect(versionsOf(db)).toEqual(VERSIONS);
    expect(db.pragma("auto_vacuum", { simple: true })).toBe(2);
    expect(db.pragma("journal_mode", { simple: true })).toBe("wal");
    return db.prepare("SELECT * FROM schema_migrations").all();
  });
  await withLibrary((db) => expect(db.prepare("SELECT * FROM schema_migrations").all()).toEqual(tables));
  expect(readdirSync(backupDir)).toEqual([]);
});

describe("an old library", () => {
  beforeEach(() => {
    writeLibrary((db) => {
      createTablesOfVersion(db, OLD_VERSION);
      db.exec("INSERT INTO models (id, name) VALUES ('a', 'Gear')");
    });
  });

  test("is copied as it was, then brought to the newest version with its rows", async () => {
    await withLibrary((db) => {
      expect(versionsOf(db).at(-1)).toBe(NEWEST_VERSION);
      expect(db.prepare("SELECT id, name, code FROM models").all()).toEqual([
        { id: "a", name: "Gear", code: expect.stringMatching(/^3D-[0-9A-Z]{4}-[A-Z2-9]{4}$/) },
      ]);
    });
    const copies = readdirSync(backupDir);
    expect(copies).toEqual([expect.stringMatching(/^plivora_premigration_[\dTZ-]+_[\da-f-]{36}\.db$/)]);
    const copy = openFile(join(backupDir, copies[0]!));
    expect(versionsOf(copy).at(-1)).toBe(OLD_VERSION);
    expect(copy.prepare("SELECT id, code FROM models").all()).toEqual([{ id: "a", code: null }]);
  });

  test("stays as it was when a late migration fails", async () => {
    writeLibrary((db) => db.exec("CREATE VIEW worker_credentials AS SELECT 1 AS worker_id"));
    const before = contentOf(databasePath);
    await expect(openLibrary(options)).rejects.toThrow("views may not be indexed");
    expect(contentOf(databasePath)).toEqual(before);
    expect(readdirSync(backupDir)).toHaveLength(1);
  });

  test("stays untouched when it can't be copied", async () => {
    writeFileSync(backupDir, "a file in the way");
    const bytes = readFileSync(databasePath);
    await expect(openLibrary(options)).rejects.toThrow("ERR_DB_BACKUP_FAILED");
    expect(readFileSync(databasePath).equals(bytes)).toBe(true);
  });

  test("isn't changed when another process writes between inspection and change", async () => {
    writeLibrary((db) => db.pragma("journal_mode = WAL"));
    const opening = openLibrary(options);
    writeLibrary((db) => db.exec("UPDATE models SET name = 'Wheel'"));
    await expect(opening).rejects.toThrow("ERR_DB_CHANGED_DURING_STARTUP");
    await withLibrary((db) => expect(db.prepare("SELECT name FROM models").pluck().get()).toBe("Wheel"));
  });

  test("opens after a process was killed in the middle of writing to it", async () => {
    const writer = openFile(databasePath);
    writer.pragma("cache_size = 1"); // so that half of the change reaches the file
    writer.exec(`
      BEGIN;
      UPDATE models SET name = 'half a change';
      WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 500)
      INSERT INTO models (id, notes) SELECT i, hex(randomblob(500)) FROM n;
    `);
    const left = [readFileSync(databasePath), readFileSync(`${databasePath}-journal`)] as const;
    writer.exec("ROLLBACK");
    writer.close();
    writeFileSync(databasePath, left[0]);
    writeFileSync(`${databasePath}-journal`, left[1]);
    await withLibrary((db) => expect(db.prepare("SELECT name FROM models").pluck().all()).toEqual(["Gear"]));
  });
});

test("others may write while a library is opened that needs no change", async () => {
  await withLibrary(() => {});
  const opening = openLibrary(options);
  writeLibrary((db) => db.exec("INSERT INTO models (id, code) VALUES ('a', 'b')"));
  const db = await opening;
  expect(db.prepare("SELECT id FROM models").pluck().all()).toEqual(["a"]);
  db.close();
});

test("an empty file is a new library, unless there are records of assets", async () => {
  writeFileSync(databasePath, "");
  await withLibrary((db) => expect(versionsOf(db)).toEqual(VERSIONS));
  writeFileSync(databasePath, "");
  const record = putFile(join(options.metadataDir, "a.json"));
  await expect(openLibrary(options)).rejects.toThrow("ERR_DB_INTEGRITY_CHECK");
  rmSync(databasePath);
  await withLibrary((db) => expect(versionsOf(db)).toEqual(VERSIONS));
  expect(existsSync(record)).toBe(true);
});

describe("a library that can't be used is refused and keeps every byte", () => {
  const refusals = [
    { library: "no database at all", code: "ERR_DB_INTEGRITY_CHECK", spoil: () => overwrite(0, 4096) },
    { library: "a damaged one", code: "ERR_DB_INTEGRITY_CHECK", spoil: () => overwrite(4096, 5 * 4096) },
    { library: "an emptied one", code: "ERR_DB_INTEGRITY_CHECK", spoil: () => writeFileSync(databasePath, "") },
    { library: "a newer one", code: "ERR_DB_NEWER_THAN_APP", version: NEWEST_VERSION + 1 },
    { library: "one of an invalid version", code: "ERR_DB_SCHEMA_VERSION_INVALID", version: 2n ** 60n },
  ];
  for (const { library, code, version, spoil } of refusals) {
    test(`${library}: ${code}`, async () => {
      const writer = openFile(databasePath);
      writer.pragma("journal_mode = WAL");
      createTablesOfVersion(writer, OLD_VERSION);
      writer.pragma("wal_checkpoint(TRUNCATE)");
      writer.exec("INSERT INTO app_log (ts, level, msg) VALUES ('', '', 'only in the log')");
      if (version) writer.prepare("INSERT INTO schema_migrations VALUES (?, 'later', '')").run(version);
      const left = { library: readFileSync(databasePath), log: readFileSync(`${databasePath}-wal`) };
      writer.close();
      writeFileSync(databasePath, left.library);
      writeFileSync(`${databasePath}-wal`, left.log);
      spoil?.();
      const spoilt = readFileSync(databasePath);

      await expect(openLibrary(options)).rejects.toThrow(code);
      expect(readFileSync(databasePath).equals(spoilt)).toBe(true);
      expect(readFileSync(`${databasePath}-wal`).equals(left.log)).toBe(true);
      expect(existsSync(backupDir)).toBe(false);
    });
  }

  function overwrite(from: number, to: number): void {
    const bytes = readFileSync(databasePath);
    writeFileSync(databasePath, bytes.fill("damage", from, to));
  }
});

describe("the old library in db.json", () => {
  const archivePath = () => `${legacyPath}.migrated`;
  const legacyLibrary = {
    models: [{ id: 17, name: "Gear", tags: ["PLA "], files: [{ name: "gear.stl", downloaded: true }] }],
    collections: [{ id: "c", name: "Parts" }],
  };

  test("is taken over with its files and tags, and archived", async () => {
    writeFileSync(legacyPath, JSON.stringify(legacyLibrary));
    await withLibrary((db) => {
      expect(db.prepare("SELECT id, name, hasDownloads FROM models").all()).toEqual([
        { id: "17", name: "Gear", hasDownloads: 1 },
      ]);
      expect(db.prepare("SELECT name, fileType FROM model_files").all()).toEqual([
        { name: "gear.stl", fileType: "stl" },
      ]);
      expect(db.prepare("SELECT tag FROM model_tags").pluck().all()).toEqual(["pla"]);
      expect(db.prepare("SELECT name, icon, rules FROM collections").all()).toEqual([
        { name: "Parts", icon: "📁", rules: "[]" },
      ]);
    });
    expect([existsSync(legacyPath), existsSync(archivePath())]).toEqual([false, true]);
  });

  test("stays when its archive exists, or when the library is only in memory", async () => {
    writeFileSync(legacyPath, JSON.stringify(legacyLibrary));
    (await openLibrary({ ...options, databasePath: ":memory:" })).close();
    expect(existsSync(archivePath())).toBe(false);
    writeFileSync(archivePath(), "an earlier one");
    await withLibrary((db) => expect(db.prepare("SELECT id FROM models").all()).toHaveLength(1));
    expect(readFileSync(archivePath(), "utf8")).toBe("an earlier one");
    expect(existsSync(legacyPath)).toBe(true);
  });

  for (const [content, code] of [
    ['{"models":', "ERR_DB_LEGACY_FORMAT"],
    [[], "ERR_DB_LEGACY_FORMAT"],
    [{ settings: {} }, "ERR_DB_LEGACY_FORMAT"],
    [{ models: {}, collections: [] }, "ERR_DB_LEGACY_FORMAT"],
    [{ models: [{ id: "a" }, { name: "no id" }] }, "ERR_DB_LEGACY_MODEL_ID"],
    [{ models: [{ id: "a" }], collections: [{ name: "no id" }] }, "ERR_DB_LEGACY_COLLECTION_ID"],
  ] as const) {
    test(`${JSON.stringify(content)} is refused whole: ${code}`, async () => {
      writeFileSync(legacyPath, typeof content === "string" ? content : JSON.stringify(content));
      await expect(openLibrary(options)).rejects.toThrow(code);
      expect(contentOf(databasePath)).toEqual([]);
      rmSync(legacyPath);
      await withLibrary((db) => expect(versionsOf(db)).toEqual(VERSIONS));
    });
  }
});

async function withLibrary<Result>(use: (db: Database.Database) => Result): Promise<Result> {
  const db = await openLibrary(options);
  try {
    return use(db);
  } finally {
    db.close();
  }
}

function openFile(path: string): Database.Database {
  const db = new Database(path);
  onTestFinished(() => void db.close());
  return db;
}

function writeLibrary(write: (db: Database.Database) => void): void {
  const db = new Database(databasePath);
  write(db);
  db.close();
}

function versionsOf(db: Database.Database): unknown[] {
  return db.prepare("SELECT version FROM schema_migrations ORDER BY version").pluck().all();
}

/** The names and definitions of everything in the file, with the assets. */
function contentOf(path: string): unknown[] {
  const db = new Database(path, { readonly: true });
  const schema = db.prepare("SELECT name, sql FROM sqlite_schema").all();
  const rows = schema.length > 0 ? db.prepare("SELECT * FROM models").all() : [];
  db.close();
  return [...schema, ...rows];
}
