import { randomUUID } from "node:crypto";
import { existsSync, statSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { AssetFileEntry, ThinAssetRecord } from "../../db/asset-record.ts";
import { placeNewFile } from "../../files/asset-files.ts";
import { freeNameWithUnderscore } from "../../files/free-name.ts";
import { createAtomicImportWriter } from "../../files/import-atomic-writer.ts";
import type { AssetServices } from "../asset-services.ts";

export interface FileServices extends Pick<AssetServices, "getModelById" | "syncModelFile"> {
  db: Database;
  DIRS: { downloads: string };
}

export interface NewFile {
  name: string;
  /** Where it was downloaded from: an entry of the asset that names the same address gets the file. */
  url: string | null;
  /** The name under which it is stored, unless another file of the asset has that. */
  localName: string;
  write: WriteFile;
  actorId?: string;
  /** Adds to the new row, in the same transaction. */
  describeRow?: (row: { modelId: string; localName: string }) => void;
}

/** Writes the whole file to a path. */
export type WriteFile = (path: string) => void;

/** Adds a file to an asset as it is now. The file, its entry and its row appear together or not at all. */
export function addFileToAsset(services: FileServices, assetId: string, file: NewFile) {
  const { db, DIRS, getModelById, syncModelFile } = services;
  const before = getModelById(assetId);
  if (!before) throw new Error("Model not found");
  const place = placeNewFile(DIRS, before, freeLocalName(DIRS, before, file));
  let entry!: AssetFileEntry & { localName: string; size: number };
  storeWithRows(db, place.path, file.write, (size) => {
    const known = file.url ? before.files.findIndex((one) => one.url === file.url) : -1;
    const stored = { downloaded: true, localName: place.localName, size };
    entry = { name: file.name, url: file.url, ...before.files[known], ...stored };
    const files = known < 0 ? [...before.files, entry] : before.files.with(known, entry);
    db.prepare("UPDATE models SET files = ? WHERE id = ?").run(JSON.stringify(files), assetId);
    const _fid = file.url ? findRemoteRow(db, assetId, file.url) : undefined;
    syncModelFile(assetId, { ...entry, localName: place.rowLocalName, _fid }, file.actorId);
    file.describeRow?.({ modelId: assetId, localName: place.rowLocalName });
  });
  return { before, entry, path: place.path };
}

/** Puts a file in its place together with the rows that tell of it, or neither. */
export function storeWithRows(db: Database, path: string, write: WriteFile, writeRows: (size: number) => void): void {
  const writer = createAtomicImportWriter({ db, operationId: randomUUID() });
  try {
    const staged = writer.stageFile(path);
    write(staged);
    const { size } = statSync(staged);
    writer.commit(() => writeRows(size));
  } catch (error) {
    writer.abort();
    throw error;
  }
}

/**
 * The same file replaces its older self. Another one, whose name only looks the same when stored, must not: neither what
 * the asset lists nor an older version of it.
 */
function freeLocalName(dirs: { downloads: string }, asset: ThinAssetRecord, { name, url, localName }: NewFile): string {
  const isSameFile = (entry: AssetFileEntry) => (url ? entry.url === url : entry.name === name);
  const own = new Set(asset.files.filter(isSameFile).map((entry) => entry.localName));
  return freeNameWithUnderscore(
    localName,
    (candidate) => !own.has(candidate) && existsSync(placeNewFile(dirs, asset, candidate).path),
  );
}

/** The row of a file that was only known by its address so far. */
function findRemoteRow(db: Database, modelId: string, url: string): string | undefined {
  return db
    .prepare<[string, string], string>(
      "SELECT id FROM model_files WHERE modelId = ? AND url = ? AND COALESCE(localName, '') = ''",
    )
    .pluck()
    .get(modelId, url);
}
