import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { Database } from "better-sqlite3";
import { tryParse } from "../db/asset-record.ts";
import { safeJoin } from "../files/contained-path.ts";
import { type AtomicImportWriter, createAtomicImportWriter } from "../files/import-atomic-writer.ts";

interface Library {
  db: Database;
  DIRS: { downloads: string; covers: string };
}

/** A file or a folder that an import adds to one of the library's folders. */
interface NewName {
  place: keyof Library["DIRS"];
  name: string;
}

const PLACES = ["downloads", "covers"] as const;

/** Below the downloads folder: a file for each asset that is being made, with a line for everything that will be new. */
const NOTES_FOLDER = ".unfinished";

/**
 * Brings a new asset with its files into the library. The work stages the files, each in the downloads or the covers
 * folder or in a new folder there, and writes the rows with the writer's commit; whatever isn't committed is taken back.
 * Files and rows can't be stored in one step: should the process end between the two, the note that is kept meanwhile
 * lets the next start tidy up.
 */
export async function storeNewAsset<Result>(
  { db, DIRS }: Library,
  id: string,
  work: (writer: AtomicImportWriter) => Result | Promise<Result>,
): Promise<Result> {
  const notes = join(DIRS.downloads, NOTES_FOLDER);
  const writer = createAtomicImportWriter({
    db,
    operationId: id,
    beforeStaging(path) {
      const place = PLACES.find((one) => DIRS[one] === dirname(path));
      if (!place || existsSync(path)) return; // what was there before is nothing to tidy up
      mkdirSync(notes, { recursive: true });
      appendFileSync(join(notes, id), `${JSON.stringify({ place, name: basename(path) } satisfies NewName)}\n`);
    },
  });
  try {
    return await work(writer);
  } finally {
    writer.abort();
    remove(notes, id);
  }
}

/** Takes away what the previous process added for assets that it didn't bring into the library. Due before any import. */
export function removeUnfinishedAssets({ db, DIRS }: Library): void {
  const notes = join(DIRS.downloads, NOTES_FOLDER);
  const ids = listNames(notes);
  if (ids.length === 0) return;
  const newNames = ids.flatMap((id) => readNote(join(notes, id)));
  const unknown = findUnknown(db, newNames);
  for (const { place, name } of newNames.filter(({ name }) => unknown.has(name))) remove(DIRS[place], name);
  for (const place of PLACES) {
    // What a writer has staged is hidden and bears the id of its operation; so does a download that goes there.
    const isStaged = (name: string) => name.startsWith(".") && ids.some((id) => name.includes(`.${id}.part`));
    for (const name of listNames(DIRS[place]).filter(isStaged)) remove(DIRS[place], name);
  }
  for (const id of ids) remove(notes, id);
}

/** A line that was cut off names nothing that is there: it comes before the file. */
function readNote(path: string): NewName[] {
  const lines = readFileSync(path, "utf8").split("\n");
  return lines.flatMap((line) => tryParse<NewName | []>(line, []));
}

/** Which of the names no row of any asset knows. Two imports may have wanted the same folder, and one of them got it. */
function findUnknown(db: Database, newNames: readonly NewName[]): Set<string> {
  const names = db
    .prepare<[string], string>(`
      SELECT value FROM json_each(?)
      EXCEPT SELECT cover FROM models
      EXCEPT SELECT folder FROM models
      EXCEPT SELECT localName FROM model_files
      EXCEPT SELECT substr(localName, 1, instr(replace(localName, '\\', '/'), '/') - 1) FROM model_files
    `)
    .pluck()
    .all(JSON.stringify(newNames.map(({ name }) => name)));
  return new Set(names);
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was ever imported
  }
}

/** What can't be removed disturbs nobody: that is no reason to fail an import or a start. */
function remove(folder: string, name: string): void {
  try {
    rmSync(safeJoin(folder, name), { recursive: true, force: true });
  } catch {}
}
