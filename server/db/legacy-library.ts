import { existsSync, linkSync, readFileSync, unlinkSync } from "node:fs";
import type { Database } from "better-sqlite3";
import type { UncheckedAssetRecord } from "./asset-record.ts";

/** Makes a row of `models` from an asset of the old library. */
export type ModelToRow = (record: UncheckedAssetRecord) => object;

type LegacyRecord = Readonly<Record<string, unknown>>;

const wrongFormat = (cause?: unknown) => new Error("ERR_DB_LEGACY_FORMAT", { cause });
const modelWithoutId = () => new Error("ERR_DB_LEGACY_MODEL_ID");
const collectionWithoutId = () => new Error("ERR_DB_LEGACY_COLLECTION_ID");

const MODEL_COLUMNS = [
  "id",
  "code",
  "name",
  "cover",
  "source",
  "sourceUrl",
  "modelId",
  "folder",
  "rating",
  "printCount",
  "notes",
  "addedAt",
  "collectionId",
  "deleted",
  "deletedAt",
  "fileHash",
  "groupId",
  "groupName",
  "files",
  "tags",
  "images",
  "printHistory",
  "dimensions",
  "health",
  "volumeCm3",
  "triangles",
];

/** The JSON file in which an earlier release kept the library is taken over once, into a library without assets. */
export function isLegacyImportDue(db: Database, legacyPath: string): boolean {
  return existsSync(legacyPath) && db.prepare("SELECT 1 FROM models").get() === undefined;
}

/** Returns whether there was anything to take over. Any failure has to undo all of it, so it runs in a transaction. */
export function importLegacy(db: Database, legacyPath: string, modelToRow: ModelToRow): boolean {
  if (!isLegacyImportDue(db, legacyPath)) return false;
  const { models, collections } = readLegacyLibrary(legacyPath);
  insertModels(db, models, modelToRow);
  insertCollections(db, collections);
  return true;
}

/** Renames the file by a second name first, since a rename would replace an archive that is there already. */
export function archiveLegacy(legacyPath: string): void {
  try {
    linkSync(legacyPath, `${legacyPath}.migrated`);
    unlinkSync(legacyPath);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== "EEXIST") console.warn("[DB] Legacy source retained:", code);
  }
}

function readLegacyLibrary(legacyPath: string): { models: unknown[]; collections: unknown[] } {
  const library = parseLegacyLibrary(readFileSync(legacyPath, "utf8"));
  if (!isRecord(library)) throw wrongFormat();
  const { models, collections } = library;
  if (models === undefined && collections === undefined) throw wrongFormat();
  return { models: readList(models), collections: readList(collections) };
}

function parseLegacyLibrary(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw wrongFormat(error);
  }
}

function readList(value: unknown): unknown[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw wrongFormat();
  return value;
}

function insertModels(db: Database, models: unknown[], modelToRow: ModelToRow): void {
  const insertModel = db.prepare(`
    INSERT INTO models (${MODEL_COLUMNS.join(", ")})
    VALUES (${MODEL_COLUMNS.map((column) => `@${column}`).join(", ")})
  `);
  for (const model of models) {
    if (!isRecord(model) || !model.id) throw modelWithoutId();
    insertModel.run(withWholeNumbers(modelToRow(model)));
  }
}

function insertCollections(db: Database, collections: unknown[]): void {
  const insertCollection = db.prepare(`
    INSERT INTO collections (id, name, icon, color, sortOrder, createdAt, type, rules, parentId)
    VALUES (@id, @name, @icon, @color, @sortOrder, @createdAt, @type, @rules, @parentId)
    ON CONFLICT (id) DO NOTHING
  `);
  for (const collection of collections) {
    if (!isRecord(collection) || !collection.id) throw collectionWithoutId();
    insertCollection.run(withWholeNumbers(collectionToRow(collection)));
  }
}

function collectionToRow(collection: LegacyRecord): object {
  return {
    id: collection.id,
    name: collection.name || null,
    icon: collection.icon || "📁",
    color: collection.color || "#6366f1",
    sortOrder: collection.sortOrder || 0,
    createdAt: collection.createdAt || new Date().toISOString(),
    type: collection.type || "normal",
    rules: JSON.stringify(collection.rules || []),
    parentId: collection.parentId || null,
  };
}

/** The driver binds every number as a fraction, so that the id 17 would become the text "17.0". */
function withWholeNumbers(row: object): object {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => [column, Number.isSafeInteger(value) ? BigInt(value) : value]),
  );
}

function isRecord(value: unknown): value is LegacyRecord {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
