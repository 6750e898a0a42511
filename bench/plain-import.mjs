// What an import of small files is measured by: a loop that copies and hashes the same files and writes the same rows,
// 32 assets a transaction, and does nothing else.
import { createHash } from "node:crypto";
import { copyFileSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";

const ASSETS_AT_ONCE = 32;

/** The tables that an import writes for each asset, with the column that names it. */
const TABLES = {
  models: "id",
  model_files: "modelId",
  model_tags: "modelId",
  model_collections: "modelId",
  job_queue: "modelId",
  audit_log: "resourceId",
};

/** The rows of every asset in a library. */
export function readAssetRows(db) {
  const readRows = Object.entries(TABLES).map(([table, column]) => {
    const rows = db.prepare(`SELECT * FROM ${table} WHERE ${column} = ?`);
    return (id) => ({ table, rows: rows.all(id) });
  });
  const ids = db.prepare("SELECT id FROM models ORDER BY rowid").pluck().all();
  return ids.map((id) => readRows.map((read) => read(id)));
}

/** Brings the files of a folder into an empty library, each with the rows of one asset, and answers how long it took. */
export function importPlainly({ source, target, libraryPath, assets }) {
  const db = new Database(libraryPath);
  for (const setting of ["journal_mode = WAL", "synchronous = NORMAL", "foreign_keys = OFF"]) db.pragma(setting);
  const inserts = new Map(Object.keys(TABLES).map((table) => [table, prepareInsert(db, table)]));
  const start = performance.now();
  const names = readdirSync(source);
  for (let first = 0; first < names.length; first += ASSETS_AT_ONCE) {
    db.transaction(() => {
      for (let place = first; place < Math.min(first + ASSETS_AT_ONCE, names.length); place++) importOne(place);
    })();
  }
  const durationMs = performance.now() - start;
  db.close();
  return durationMs;

  function importOne(place) {
    const path = join(source, names[place]);
    const folder = join(target, String(place));
    mkdirSync(folder, { recursive: true });
    copyFileSync(path, join(folder, names[place]));
    createHash("sha256").update(readFileSync(path)).digest("hex");
    for (const { table, rows } of assets[place]) for (const row of rows) inserts.get(table).run(row);
  }
}

function prepareInsert(db, table) {
  const columns = db.pragma(`table_info(${table})`).map(({ name }) => name);
  return db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map((column) => `@${column}`)})`);
}
