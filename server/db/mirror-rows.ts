import { randomUUID } from "node:crypto";
import { extname } from "node:path";
import type { Database } from "better-sqlite3";
import { isPlainRecord } from "../../common/exact-record.ts";
import { createRowFinder } from "../files/asset-files.ts";

/** The columns of `model_files`, in their order. */
export const FILE_COLUMNS = [
  "id",
  "modelId",
  "name",
  "localName",
  "url",
  "fileType",
  "size",
  "downloaded",
  "addedAt",
  "versionOf",
  "versionNum",
  "versionNote",
  "isCurrentVer",
  "createdBy",
  "description",
] as const;

/** A row of `model_files`. */
export interface ModelFileRow {
  id: string;
  modelId: string;
  name: string;
  localName: string | null;
  url: string | null;
  fileType: string | null;
  size: number | null;
  downloaded: number | null;
  addedAt: string | null;
  versionOf: string | null;
  versionNum: number | null;
  versionNote: string | null;
  isCurrentVer: number | null;
  createdBy: string | null;
  description: string | null;
}

/** What the tables around `models` mirror of an asset; the entries of its lists are unchecked. */
export interface MirroredLists {
  id: string;
  folder: unknown;
  files: unknown[];
  tags: unknown[];
  addedAt: unknown;
  collectionId: unknown;
}

/** An asset's tags as `model_tags` holds them: trimmed, in small letters, each once. */
export function mirroredTags(tags: readonly unknown[]): string[] {
  const normalized = tags.map((tag) =>
    String(tag ?? "")
      .trim()
      .toLowerCase(),
  );
  return [...new Set(normalized.filter(Boolean))];
}

/** Writes rows into the tables around `models`; each call returns how many it added. */
export function createMirrorWriter(db: Database) {
  const insertTag = db.prepare("INSERT OR IGNORE INTO model_tags (modelId, tag) VALUES (?, ?)");
  const insertFile = db.prepare(`
    INSERT INTO model_files (${FILE_COLUMNS.join(", ")})
    VALUES (${FILE_COLUMNS.map((column) => `@${column}`).join(", ")})
  `);
  // Nothing is added when the collection is gone: a membership must not outlive it.
  const insertMembership = db.prepare(`
    INSERT OR IGNORE INTO model_collections (modelId, collectionId, addedAt)
    SELECT @modelId, id, COALESCE(@addedAt, datetime('now'))
    FROM collections
    WHERE id = @collectionId
  `);
  const findFiles = db.prepare<[string], Pick<ModelFileRow, "name" | "localName">>(
    "SELECT name, localName FROM model_files WHERE modelId = ?",
  );
  const findTags = db.prepare<[string], string>("SELECT tag FROM model_tags WHERE modelId = ?").pluck();
  const findLackingMembership = db.prepare(`
    SELECT 1 FROM collections
    WHERE id = ? AND id NOT IN (SELECT collectionId FROM model_collections WHERE modelId = ?)
  `);
  return { addFile, addMembership, addMissingMirrors, lacksMirrors };

  function addFile(row: Record<keyof ModelFileRow, unknown>): number {
    return insertFile.run(row).changes;
  }

  function addMembership(row: { modelId: string; collectionId: unknown; addedAt?: unknown }): number {
    return insertMembership.run({ ...row, addedAt: row.addedAt ?? null }).changes;
  }

  function addMissingMirrors(model: MirroredLists): number {
    let added = 0;
    for (const tag of mirroredTags(model.tags)) added += insertTag.run(model.id, tag).changes;
    if (model.collectionId) added += addMembership({ modelId: model.id, collectionId: model.collectionId });
    if (model.files.length === 0) return added;
    for (const row of missingFileRows(model, findFiles.all(model.id))) added += addFile(row);
    return added;
  }

  /** Whether `addMissingMirrors` would add anything. */
  function lacksMirrors(model: MirroredLists): boolean {
    const tags = new Set(findTags.all(model.id));
    if (!mirroredTags(model.tags).every((tag) => tags.has(tag))) return true;
    if (model.collectionId && findLackingMembership.get(model.collectionId, model.id)) return true;
    return model.files.length > 0 && !missingFileRows(model, findFiles.all(model.id)).next().done;
  }
}

/** Rows for the entries of an asset's file list that none of its known rows stands for. */
function missingFileRows(model: MirroredLists, known: readonly Pick<ModelFileRow, "name" | "localName">[]) {
  const asset = { folder: model.folder ? String(model.folder) : null };
  const findRow = createRowFinder(asset, known);
  const names = new Set<unknown>(known.filter((row) => !row.localName).map((row) => row.name));
  const rows = new Map<string, Record<keyof ModelFileRow, unknown>>();
  for (const entry of model.files) {
    const file = isPlainRecord(entry) ? entry : {};
    const localName = file.localName ? String(file.localName) : null;
    if (localName ? findRow({ localName }) : names.has(file.name)) continue;
    // A file that lies somewhere is another one than a file of that name that lies nowhere.
    const key = JSON.stringify(localName ? { localName } : { name: file.name });
    rows.set(key, rows.get(key) ?? legacyFile(model.id, file, model.addedAt));
  }
  return rows.values();
}

/** The row of a file entry that was stored before files had rows of their own; its values are unchecked. */
function legacyFile(modelId: string, file: Record<string, unknown>, addedAt: unknown) {
  const name = file.name || file.localName;
  if (typeof name !== "string" || name.trim() === "") throw invalidFile();
  return {
    id: randomUUID(),
    modelId,
    name,
    localName: file.localName ?? null,
    url: file.url ?? null,
    fileType: extname(name).slice(1).toLowerCase() || "bin",
    size: file.size ?? 0,
    // What lies in an archive takes no room of its own: the archive has a row too.
    downloaded: file.downloaded && !file.archivePath ? 1 : 0,
    addedAt: file.addedAt || addedAt,
    versionOf: null,
    versionNum: 1,
    versionNote: null,
    isCurrentVer: 1,
    createdBy: "index-recovery",
    description: null,
  } satisfies Record<keyof ModelFileRow, unknown>;
}

const invalidFile = () => Object.assign(new Error("SIDECAR_INVALID_FILE"), { code: "SIDECAR_INVALID_FILE" });
