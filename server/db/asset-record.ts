import type { Database, Statement } from "better-sqlite3";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";

export interface PrintRecord {
  id: string;
  date: string;
  material: string;
  grams: number | null;
  note: string;
  file: string;
}

/** A named copy of the asset's file list. */
export interface AssetVersionSnapshot {
  id: string;
  name: string;
  notes: string;
  files: AssetFileEntry[];
  savedAt: string;
}

/** What both forms of the record hold; only the full form adds the rest. */
export interface ThinAssetRecord {
  id: string;
  code: string | null;
  name: string;
  cover: string | null;
  source: string | null;
  sourceUrl: string | null;
  modelId: string | null;
  folder: string | null;
  rating: number;
  printCount: number;
  notes: string;
  addedAt: string | null;
  collectionId: string | null;
  deleted: boolean;
  deletedAt: string | null;
  fileHash: string | null;
  sourceHash: string | null;
  groupId: string | null;
  groupName: string | null;
  files: AssetFileEntry[];
  tags: string[];
  images: string[];
  printHistory: PrintRecord[];
  dimensions: Record<string, unknown> | null;
  health: Record<string, unknown> | null;
  volumeCm3: number | null;
  triangles: number | null;
  status: number;
  assetType: string;
  version: number;
  hasDownloads: boolean;
  storageMode: string;
  totalSizeBytes: number;
  lastAccessedAt: string | null;
  accessCount: number;
  thumbnailPath: string | null;
  isFavorite: boolean;
  colorLabel: string | null;
  versions: AssetVersionSnapshot[];
  sortOrder: number;
  lastPrintedAt: string | null;
  properties: Record<string, unknown> | null;
  mime_type: string | null;
  analysis_status: string | null;
  preview_status: string | null;
  inbox_status: string;
  sync_state: string;
  last_seen_at: string | null;
}

/** One asset of the library, in the form in which the API answers it and the sidecars keep it. */
export interface AssetRecord extends ThinAssetRecord {
  metaSourceMap: Record<string, unknown>;
  mimeType: string | null;
  analysisStatus: string | null;
  previewStatus: string | null;
  inboxStatus: string;
  syncState: string;
}

/** The condition that an asset is live or in the trash: one that is being purged is neither, and gets nothing any more. */
export const IS_KEPT = "deleted IN (0, 1)";

/**
 * The condition that the library has copies of an asset's files. What is only indexed in place goes with its disk: it is no
 * duplicate of a copy, and keeps none out.
 */
export const HAS_COPIES = "storageMode IS NOT 'index'";

/** A row of `models` as the database returns it. */
export interface ModelRow {
  id: string;
  code: string | null;
  name: string;
  cover: string | null;
  source: string | null;
  sourceUrl: string | null;
  modelId: string | null;
  folder: string | null;
  rating: number | null;
  printCount: number | null;
  notes: string | null;
  addedAt: string | null;
  collectionId: string | null;
  deleted: number | null;
  deletedAt: string | null;
  fileHash: string | null;
  sourceHash: string | null;
  groupId: string | null;
  groupName: string | null;
  files: string | null;
  tags: string | null;
  images: string | null;
  printHistory: string | null;
  dimensions: string | null;
  health: string | null;
  volumeCm3: number | null;
  triangles: number | null;
  status: number | null;
  assetType: string | null;
  version: number | null;
  hasDownloads: number | null;
  storageMode: string | null;
  metaSourceMap: string | null;
  totalSizeBytes: number | null;
  lastAccessedAt: string | null;
  accessCount: number | null;
  thumbnailPath: string | null;
  isFavorite: number | null;
  colorLabel: string | null;
  versions: string | null;
  sortOrder: number | null;
  lastPrintedAt: string | null;
  properties_json: string | null;
  mime_type: string | null;
  analysis_status: string | null;
  preview_status: string | null;
  inbox_status: string | null;
  sync_state: string | null;
  last_seen_at: string | null;
}

/** A record from outside (a sidecar, an old library), whose values nobody has checked yet. */
export type UncheckedAssetRecord = { [Key in keyof AssetRecord]?: unknown };

/** The values for a statement with named parameters; the database refuses those of a wrong type. */
export type ModelRowValues = Record<keyof ModelRow, unknown>;
type ThinModelRowValues = Omit<ModelRowValues, (typeof COLUMNS_OF_THE_FULL_FORM)[number]>;

const KEYS_OF_THE_FULL_FORM = [
  "metaSourceMap",
  "mimeType",
  "analysisStatus",
  "previewStatus",
  "inboxStatus",
  "syncState",
] as const;

const COLUMNS_OF_THE_FULL_FORM = [
  "storageMode",
  "metaSourceMap",
  "properties_json",
  "mime_type",
  "analysis_status",
  "preview_status",
  "inbox_status",
  "sync_state",
  "last_seen_at",
] as const;

/**
 * The record of a row. The thin form, which callers of the older routes know, lacks the camel-case twins and reads a
 * volume or triangle count of 0 as unknown.
 */
export function rowToModel(row: ModelRow, options: { thin: true }): ThinAssetRecord;
export function rowToModel(row: ModelRow): AssetRecord;
export function rowToModel(row: ModelRow, options?: { thin: true }): ThinAssetRecord {
  const record = readFullRecord(row);
  if (!options?.thin) return record;
  return {
    ...without(record, KEYS_OF_THE_FULL_FORM),
    volumeCm3: record.volumeCm3 || null,
    triangles: record.triangles || null,
  };
}

/** The row of a record, with a default for everything that it lacks; the thin form leaves nine columns to the schema. */
export function modelToRow(record: UncheckedAssetRecord, options: { thin: true }): ThinModelRowValues;
export function modelToRow(record: UncheckedAssetRecord): ModelRowValues;
export function modelToRow(record: UncheckedAssetRecord, options?: { thin: true }): ThinModelRowValues {
  const row = writeFullRow(record);
  if (!options?.thin) return row;
  return {
    ...without(row, COLUMNS_OF_THE_FULL_FORM),
    sourceHash: row.sourceHash || null,
    volumeCm3: row.volumeCm3 || null,
    triangles: row.triangles || null,
    sortOrder: row.sortOrder || 0,
    lastPrintedAt: row.lastPrintedAt || null,
  };
}

/** The statement that adds a row of `models`: it takes what `modelToRow` answers. */
export function prepareModelInsert(db: Database): Statement<[ModelRowValues]> {
  const columns = Object.keys(modelToRow({}));
  return db.prepare(`
    INSERT INTO models (${columns.join(", ")})
    VALUES (${columns.map((column) => `@${column}`).join(", ")})
  `);
}

/** The statement that gives a row of `models` other values. Unlike a new one it keeps all that hangs on the old. */
export function prepareModelUpdate(db: Database): Statement<[ModelRowValues]> {
  const columns = Object.keys(modelToRow({})).filter((column) => column !== "id");
  return db.prepare(`UPDATE models SET ${columns.map((column) => `${column} = @${column}`).join(", ")} WHERE id = @id`);
}

/** The JSON value of a text, or the fallback when there is no text or it can't be read. */
export function tryParse<Value>(text: string | null | undefined, fallback: Value): Value {
  if (text === undefined || text === null) return fallback;
  try {
    return JSON.parse(text);
  } catch {
    return fallback;
  }
}

/** The JSON list of a text; whatever isn't a list reads as an empty one. */
export function parseArr<Item = unknown>(text: string | null | undefined): Item[] {
  const value = tryParse<unknown>(text, []);
  return Array.isArray(value) ? value : [];
}

function readFullRecord(row: ModelRow): AssetRecord {
  return {
    id: row.id,
    code: row.code,
    name: row.name,
    cover: row.cover,
    source: row.source,
    sourceUrl: row.sourceUrl,
    modelId: row.modelId,
    folder: row.folder,
    rating: row.rating || 0,
    printCount: row.printCount || 0,
    notes: row.notes || "",
    addedAt: row.addedAt,
    collectionId: row.collectionId,
    deleted: Boolean(row.deleted),
    deletedAt: row.deletedAt,
    fileHash: row.fileHash,
    sourceHash: row.sourceHash,
    groupId: row.groupId,
    groupName: row.groupName,
    files: parseArr(row.files),
    tags: parseArr(row.tags),
    images: parseArr(row.images),
    printHistory: parseArr(row.printHistory),
    dimensions: tryParse(row.dimensions, null),
    health: tryParse(row.health, null),
    volumeCm3: row.volumeCm3 ?? null,
    triangles: row.triangles ?? null,
    status: row.status ?? 2,
    assetType: row.assetType || "3d_model",
    version: row.version || 1,
    hasDownloads: Boolean(row.hasDownloads),
    storageMode: row.storageMode || "copy",
    metaSourceMap: tryParse(row.metaSourceMap, {}),
    totalSizeBytes: row.totalSizeBytes || 0,
    lastAccessedAt: row.lastAccessedAt || null,
    accessCount: row.accessCount || 0,
    thumbnailPath: row.thumbnailPath || null,
    isFavorite: Boolean(row.isFavorite),
    colorLabel: row.colorLabel || null,
    versions: tryParse(row.versions, []),
    sortOrder: row.sortOrder || 0,
    lastPrintedAt: row.lastPrintedAt || null,
    properties: tryParse(row.properties_json, null),
    mime_type: row.mime_type || null,
    mimeType: row.mime_type || null,
    analysis_status: row.analysis_status || null,
    analysisStatus: row.analysis_status || null,
    preview_status: row.preview_status || null,
    previewStatus: row.preview_status || null,
    inbox_status: row.inbox_status || "active",
    inboxStatus: row.inbox_status || "active",
    sync_state: row.sync_state || "ok",
    syncState: row.sync_state || "ok",
    last_seen_at: row.last_seen_at || null,
  };
}

function writeFullRow(record: UncheckedAssetRecord): ModelRowValues {
  return {
    id: record.id,
    code: record.code || null,
    name: record.name || "Unnamed",
    cover: record.cover || null,
    source: record.source || "local",
    sourceUrl: record.sourceUrl || null,
    modelId: record.modelId || null,
    folder: record.folder || null,
    rating: record.rating || 0,
    printCount: record.printCount || 0,
    notes: record.notes || "",
    addedAt: record.addedAt || new Date().toISOString(),
    collectionId: record.collectionId || null,
    deleted: record.deleted ? 1 : 0,
    deletedAt: record.deletedAt || null,
    fileHash: record.fileHash || null,
    sourceHash: record.sourceHash ?? null,
    groupId: record.groupId || null,
    groupName: record.groupName || null,
    files: JSON.stringify(record.files || []),
    tags: JSON.stringify(record.tags || []),
    images: JSON.stringify(record.images || []),
    printHistory: JSON.stringify(record.printHistory || []),
    dimensions: record.dimensions ? JSON.stringify(record.dimensions) : null,
    health: record.health ? JSON.stringify(record.health) : null,
    volumeCm3: record.volumeCm3 ?? null,
    triangles: record.triangles ?? null,
    status: record.status ?? 2,
    assetType: record.assetType || "3d_model",
    version: record.version || 1,
    hasDownloads: record.hasDownloads ? 1 : 0,
    storageMode: record.storageMode ?? "copy",
    metaSourceMap: JSON.stringify(record.metaSourceMap ?? {}),
    totalSizeBytes: record.totalSizeBytes || 0,
    lastAccessedAt: record.lastAccessedAt || null,
    accessCount: record.accessCount || 0,
    thumbnailPath: record.thumbnailPath || null,
    isFavorite: record.isFavorite ? 1 : 0,
    colorLabel: record.colorLabel || null,
    versions: JSON.stringify(record.versions || []),
    sortOrder: record.sortOrder ?? 0,
    lastPrintedAt: record.lastPrintedAt ?? null,
    properties_json: JSON.stringify(record.properties ?? {}),
    mime_type: record.mime_type ?? record.mimeType ?? null,
    analysis_status: record.analysis_status ?? record.analysisStatus ?? "pending",
    preview_status: record.preview_status ?? record.previewStatus ?? "pending",
    inbox_status: record.inbox_status ?? record.inboxStatus ?? "active",
    sync_state: record.sync_state ?? record.syncState ?? "ok",
    last_seen_at: record.last_seen_at ?? null,
  };
}

function without<Source extends object, Key extends keyof Source>(source: Source, keys: readonly Key[]) {
  const rest = { ...source };
  for (const key of keys) delete rest[key];
  return rest as Omit<Source, Key>;
}
