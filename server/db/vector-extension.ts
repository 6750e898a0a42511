import { lstatSync } from "node:fs";
import { join, sep } from "node:path";
import { fileURLToPath } from "node:url";
import type { Database } from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";

/** The package that knows where the extension's library lies. */
interface SqliteVec {
  getLoadablePath(): string;
  load(db: Database): void;
}

/** Where the program runs. */
interface Place {
  platform: string;
  arch: string;
  programFolder: string;
}

/** A table in which the extension searches, and its column for what a vector stands for. */
export interface VectorTable {
  table: "models_vec" | "memories_vec";
  key: "model_id" | "memory_id";
}

/** Models make vectors of any length, and only their directions say what is close in meaning. */
const BY_DIRECTION = "distance_metric=cosine";
const PACKED_LIBRARY = join("node_modules", "sqlite-vec-windows-x64", "vec0.dll");
const HERE: Place = {
  platform: process.platform,
  arch: process.arch,
  programFolder: fileURLToPath(new URL(".", import.meta.url)),
};

const coded = (code: string) => Object.assign(new Error(code), { code });

/** Teaches a connection to search among vectors. */
export function loadSqliteVecExtension(db: Database, vec: SqliteVec = sqliteVec, place = HERE): void {
  const archive = place.platform === "win32" && place.arch === "x64" && packedArchive(place.programFolder);
  if (archive) db.loadExtension(unpackedLibrary(archive, vec.getLoadablePath()));
  else vec.load(db);
}

export function createVectorTable(db: Database, { table, key }: VectorTable, width: number): void {
  db.exec(`
    CREATE VIRTUAL TABLE IF NOT EXISTS ${table}
    USING vec0(${key} TEXT PRIMARY KEY, embedding float[${width}] ${BY_DIRECTION})
  `);
}

/** How wide the vectors of a table are, and whether it is one of those that were made when lengths still counted. */
export function describeVectorTable(db: Database, { table }: VectorTable) {
  const sql = db.prepare<[string], string>("SELECT sql FROM sqlite_schema WHERE name = ?").pluck().get(table) ?? "";
  return { width: Number(/float\[(\d+)\]/.exec(sql)?.[1]), isOutdated: sql !== "" && !sql.includes(BY_DIRECTION) };
}

/** The extension refuses a vector of another width. One of zeros only has no direction: it would come before all others. */
export function addVector(db: Database, { table, key }: VectorTable, id: string, embedding: Buffer): void {
  db.prepare(`
    INSERT INTO ${table} (${key}, embedding)
    SELECT :id, :embedding WHERE :embedding <> zeroblob(length(:embedding))
  `).run({ id, embedding });
}

/** The extension has no "insert or replace". When it refuses the new vector, there is none. */
export function replaceVector(db: Database, place: VectorTable, id: string, embedding: Buffer): void {
  try {
    db.prepare(`DELETE FROM ${place.table} WHERE ${place.key} = ?`).run(id);
    addVector(db, place, id, embedding);
  } catch {
    // What searches by meaning can do without this one vector.
  }
}

/** The archive that the desktop's program is packed into, if it is. */
function packedArchive(programFolder: string): string | undefined {
  const segments = programFolder.split(sep);
  const end = segments.findIndex((segment) => segment.endsWith(".asar"));
  return end < 0 ? undefined : segments.slice(0, end + 1).join(sep);
}

/** The system can't load a library out of an archive, so a copy lies beside it. Nothing else is loaded in its place. */
function unpackedLibrary(archive: string, reportedPath: string): string {
  if (reportedPath !== join(archive, PACKED_LIBRARY)) throw coded("SQLITE_VEC_PACKAGED_PATH_MISMATCH");
  const path = join(`${archive}.unpacked`, PACKED_LIBRARY);
  if (!lstatSync(path, { throwIfNoEntry: false })?.isFile()) throw coded("SQLITE_VEC_PACKAGED_FILE_INVALID");
  return path;
}
