import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, readFileSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Database } from "better-sqlite3";
import { oneAtATimeByKey } from "../../common/one-at-a-time.ts";
import { createLogs } from "../core/logs.ts";
import { type ModelRow, rowToModel, tryParse } from "../db/asset-record.ts";
import { syncStoredRows } from "../db/stored-rows.ts";
import { findOwnFile, isManagedFolder } from "../files/asset-files.ts";
import { isReallyWithin } from "../files/contained-path.ts";
import { removeWhenFree } from "../files/held-files.ts";
import { type AtomicImportWriter, hiddenPaths } from "../files/import-atomic-writer.ts";
import { hashFileSHA256 } from "../files/local-file-identity.ts";
import { spellingsOf } from "../files/name-spelling.ts";
import { noteWork } from "./asset-change.ts";
import { writeContent } from "./files/file-content.ts";
import { dropNotes, type NotedFile, type NotedFolders, openNotedWriter, readNotes } from "./unfinished-notes.ts";
import { isOfKeptVersion, VERSIONS_FOLDER } from "./versions/kept-files.ts";

interface Library {
  db: Database;
  DIRS: NotedFolders;
}

type Work<Result> = (writer: AtomicImportWriter) => Result | Promise<Result>;

/** Of two changes of an asset's files the later one stays, however long the first has to wait for the disk. */
const inTurn = oneAtATimeByKey();

/**
 * Brings a new asset with its files into the library. The work stages the files, each in the downloads or the covers
 * folder or in a new folder there, has them settled, and writes the rows with the writer's commit; whatever isn't
 * committed is taken back, by the next start if need be.
 */
export function storeNewAsset<Result>(library: Library, id: string, work: Work<Result>): Promise<Result> {
  return workWithWriter(library, { assetId: id, operationId: id }, work);
}

/**
 * The same for files that an asset gains, or whose content changes. Such work has its turn when earlier work on the asset
 * is done, so a name that it finds free stays free. Everything else about the asset may change until the commit.
 */
export function changeAssetFiles<Result>(library: Library, assetId: string, work: Work<Result>): Promise<Result> {
  return inTurn(assetId, () => workWithWriter(library, { assetId, operationId: randomUUID() }, work));
}

async function workWithWriter<Result>(
  library: Library,
  operation: { assetId: string; operationId: string },
  work: Work<Result>,
): Promise<Result> {
  const { writer, close } = openNotedWriter(library, operation);
  try {
    const result = await work(writer);
    await writer.settleNames();
    if (writer.state === "committed") await syncStoredRows(library.db);
    return result;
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

/** How the name of an imported asset's folder begins, by which it is found when nothing else leads to it. */
export function folderBeginning(assetId: string): string {
  return `local_${assetId.slice(0, 8)}_`;
}

/**
 * Brings several new assets into the library by one transaction, each whole or not at all. Answers what has kept out
 * those that failed. The others are closed at once, unless the caller does that when their rows are on the disk.
 */
export function storeStagedAssets<Asset extends StagedAsset>(
  db: Database,
  assets: readonly Asset[],
  closeStored = (asset: Asset) => asset.close(),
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
  for (const asset of assets) {
    if (failures.has(asset)) asset.close();
    else closeStored(asset);
  }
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
export function removeUnfinishedAssets({ db, DIRS }: Library & { DIRS: { metadata: string } }): void {
  const noted = readNotes(DIRS);
  if (noted.length === 0) return;
  const findRow = db.prepare("SELECT 1 FROM models WHERE id = ?");
  // A catalogue that was put back from a backup lacks the newest assets. With their sidecars they can still come back.
  const sidecarOf = (id: string) => join(DIRS.metadata, `${id}.json`);
  const mayComeBack = (id: string) => !findRow.get(id) && isWholeSidecar(sidecarOf(id));
  const operations = noted.filter(({ operationId }) => !mayComeBack(operationId));
  const files = operations.flatMap((operation) => operation.files);
  const unknown = findUnknown(db, files);
  for (const { operationId, files } of operations) {
    endRenaming({ db, DIRS }, operationId);
    for (const file of files) endStaging(pathOf(file), operationId);
    if (!findRow.get(operationId)) remove(sidecarOf(operationId));
  }
  for (const file of files) {
    if (file.assetId) describeReplaced({ db, DIRS }, file.assetId, pathOf(file));
    else if (unknown.has(withForwardSlashes(file.name)) && !isOfKeptVersion(file.name)) remove(pathOf(file));
  }
  removeStaged(DIRS, new Set(operations.map(({ operationId }) => operationId)));
  const emptied = operations.filter((operation) => operation.files.length === 0).map(({ operationId }) => operationId);
  if (emptied.length > 0) removeImported({ db, DIRS }, new Set(emptied.map(folderBeginning)));
  for (const { operationId } of noted) dropNotes(DIRS, operationId);

  function pathOf({ place, name }: NotedFile): string {
    return join(DIRS[place], name);
  }
}

/**
 * A power failure can take back the name of a new asset's folder and leave the rows. The operation bears the asset's id, and
 * what is in the folder was whole before they were written.
 */
function endRenaming({ db, DIRS }: Library, assetId: string): void {
  const folder = db.prepare<[string], string | null>("SELECT folder FROM models WHERE id = ?").pluck().get(assetId);
  if (!isManagedFolder(folder)) return;
  const path = join(DIRS.downloads, folder);
  if (!isReallyWithin(DIRS.downloads, path)) return;
  const { temporaryPath } = hiddenPaths(path, assetId);
  if (existsSync(temporaryPath) && !existsSync(path)) renameSync(temporaryPath, path);
}

/** A power failure leaves some empty, or full of zeros. */
function isWholeSidecar(path: string): boolean {
  try {
    return existsSync(path) && tryParse<unknown>(readFileSync(path, "utf8"), null) !== null;
  } catch {
    return true; // somebody holds it
  }
}

/** A power failure can also empty notes, or take their last lines. What was staged then bears the id of the operation. */
function removeStaged(DIRS: NotedFolders, operationIds: ReadonlySet<string>): void {
  const versions = join(DIRS.downloads, VERSIONS_FOLDER); // those in the folders of assets go with them
  const folders = [DIRS.downloads, DIRS.covers, ...(isReallyWithin(DIRS.downloads, versions) ? [versions] : [])];
  for (const folder of folders.filter((one) => existsSync(one))) {
    for (const name of readdirSync(folder)) {
      if (operationIds.has(/^\..*\.([\w-]+)\.part$/i.exec(name)?.[1] ?? "")) remove(join(folder, name));
    }
  }
}

/** The same power failure can take back the rows of assets whose folders have their names already. */
function removeImported({ db, DIRS }: Library, beginnings: ReadonlySet<string>): void {
  const folders = readdirSync(DIRS.downloads).filter((name) => beginnings.has(/^local_[^_]*_/.exec(name)?.[0] ?? ""));
  const unknown = findUnknown(
    db,
    folders.map((name) => ({ place: "downloads", name })),
  );
  for (const name of unknown) remove(join(DIRS.downloads, name));
}

/** A replaced file is only missing where its file system knows no second names: then the former one comes back. */
function endStaging(path: string, operationId: string): void {
  const { temporaryPath, backupPath } = hiddenPaths(path, operationId);
  remove(temporaryPath);
  remove(`${temporaryPath}.part`); // a download that went there
  if (existsSync(backupPath) && !existsSync(path)) renameSync(backupPath, path);
  remove(backupPath);
}

/**
 * Which of the names no row of any asset knows, in none of their spellings. Two imports may have wanted the same folder, and
 * one of them got it.
 */
function findUnknown(db: Database, files: readonly NotedFile[]): Set<string> {
  const names = files.map(({ name }) => withForwardSlashes(name));
  const unknown = db
    .prepare<object, string>(`
      SELECT value FROM json_each(@names)
      EXCEPT SELECT cover FROM models
      EXCEPT SELECT folder FROM models
      EXCEPT SELECT folder || '/' || cover FROM models
      EXCEPT SELECT replace(localName, '\\', '/') FROM model_files
      EXCEPT SELECT substr(localName, 1, instr(replace(localName, '\\', '/'), '/') - 1) FROM model_files
    `)
    .pluck()
    .all({ names: JSON.stringify(names.flatMap(spellingsOf)) });
  const unknownSpellings = new Set(unknown);
  return new Set(names.filter((name) => spellingsOf(name).every((one) => unknownSpellings.has(one))));
}

/** The rows may come from another system. */
const withForwardSlashes = (name: string) => name.replaceAll("\\", "/");

/** Nobody knows whether the new content has arrived: the rows tell what is there. */
function describeReplaced({ db, DIRS }: Library, assetId: string, path: string): void {
  const row = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?").get(assetId);
  const asset = row && rowToModel(row, { thin: true });
  const entry = asset?.files.find((one) => findOwnFile(DIRS, asset, one) === path);
  if (!asset || !entry) return;
  writeContent(db, asset, entry, { size: statSync(path).size, fingerprint: hashFileSHA256(path) });
  noteWork(createLogs(db), [assetId]); // it may be a slicer's, and no longer looks like that to whoever undoes an import
}

/** What can't be removed disturbs nobody: that is no reason to fail a start. */
function remove(path: string): void {
  try {
    removeWhenFree(path, { recursive: true });
  } catch {}
}
