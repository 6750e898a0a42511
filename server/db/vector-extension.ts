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

/** The extension has no "insert or replace", and refuses vectors of another width: then there is none. */
export function replaceVector(
  db: Database,
  { table, key }: { table: "models_vec"; key: "model_id" } | { table: "memories_vec"; key: "memory_id" },
  id: string,
  embedding: Buffer,
): void {
  try {
    db.prepare(`DELETE FROM ${table} WHERE ${key} = ?`).run(id);
    db.prepare(`INSERT INTO ${table} (${key}, embedding) VALUES (?, ?)`).run(id, embedding);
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
