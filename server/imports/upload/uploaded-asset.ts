import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import type { Database } from "better-sqlite3";
import type { EventActor } from "../../../common/asset-events.ts";
import { inferFromFiles } from "../../../common/asset-types.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { ThinAssetRecord } from "../../db/asset-record.ts";
import { containedPath } from "../../files/contained-path.ts";
import { type AtomicImportWriter, createAtomicImportWriter } from "../../files/import-atomic-writer.ts";
import { ASSET_IMPORT_CONTRACT, type AssetImportRequest } from "./asset-import-request.ts";
import type { UploadedFile } from "./upload-files.ts";
import { safeImportFilename } from "./upload-names.ts";

export interface UploadLibrary
  extends ChangeServices,
    Pick<AssetServices, "getModelById" | "syncModelTags" | "syncModelFile"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
}

/** A file that lies ready in the writer. */
interface WrittenEntry {
  name: string;
  localName: string;
  size: number;
  description: string | null;
}

/** An asset that is being made of uploaded files. */
export interface AssetInMaking {
  id: string;
  /** The files go through it, and appear together with the asset's rows. */
  writer: AtomicImportWriter;
  name: string;
  entries: WrittenEntry[];
  /** The sampled fingerprint of its only file; a bundle has none. */
  fileHash: string | null;
}

export function startAsset(db: Database, name: string): AssetInMaking {
  const id = randomUUID();
  return { id, writer: createAtomicImportWriter({ db, operationId: id }), name, entries: [], fileHash: null };
}

/** Adds a file. It will lie in the downloads folder itself: uploads have no folder of their own. */
export async function writeImportEntry(
  { DIRS }: Pick<UploadLibrary, "DIRS">,
  { id, writer, entries }: AssetInMaking,
  { filename, content, description, index }: UploadedFile,
): Promise<void> {
  const localName = `${id}_${index}_${randomUUID().slice(0, 8)}_${safeImportFilename(filename)}`;
  await writeFile(writer.stageFile(containedPath(DIRS.downloads, localName)), content);
  entries.push({ name: filename, localName, size: content.length, description });
}

/** Puts the asset with its files into the library, and has covers and analyses made. */
export function persistImportedModel(
  library: UploadLibrary,
  making: AssetInMaking,
  request: AssetImportRequest,
  actor: EventActor,
): ThinAssetRecord {
  const { id, writer, entries } = making;
  writer.commit(() => {
    insertAsset(library, making, request);
    library.syncModelTags(id, request.tags);
    for (const entry of entries) addFile(library, id, entry, actor);
  });
  const asset = library.getModelById(id)!;
  recordAssetChange(library, {
    actor,
    id,
    before: null,
    after: asset,
    sidecarsOf: [id],
    audit: "CREATE",
    pluginAudit: {
      operation: "IMPORT_FILES",
      metadata: { contractVersion: ASSET_IMPORT_CONTRACT, mode: request.mode, filesCount: entries.length },
    },
    event: {
      type: "model.created",
      payload: {
        id,
        name: asset.name,
        source: asset.source,
        importedFiles: entries.length,
        importContract: ASSET_IMPORT_CONTRACT,
      },
    },
  });
  orderCoverAndAnalysis(library, making);
  return asset;
}

/** What can't be wanted now doesn't take back the asset, which is complete without. */
function orderCoverAndAnalysis(library: UploadLibrary, { id: modelId, entries }: AssetInMaking): void {
  const { db, DIRS, schedulePreview, emitEvent } = library;
  const files = entries.map(({ name, localName }) => ({
    filename: name,
    filePath: containedPath(DIRS.downloads, localName),
  }));
  for (const { filePath } of files) schedulePreview({ db, DIRS, modelId, filePath, emitEvent });
  try {
    // Each by itself would wait for the disk, and there may be a hundred.
    db.transaction(() => {
      for (const file of files) enqueueAnalysis({ db, modelId, ...file });
    })();
  } catch (error) {
    console.warn("[upload] The analysis could not be queued:", (error as Error).message);
  }
}

function insertAsset(
  { db, generateModelCode }: UploadLibrary,
  { id, name, entries, fileHash }: AssetInMaking,
  { source, tags, collectionId }: AssetImportRequest,
): void {
  db.prepare(`
    INSERT INTO models (id, code, name, source, files, tags, addedAt, status, assetType, hasDownloads, totalSizeBytes,
      fileHash, collectionId)
    VALUES (@id, @code, @name, @source, @files, @tags, @addedAt, 2, @assetType, 1, @totalSizeBytes,
      @fileHash, @collectionId)
  `).run({
    id,
    code: generateModelCode(),
    name,
    source,
    files: JSON.stringify(entries.map(toFileEntry)),
    tags: JSON.stringify(tags),
    addedAt: new Date().toISOString(),
    assetType: inferFromFiles(entries),
    totalSizeBytes: entries.reduce((sum, { size }) => sum + size, 0),
    fileHash,
    collectionId,
  });
  if (collectionId) {
    db.prepare("INSERT OR IGNORE INTO model_collections (modelId, collectionId) VALUES (?, ?)").run(id, collectionId);
  }
}

function addFile({ db, syncModelFile }: UploadLibrary, id: string, entry: WrittenEntry, actor: EventActor): void {
  syncModelFile(id, toFileEntry(entry), actor.id || actor.type);
  if (!entry.description) return;
  db.prepare("UPDATE model_files SET description = ? WHERE modelId = ? AND localName = ?").run(
    entry.description,
    id,
    entry.localName,
  );
}

function toFileEntry({ name, localName, size }: WrittenEntry) {
  return { name, localName, size, url: null, downloaded: true };
}
