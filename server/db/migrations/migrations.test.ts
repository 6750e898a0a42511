/*
 * Checks the migrations and the resulting schema against SQLite databases in memory. Tests of
 * older rows go through `migrate`, which builds the tables of an earlier version, lets the test
 * fill them and then runs the remaining migrations. The tests of constraints start from
 * `openTestLibrary` and insert rows that the schema has to accept or refuse. Results are mostly
 * read as raw arrays, so the order of the selected columns is part of what is expected.
 */
import Database from "better-sqlite3";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { createTablesOfVersion, openTestLibrary } from "../../../testing/library.ts";
import { runMigrations } from "../startup-changes.ts";

beforeEach(() => {
  // Keeps the log lines out of the test output and records them for the tokenizer test below.
  // Vitest runs the returned function after each test, so the spy does not leak into the next one.
  const log = vi.spyOn(console, "log").mockReturnValue();
  return () => log.mockRestore();
});

describe("an older library's rows", () => {
  test("lists become rows, and assets get the type of their files", () => {
    const db = migrate(4, (db) => {
      // The PDF makes this asset a document although a picture lies beside it, and its downloaded
      // file sets `hasDownloads`.
      addAsset(db, { id: "manual", files: [{ name: "manual.PDF", downloaded: 1 }, { name: "page.png" }] });
      addAsset(db, { id: "photo", files: [{ name: "photo.jpg" }], deleted: 1, tags: ["trashed"] });
      // The model file outweighs the picture, so the type stays `3d_model`; the PNG has no size
      // and is expected with 0.
      addAsset(db, { id: "part", files: [{ name: "part.stl", size: 7 }, { name: "part.png" }] });
      addAsset(db, { id: "pack", files: [{ name: "pack.zip" }], tags: [" PLA ", "pla", ""] });
      // The second name is an object, which can't serve as a file name. Such an entry must not
      // stop the migration.
      addAsset(db, { id: "broken", files: [{ name: "kept" }, { name: { not: "a text" } }, { name: "lost" }] });
      // The text is no valid JSON and `addAsset` passes strings on unchanged, so the migration
      // meets an unreadable list. The type and the download flag have to survive it.
      addAsset(db, { id: "unreadable", files: "[{", hasDownloads: 1 });
    });
    expect(db.prepare("SELECT id, assetType, hasDownloads FROM models").raw().all()).toEqual([
      ["manual", "document", 1],
      ["photo", "image", 0],
      ["part", "3d_model", 0],
      ["pack", "3d_model", 0],
      ["broken", "3d_model", 0],
      ["unreadable", "3d_model", 1],
    ]);
    // " PLA " and "pla" become one tag and the empty one is dropped. The tag of the deleted photo
    // gets no row.
    expect(db.prepare("SELECT modelId, tag FROM model_tags").raw().all()).toEqual([["pack", "pla"]]);
    expect(db.prepare("SELECT fileType, size FROM model_files WHERE modelId = 'part'").raw().all()).toEqual([
      ["stl", 7],
      ["png", 0],
    ]);
  });

  test("files that the first copy missed are added once, repeated entries as one", () => {
    // Filling the library at version 36 leaves the copying to the step that signs its rows with
    // `migration-v37`. The two entries for new.stl become one row, with the download flag of the
    // first and the size and address of the second. The entry without a name takes its
    // `localName`, and the last two name no file, so they give no row.
    const db = migrate(36, (db) => {
      addAsset(db, {
        id: "a",
        files: [
          { name: "known.stl", size: 9 },
          { name: "new.stl", size: 5, downloaded: true },
          { name: "new.stl", size: 8, url: "https://example.org/new.stl" },
          { localName: "sub.v2/.gitignore" },
          { size: 1 },
          null,
        ],
      });
      // This row already stands for known.stl. It keeps its size 3, although the list says 9, and
      // its empty `fileType`.
      db.exec("INSERT INTO model_files (id, modelId, name, size) VALUES ('f', 'a', 'known.stl', 3)");
    });
    const columns = "name, localName, fileType, size, downloaded, url, createdBy";
    expect(db.prepare(`SELECT ${columns} FROM model_files ORDER BY rowid`).raw().all()).toEqual([
      ["known.stl", null, null, 3, 0, null, "user"],
      ["new.stl", null, "stl", 8, 1, "https://example.org/new.stl", "migration-v37"],
      ["sub.v2/.gitignore", "sub.v2/.gitignore", "bin", 0, 0, null, "migration-v37"],
    ]);
  });

  test("a file whose row names it with the asset's folder gets no second one", () => {
    const db = migrate(36, (db) => {
      // The last eight characters of "parts/foot.stl" are "foot.stl"; "lid.stl" has seven and
      // stays whole.
      const files = ["parts/foot.stl", "lid.stl"].map((localName) => ({ name: localName.slice(-8), localName }));
      addAsset(db, { id: "a", folder: "local_a", files });
      // The row's path starts with the asset's folder, while the list has "parts/foot.stl". If the
      // two weren't recognised as one file, a third row would appear.
      db.exec("INSERT INTO model_files (modelId, name, localName) VALUES ('a', 'foot.stl', 'local_a/parts/foot.stl')");
    });
    expect(db.prepare("SELECT localName FROM model_files ORDER BY rowid").pluck().all()).toEqual([
      "local_a/parts/foot.stl",
      "lid.stl",
    ]);
  });

  test("events older than 30 days go, those of the 30th day stay at any hour", () => {
    // Midnight is the earliest moment of the 30th day back, so 'kept' is the hardest case for the
    // limit. Both times are in ISO form, with the "T" on which the comparison depends.
    const db = migrate(6, (db) =>
      db.exec(`
        INSERT INTO events (type, ts) VALUES
          ('gone', strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-31 days')),
          ('kept', strftime('%Y-%m-%dT00:00:00.000Z', 'now', '-30 days'))
      `),
    );
    expect(db.prepare("SELECT type FROM events").pluck().all()).toEqual(["kept"]);
  });

  test("tasks keep their retries, and workers without a workspace get the default one", () => {
    // The test adds `workspaceId` itself and fills it with a blank. `addColumns` then passes over
    // that column, so its default can't help and the update has to put 'default' there. `tenantId`
    // is missing and comes with its default. The job with NULL retries shows that the count ends
    // as 0.
    const db = migrate(39, (db) =>
      db.exec(`
        INSERT INTO job_queue (type, retries) VALUES ('a', 2), ('b', NULL);
        ALTER TABLE worker_registry ADD COLUMN workspaceId TEXT;
        INSERT INTO worker_registry (worker_id, name, registered_at, updated_at, last_heartbeat, workspaceId)
        VALUES ('w', '', '', '', '', ' ');
      `),
    );
    expect(db.prepare("SELECT retryCount, tenantId FROM job_queue").raw().all()).toEqual([
      [2, "local"],
      [0, "local"],
    ]);
    expect(db.prepare("SELECT tenantId, workspaceId FROM worker_registry").raw().all()).toEqual([["local", "default"]]);
  });

  test("product packages become products, and the assistant's own table gets what it lacks", () => {
    // Both assets are images, so the source alone decides which becomes a product. The second
    // table is created by hand with two columns, and the migration has to append `dismissReason`
    // without touching them.
    const db = migrate(22, (db) => {
      db.exec(`
        INSERT INTO models (id, source, assetType) VALUES ('a', 'productpack', 'image'), ('b', 'local', 'image');
        CREATE TABLE agent_suggestions (id TEXT, impact_json TEXT);
      `);
    });
    expect(db.prepare("SELECT assetType FROM models ORDER BY id").pluck().all()).toEqual(["product", "image"]);
    expect(db.prepare("SELECT name FROM pragma_table_info('agent_suggestions')").pluck().all()).toEqual([
      "id",
      "impact_json",
      "dismissReason",
    ]);
  });
});

test("a column that can't be added ends the migrations, and the version stays", () => {
  const db = libraryOfVersion(6);
  // A view of the same name lists its columns like a table, so the step finds some missing and
  // tries to add them, which SQLite refuses. The highest recorded version must remain 6, or the
  // failed step would count as done.
  db.exec("DROP TABLE plugin_storage; CREATE VIEW plugin_storage AS SELECT 1 AS pluginId");
  expect(() => runMigrations(db)).toThrow("Cannot add a column to a view");
  expect(db.prepare("SELECT MAX(version) FROM schema_migrations").pluck().get()).toBe(6);
});

describe("full-text search", () => {
  test("follows inserts, updates and deletes, also of assets without notes and tags", () => {
    const db = openTestLibrary();
    // The search returns row numbers; the asset inserted next is the first in its table, hence the
    // 1.
    const find = db.prepare("SELECT rowid FROM models_fts WHERE models_fts MATCH ?").pluck();
    db.exec("INSERT INTO models (id, name, notes, tags) VALUES ('a', 'Planetary gear', NULL, NULL)");
    // "etary" lies inside "Planetary", so this hit needs the trigram tokenizer; an index of whole
    // words would miss it.
    expect(find.all('"etary"')).toEqual([1]);
    db.exec("UPDATE models SET name = 'Wheel', notes = 'for the gearbox', accessCount = 1");
    // The old name must leave the index as the new notes enter it. Stale entries would still find
    // "planetary".
    expect([find.all('"planetary"'), find.all('"gearbox"')]).toEqual([[], [1]]);
    db.exec("DELETE FROM models");
    expect(find.all('"wheel"')).toEqual([]);
    // This insert is a command to FTS5. With rank 1 it also compares the index with an external
    // content table, and a mismatch throws, so the line needs no `expect`.
    db.exec("INSERT INTO models_fts(models_fts, rank) VALUES ('integrity-check', 1)");
  });

  test("falls back to whole words where SQLite knows no trigrams", () => {
    const db = new Database(":memory:");
    // The original method is bound before it is replaced; otherwise the replacement would call
    // itself without end.
    const exec = db.exec.bind(db);
    // An unknown tokenizer makes the creation of the search table fail, as it would in an SQLite
    // without trigrams. The replacement has to be in place before the tables are created.
    db.exec = (sql) => exec(sql.replace("trigram", "no_such_tokenizer"));
    createTablesOfVersion(db, 4);
    expect(db.prepare("SELECT sql FROM sqlite_schema WHERE name = 'models_fts'").pluck().get()).toContain("unicode61");
    expect(console.log).toHaveBeenCalledWith("[DB] FTS5 ready (tokenizer: unicode61)");
  });
});

describe("constraints", () => {
  // The counts fit together: 1 processed and 2 remaining make 3. The refused rows below start from
  // this valid one.
  const run = { id: "r", entrypoint: "file-upload", plan_json: "{}", total: 3, processed: 1, remaining: 2 };
  const access = {
    credential_id: "c",
    worker_id: "w",
    token_type: "access",
    token_hash: "0f".repeat(32),
    issued_at: "2026-01-01",
    expires_at: "2026-01-02",
  };
  // A refresh token needs a family, while an access token must have none and keep its counter at
  // 0.
  const refresh = { ...access, token_type: "refresh", refresh_family_id: "f", rotation_counter: 1 };
  // Each refused row departs from a valid one so that a single rule is at stake. With 4 processed
  // and -1 remaining the sum is still 3, so the range has to refuse it. "0F" repeated has the
  // right length but capital letters, and "{}" is valid JSON but no array.
  const rows: [table: string, row: object, change: object, isValid?: "valid"][] = [
    ["import_runs", run, {}, "valid"],
    ["import_runs", run, { remaining: 1 }],
    ["import_runs", run, { processed: 4, remaining: -1 }],
    ["worker_credentials", access, {}, "valid"],
    ["worker_credentials", access, { token_hash: "0F".repeat(32) }],
    ["worker_credentials", access, { token_hash: "0".repeat(63) }],
    ["worker_credentials", access, { scopes_json: "{}" }],
    ["worker_credentials", access, { scopes_json: "not json" }],
    ["worker_credentials", access, { rotation_counter: 1 }],
    ["worker_credentials", access, { expires_at: "2026-01-01" }],
    ["worker_credentials", access, { revoke_reason: "rotated" }],
    ["worker_credentials", refresh, {}, "valid"],
    ["worker_credentials", refresh, { refresh_family_id: " " }],
    ["worker_credentials", refresh, { refresh_family_id: null }],
  ];
  for (const [table, row, change, isValid] of rows) {
    test(`${table}: ${JSON.stringify(change)} is ${isValid ?? "refused"}`, () => {
      const db = openTestLibrary();
      // The credentials refer to worker "w", so it has to exist before a valid one can be
      // inserted.
      addWorker(db);
      const insert = () => insertRow(db, table, { ...row, ...change });
      // A valid row passes when the insert doesn't throw. For the others the code must name a
      // CHECK, so that a missing column or an unknown worker can't pass for the expected refusal.
      if (isValid) insert();
      else expect(insert).toThrow(expect.objectContaining({ code: "SQLITE_CONSTRAINT_CHECK" }));
    });
  }

  test("what belongs to an asset, a worker or a task goes with it", () => {
    const db = openTestLibrary();
    addWorker(db);
    addAsset(db, { id: "a" });
    db.exec(`
      INSERT INTO model_files (modelId, name) VALUES ('a', 'a.stl');
      INSERT INTO model_tags VALUES ('a', 'pla');
      INSERT INTO model_embeddings (modelId, embedding, modelName, dimensions) VALUES ('a', x'00', '', 1);
      INSERT INTO model_collections (modelId, collectionId) VALUES ('a', 'c');
      INSERT INTO job_queue (id, type) VALUES (1, 'a');
      INSERT INTO task_leases VALUES (1, 'w', 'token', 1, '', '', '');
      INSERT INTO task_attempts (task_id, attempt, worker_id, status, started_at) VALUES (1, 1, 'w', 'running', '');
    `);
    insertRow(db, "worker_credentials", access);
    // The lease and the credential go with the worker and the attempt stays, as its `worker_id` is
    // no foreign key. The membership in a collection also outlasts its asset.
    db.exec("DELETE FROM models; DELETE FROM worker_registry");
    expect(filledTables(db)).toEqual(["model_collections", "job_queue", "task_attempts"]);
    db.exec("DELETE FROM job_queue");
    expect(filledTables(db)).toEqual(["model_collections"]);
  });

  function filledTables(db: Database.Database): string[] {
    const tables = ["model_files", "model_tags", "model_embeddings", "model_collections"];
    const taskTables = ["job_queue", "task_leases", "task_attempts", "worker_credentials"];
    // `get` returns undefined for an empty table, which the filter drops. The names keep the order
    // of the two lists, and the expectations rely on it.
    return [...tables, ...taskTables].filter((table) => db.prepare(`SELECT 1 FROM ${table}`).get());
  }
});

function libraryOfVersion(version: number): Database.Database {
  const db = new Database(":memory:");
  // Closing is tied to the running test, so this function has to be called from inside one.
  onTestFinished(() => void db.close());
  createTablesOfVersion(db, version);
  return db;
}

/** Fills a library of that version and brings it to the newest. */
function migrate(version: number, fill: (db: Database.Database) => void): Database.Database {
  const db = libraryOfVersion(version);
  fill(db);
  // Steps that run through `tryStep` pass over a failure only within an open transaction, so the
  // migrations get one here.
  db.transaction(runMigrations)(db);
  return db;
}

function addAsset(db: Database.Database, asset: Record<string, unknown>): void {
  // SQLite can't bind arrays or objects, so they are stored as JSON text. Strings go in as they
  // are, and a null would become the text 'null'.
  const values = Object.entries(asset).map(([column, value]) => [
    column,
    typeof value === "object" ? JSON.stringify(value) : value,
  ]);
  insertRow(db, "models", Object.fromEntries(values));
}

function addWorker(db: Database.Database): void {
  // The blank texts satisfy NOT NULL; the remaining columns take their defaults.
  insertRow(db, "worker_registry", {
    worker_id: "w",
    name: "",
    registered_at: "",
    updated_at: "",
    last_heartbeat: "",
  });
}

function insertRow(db: Database.Database, table: string, row: object): void {
  const columns = Object.keys(row);
  // Keys go into the SQL unquoted and have to be plain column names, while the values are bound by
  // name. better-sqlite3 binds no booleans, so flags are given as 0 or 1.
  db.prepare(
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${columns.map((column) => `@${column}`).join(", ")})`,
  ).run(row);
}
