import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import { createAtomicImportWriter } from "../files/import-atomic-writer.ts";

interface AssetInMaking {
  id: string;
  /** Its managed folder. Without one, its files lie in the downloads folder itself and begin with the id and "_". */
  folder?: string;
}

interface Library {
  db: Database;
  DIRS: { downloads: string; covers: string };
}

/** Below the downloads folder: one empty file for each asset that is being made, whose name says it all. */
const NOTES_FOLDER = ".unfinished";

/**
 * Does the work that brings a new asset with its files into the library. Files and rows can't be stored in one step:
 * should the process end between the two, the note that is kept meanwhile lets the next start tidy up.
 */
export async function noteUnfinishedAsset<Result>(
  { DIRS }: Pick<Library, "DIRS">,
  { id, folder }: AssetInMaking,
  work: () => Promise<Result>,
): Promise<Result> {
  const notes = join(DIRS.downloads, NOTES_FOLDER);
  const note = join(notes, folder ? `${id}.${folder}` : id);
  mkdirSync(notes, { recursive: true });
  writeFileSync(note, "");
  try {
    return await work();
  } finally {
    remove(note);
  }
}

/** Takes away the files of assets that the previous process didn't bring into the library. Due before any import. */
export function removeUnfinishedAssets({ db, DIRS }: Library): void {
  const notes = join(DIRS.downloads, NOTES_FOLDER);
  const isInLibrary = db.prepare("SELECT 1 FROM models WHERE id = ?");
  for (const name of listNames(notes)) {
    const asset = readNote(name);
    if (asset && !isInLibrary.get(asset.id)) removeFiles({ db, DIRS }, asset);
    remove(join(notes, name));
  }
}

function removeFiles({ db, DIRS }: Library, { id, folder }: AssetInMaking): void {
  if (!folder) {
    const ownFiles = listNames(DIRS.downloads).filter((name) => name.replace(/^\./, "").startsWith(`${id}_`));
    for (const name of ownFiles) remove(join(DIRS.downloads, name));
    return;
  }
  const writer = createAtomicImportWriter({ db, operationId: id });
  for (const path of [join(DIRS.downloads, folder), join(DIRS.covers, `${id}.png`)]) {
    remove(path);
    writer.stageFile(path); // removes what a writer for the same asset had staged there
  }
  writer.abort();
}

/** Nothing is removed but what bears the asset's own id. */
function readNote(name: string): AssetInMaking | null {
  const [, id, folder] = /^([\w-]{36})(?:\.(local_\w+))?$/.exec(name) ?? [];
  if (!id) return null;
  return !folder || folder.startsWith(`local_${id.slice(0, 8)}_`) ? { id, folder } : null;
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was ever imported
  }
}

/** What can't be removed disturbs nobody: that is no reason to fail an import or a start. */
function remove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {}
}
