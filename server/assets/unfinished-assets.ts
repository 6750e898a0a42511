import { existsSync, renameSync, rmSync, statSync } from "node:fs";
import { sep } from "node:path";
import type { Database } from "better-sqlite3";
import { type ModelRow, rowToModel } from "../db/asset-record.ts";
import { findOwnFile } from "../files/asset-files.ts";
import { safeJoin } from "../files/contained-path.ts";
import { type AtomicImportWriter, hiddenPaths } from "../files/import-atomic-writer.ts";
import { hashFileSHA256 } from "../files/local-file-identity.ts";
import { writeContent } from "./files/file-content.ts";
import { dropNotes, type NotedFile, type NotedFolders, openNotedWriter, readNotes } from "./unfinished-notes.ts";

interface Library {
  db: Database;
  DIRS: NotedFolders;
}

/**
 * Brings a new asset with its files into the library. The work stages the files, each in the downloads or the covers
 * folder or in a new folder there, and writes the rows with the writer's commit; whatever isn't committed is taken back,
 * by the next start if need be.
 */
export async function storeNewAsset<Result>(
  library: Library,
  id: string,
  work: (writer: AtomicImportWriter) => Result | Promise<Result>,
): Promise<Result> {
  const { writer, close } = openNotedWriter(library, { assetId: id, operationId: id });
  try {
    return await work(writer);
  } finally {
    close();
  }
}

/** A new asset whose files are staged. It is closed when it is stored; one that isn't to be is closed by its owner. */
export interface StagedAsset {
  writer: AtomicImportWriter;
  close(): void;
  /** Writes all rows of the asset. */
  addRows(): void;
}

/**
 * Brings several new assets into the library by one transaction, each whole or not at all. Answers what has kept out
 * those that failed.
 */
export function storeStagedAssets<Asset extends StagedAsset>(
  db: Database,
  assets: readonly Asset[],
): Map<Asset, Error> {
  const failures = new Map<Asset, Error>();
  const ends: ((isStored: boolean) => void)[] = [];
  let isStored = false;
  try {
    db.transaction(() => {
      for (const asset of assets) storeOne(asset);
    }).immediate();
    isStored = true;
  } catch (error) {
    for (const asset of assets) if (!failures.has(asset)) failures.set(asset, error as Error);
  }
  for (const end of ends) end(isStored);
  for (const { close } of assets) close();
  return failures;

  function storeOne(asset: Asset): void {
    try {
      ends.push(asset.writer.commitWithin(asset.addRows));
    } catch (error) {
      if (!db.inTransaction) throw error; // a full disk undoes the rows of all
      failures.set(asset, error as Error);
    }
  }
}

/** Brings files and rows together again where the previous process ended between the two. Due before any change. */
export function removeUnfinishedAssets({ db, DIRS }: Library): void {
  const operations = readNotes(DIRS);
  if (operations.length === 0) return;
  for (const { operationId, files } of operations) for (const file of files) endStaging(pathOf(file), operationId);
  const files = operations.flatMap((operation) => operation.files);
  const unknown = findUnknown(db, files);
  for (const file of files) {
    if (file.assetId) describeReplaced({ db, DIRS }, file.assetId, pathOf(file));
    else if (unknown.has(file.name)) remove(pathOf(file));
  }
  for (const { operationId } of operations) dropNotes(DIRS, operationId);

  function pathOf({ place, name }: NotedFile): string {
    return safeJoin(DIRS[place], name);
  }
}

/** A replaced file is only missing where its file system knows no second names: then the former one comes back. */
function endStaging(path: string, operationId: string): void {
  const { temporaryPath, backupPath } = hiddenPaths(path, operationId);
  remove(temporaryPath);
  remove(`${temporaryPath}.part`); // a download that went there
  if (existsSync(backupPath) && !existsSync(path)) renameSync(backupPath, path);
  remove(backupPath);
}

/** Which of the names no row of any asset knows. Two imports may have wanted the same folder, and one of them got it. */
function findUnknown(db: Database, files: readonly NotedFile[]): Set<string> {
  const names = db
    .prepare<object, string>(`
      SELECT value FROM json_each(@names)
      EXCEPT SELECT cover FROM models
      EXCEPT SELECT folder FROM models
      EXCEPT SELECT folder || @sep || cover FROM models
      EXCEPT SELECT localName FROM model_files
      EXCEPT SELECT substr(localName, 1, instr(replace(localName, '\\', '/'), '/') - 1) FROM model_files
    `)
    .pluck()
    .all({ names: JSON.stringify(files.map(({ name }) => name)), sep });
  return new Set(names);
}

/** Nobody knows whether the new content has arrived: the rows tell what is there. */
function describeReplaced({ db, DIRS }: Library, assetId: string, path: string): void {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?").get(assetId);
  const asset = row && rowToModel(row, { thin: true });
  const entry = asset?.files.find((one) => findOwnFile(DIRS, asset, one) === path);
  if (asset && entry) writeContent(db, asset, entry, { size: statSync(path).size, fingerprint: hashFileSHA256(path) });
}

/** What can't be removed disturbs nobody: that is no reason to fail a start. */
function remove(path: string): void {
  try {
    rmSync(path, { recursive: true, force: true });
  } catch {}
}
