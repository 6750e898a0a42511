import { join } from "node:path";
import type { Database } from "better-sqlite3";
import { type AssetType, extToFileType } from "../../../common/asset-types.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { leadingType } from "../../assets/types/leading-type.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import type { FolderUnit } from "./folder-units.ts";
import type { FolderUnitDecision } from "./unit-decision.ts";
import type { UnitFileEntry, UnitFiles } from "./unit-files.ts";

export interface AssetRowServices extends Pick<AssetServices, "syncModelTags"> {
  db: Database;
  generateModelCode: GenerateModelCode;
}

interface UnitAsset extends UnitFiles {
  id: string;
  unit: FolderUnit;
  decided: FolderUnitDecision;
  storageMode: string;
  collectionId: string | null;
}

export function assetTypeOf(entries: readonly UnitFileEntry[]): AssetType {
  return leadingType(entries.map(({ type }) => type));
}

/** Writes all rows of a new asset. Due within the transaction that brings its files into place. */
export function insertUnitAsset({ db, generateModelCode, syncModelTags }: AssetRowServices, asset: UnitAsset): void {
  const { id, unit, decided, entries, folder } = asset;
  const tags = [...new Set(asset.tags)];
  const copies = entries.filter(({ localName, downloaded }) => localName && downloaded);
  // A collection that was deleted meanwhile keeps no assets.
  db.prepare(`
    INSERT INTO models (id, code, name, source, addedAt, folder, cover, files, tags, notes, hasDownloads,
      totalSizeBytes, fileHash, sourceHash, modelId, version, storageMode, collectionId, assetType, preview_status)
    VALUES (@id, @code, @name, 'local', @addedAt, @folder, @cover, @files, @tags, @notes, @hasDownloads,
      @totalSizeBytes, @fileHash, @sourceHash, @platformId, @version, @storageMode,
      (SELECT id FROM collections WHERE id = @collectionId), @assetType, @previewStatus)
  `).run({
    id,
    code: generateModelCode(),
    name: unit.name,
    addedAt: new Date().toISOString(),
    folder,
    cover: asset.cover,
    files: JSON.stringify(entries),
    tags: JSON.stringify(tags),
    notes: asset.notes,
    hasDownloads: copies.length > 0 ? 1 : 0,
    totalSizeBytes: asset.totalSizeBytes,
    fileHash: decided.fingerprint,
    sourceHash: decided.sourceHash,
    platformId: unit.platformId,
    version: 1 + copies.length, // a file that is added counts as a change of the asset, now as later
    storageMode: asset.storageMode,
    collectionId: asset.collectionId,
    assetType: assetTypeOf(entries),
    previewStatus: asset.isTooLargeToPreview ? "skipped_large" : "pending",
  });
  db.prepare(`
    INSERT INTO model_collections (modelId, collectionId)
    SELECT id, collectionId FROM models
    WHERE id = ? AND collectionId IS NOT NULL
  `).run(id);
  syncModelTags(id, tags);
  const insertFile = db.prepare(`
    INSERT INTO model_files (modelId, name, localName, fileType, size, downloaded, isCurrentVer, createdBy)
    VALUES (?, ?, ?, ?, ?, 1, 1, 'folder-import')
  `);
  for (const { name, localName, size } of copies) {
    insertFile.run(id, name, join(folder, localName!), extToFileType(name), size);
  }
}
