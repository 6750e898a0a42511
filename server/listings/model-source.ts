import { existsSync } from "node:fs";
import { resolve } from "node:path";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import type { ManagedFolders } from "../core/managed-folders.ts";
import { type ModelRow, parseArr } from "../db/asset-record.ts";
import { findFileToRead, firstExisting } from "../files/asset-files.ts";

/** What a listing is made from: a model of the library, or a file anywhere, which then counts alone. */
export interface ModelSource {
  modelId?: string;
  filePath?: string;
}

export interface Library {
  db: Database;
  DIRS: ManagedFolders;
}

type ModelFiles = Pick<ModelRow, "folder" | "files">;
/** Entries of older libraries may name their file by a whole path. */
type FileEntry = Partial<AssetFileEntry> & { path?: string };

/** The file that is analysed: the first STL or 3MF file, or the first of any kind. Null when it isn't there. */
export function resolveFilePath(library: Library, source: ModelSource): string | null {
  if (source.filePath) return existing(source.filePath);
  const model = findModel(library, source);
  const entries = listEntries(model);
  const entry = entries.find(isNamed(/\.(stl|3mf)$/i)) ?? entries[0];
  return model && entry ? locate(library, model, entry) : null;
}

/** The file that pictures are drawn from: an STL file wherever there is one, else a 3MF file. */
export function resolvePictureSource(library: Library, source: ModelSource): string | null {
  if (source.filePath) return drawable(existing(source.filePath));
  const model = findModel(library, source);
  const entries = listEntries(model);
  const entry = entries.find(isNamed(/\.stl$/i)) ?? entries.find(isNamed(/\.3mf$/i));
  return model && entry ? drawable(locate(library, model, entry, { onlyInFolder: true })) : null;
}

function drawable(path: string | null): string | null {
  return path && /\.(stl|3mf)$/i.test(path) ? path : null;
}

function findModel({ db }: Library, { modelId }: ModelSource): ModelFiles | undefined {
  return db
    .prepare<[string], ModelFiles>("SELECT folder, files FROM models WHERE id = ? AND deleted IS NOT 1")
    .get(modelId ?? "");
}

function listEntries(model: ModelFiles | undefined): FileEntry[] {
  return parseArr<FileEntry>(model?.files);
}

function isNamed(pattern: RegExp) {
  return ({ name, path }: FileEntry) => pattern.test(name || path || "");
}

/**
 * What the library knows the place of lies there or nowhere: another file of the same name is another model. Only an
 * entry without a place is looked for by its name: in the model's folder and, unless `onlyInFolder`, in the library's.
 */
function locate({ DIRS }: Library, model: ModelFiles, entry: FileEntry, { onlyInFolder = false } = {}): string | null {
  const { name, path, localName } = entry;
  const known = (path && existing(path)) || findFileToRead(DIRS, model, entry);
  if (known || localName || !name) return known;
  const inFolder = model.folder ? firstExisting(model.folder, [name]) : null;
  if (inFolder || (model.folder && onlyInFolder)) return inFolder;
  return (
    Object.values(DIRS)
      .map((folder) => firstExisting(folder, [name]))
      .find(Boolean) ?? null
  );
}

function existing(path: string): string | null {
  return existsSync(path) ? resolve(path) : null;
}
