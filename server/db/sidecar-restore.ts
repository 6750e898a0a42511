import { type Dirent, lstatSync, readFileSync } from "node:fs";
import type { Database } from "better-sqlite3";
import { isPlainRecord, recordOrEmpty } from "../../common/exact-record.ts";
import { ownedPath } from "../files/owned-path-operations.ts";
import {
  type ModelRow,
  modelToRow,
  parseArr,
  prepareModelInsert,
  prepareModelUpdate,
  rowToModel,
} from "./asset-record.ts";
import { comparableVersion, dropCopiedVersion, mayLackChanges } from "./copied-versions.ts";
import { createMirrorWriter, FILE_COLUMNS, type ModelFileRow } from "./mirror-rows.ts";

const LIST_KEYS = ["files", "tags", "images", "versions", "printHistory"] as const;

const refusal = (code: string) => Object.assign(new Error(code), { code });

/** Puts assets back from their sidecars; each comes back whole or not at all. */
export function createSidecarRestorer(db: Database, directory: string) {
  const findAsset = db.prepare<[string], ModelRow>("SELECT * FROM models WHERE id = ?");
  const addAsset = prepareModelInsert(db);
  const updateAsset = prepareModelUpdate(db);
  const [dropTags, dropFiles, dropMemberships] = ["model_tags", "model_files", "model_collections"].map((table) =>
    db.prepare(`DELETE FROM ${table} WHERE modelId = ?`),
  );
  const { addFile, addMembership, addMissingMirrors } = createMirrorWriter(db);
  // The trail of an older catalogue knows nothing of the work that comes back, and whoever undoes an import goes by it.
  const noteWork = db.prepare(`
    INSERT INTO audit_log (ts, actor, actorType, action, resource, resourceId)
    VALUES (?, 'index-recovery', 'system', 'WORKED_ON', 'models', ?)
  `);

  const restoreAsset = db.transaction((id: string, sidecar: Record<string, unknown>): boolean => {
    const known = findAsset.get(id);
    if (known && !isNewer(db, sidecar, known)) return false;
    checkFields(sidecar);
    const asset = known ? withChanges(known, sidecar) : sidecar;
    const row = modelToRow(asset);
    (known ? updateAsset : addAsset).run(row);
    dropTags!.run(id);
    restoreSnapshot(id, sidecar.indexSnapshot);
    const { folder, files, tags, collectionId } = asset;
    addMissingMirrors({ id, folder, files: toList(files), tags: toList(tags), addedAt: row.addedAt, collectionId });
    if (known) noteWork.run(new Date().toISOString(), id);
    return true;
  });

  /** False when the library has the asset as it is there, or as it was changed since. */
  return function restore(entry: Dirent): boolean {
    if (!entry.isFile()) throw refusal("SIDECAR_EXPECTED_REGULAR_FILE");
    const id = entry.name.slice(0, -".json".length);
    const sidecar = readSidecar(ownedPath(directory, entry.name));
    if (!isPlainRecord(sidecar) || !validReference(id) || sidecar.id !== id) throw refusal("SIDECAR_ID_MISMATCH");
    const isRestored = restoreAsset.immediate(id, sidecar);
    if (isRestored) dropCopiedVersion(db, id);
    return isRestored;
  };

  function restoreSnapshot(modelId: string, snapshot: unknown): void {
    if (snapshot === undefined) return;
    if (!isSnapshot(snapshot)) throw refusal("SIDECAR_UNSUPPORTED_SNAPSHOT");
    checkFileRows(modelId, snapshot.files);
    for (const statement of [dropFiles!, dropMemberships!]) statement.run(modelId);
    for (const file of snapshot.files) addFile(withAllFileColumns(file));
    for (const membership of snapshot.collections) {
      if (!isPlainRecord(membership) || !isNonEmptyText(membership.collectionId)) {
        throw refusal("SIDECAR_INVALID_COLLECTION");
      }
      const { collectionId, addedAt } = membership;
      addMembership({ modelId, collectionId, addedAt });
    }
  }
}

/** After a return to an older catalogue, the sidecars of later changes are the only ones that know of them. */
export function isNewer(db: Database, sidecar: Record<string, unknown>, known: ModelRow): boolean {
  if (Number(known.deleted) > 1) return false; // it is being purged
  const ahead = Number(sidecar.version) - comparableVersion(db, known);
  if (ahead !== 0) return ahead > 0;
  return lastWorkOn(sidecar) > lastWorkOn(rowToModel(known)) || listsLaterFile(db, sidecar, known.id);
}

/** Whether an asset was changed since its sidecar was written, which may also be missing. */
export function isOutdated(sidecar: Record<string, unknown>, { version, lastPrintedAt, versions }: ModelRow): boolean {
  const isBehind = !(Number(sidecar.version) >= (version ?? 1));
  return isBehind || lastWorkOn({ lastPrintedAt, versions: parseArr(versions) }) > lastWorkOn(sidecar);
}

/** Earlier releases left an asset's version as it was when one of its files got a new one. */
function listsLaterFile(db: Database, { indexSnapshot }: Record<string, unknown>, id: string): boolean {
  if (!mayLackChanges(db, id) || !isSnapshot(indexSnapshot)) return false;
  const known = new Set(db.prepare("SELECT id FROM model_files WHERE modelId = ?").pluck().all(id));
  return indexSnapshot.files.some((file) => isPlainRecord(file) && !known.has(file.id));
}

/** An old sidecar doesn't tell everything. The version never goes back: by it others see that the asset has changed. */
function withChanges(known: ModelRow, sidecar: Record<string, unknown>): Record<string, unknown> {
  const version = Math.max(Number(sidecar.version), known.version ?? 1);
  return { ...rowToModel(known), ...sidecar, version };
}

/** When an asset was last printed, or its file list saved, which both leave its version as it is. */
function lastWorkOn({ lastPrintedAt, versions }: { lastPrintedAt?: unknown; versions?: unknown }): string {
  const savedAt = toList(versions).map((saved) => recordOrEmpty(saved).savedAt);
  return [lastPrintedAt, ...savedAt].filter(isNonEmptyText).sort().at(-1) ?? "";
}

function readSidecar(path: string): unknown {
  if (!lstatSync(path).isFile()) throw refusal("SIDECAR_EXPECTED_REGULAR_FILE");
  return JSON.parse(readFileSync(path, "utf8"));
}

function checkFields(sidecar: Record<string, unknown>): void {
  const isListOrMissing = (value: unknown) => value === undefined || value === null || Array.isArray(value);
  if (!LIST_KEYS.every((key) => isListOrMissing(sidecar[key]))) throw refusal("SIDECAR_INVALID_LIST");
  if (typeof sidecar.name !== "string" || sidecar.name.trim() === "") throw refusal("SIDECAR_INVALID_NAME");
}

interface IndexSnapshot {
  files: unknown[];
  collections: unknown[];
}

function isSnapshot(snapshot: unknown): snapshot is IndexSnapshot {
  return (
    isPlainRecord(snapshot) &&
    snapshot.version === 1 &&
    Array.isArray(snapshot.files) &&
    Array.isArray(snapshot.collections)
  );
}

/** A sidecar may only bring rows of its own asset, with version chains that end inside it. */
function checkFileRows(modelId: string, files: unknown[]): asserts files is Record<string, unknown>[] {
  const ids = new Set(files.map((file) => (isPlainRecord(file) ? file.id : undefined)));
  const isOwnRow = (file: unknown) =>
    isPlainRecord(file) &&
    validReference(file.id) &&
    file.modelId === modelId &&
    isNonEmptyText(file.name) &&
    (!file.versionOf || (file.versionOf !== file.id && ids.has(file.versionOf)));
  if (!files.every(isOwnRow)) throw refusal("SIDECAR_FILE_OWNER_MISMATCH");
}

function withAllFileColumns(file: Record<string, unknown>) {
  return Object.fromEntries(FILE_COLUMNS.map((column) => [column, file[column] ?? null])) as Record<
    keyof ModelFileRow,
    unknown
  >;
}

const toList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const isNonEmptyText = (value: unknown): value is string => typeof value === "string" && value !== "";

/** An id that can be part of a file name and names nothing else. */
function validReference(value: unknown): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what is refused
  return isNonEmptyText(value) && !/[/\\:\u0000-\u001f]/.test(value) && value !== "." && value !== "..";
}
