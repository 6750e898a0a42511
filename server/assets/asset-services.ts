import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { extToFileType, inferFromFiles } from "../../common/asset-types.ts";
import { isPlainRecord } from "../../common/exact-record.ts";
import { IS_KEPT, type ModelRow, parseArr, rowToModel, type ThinAssetRecord } from "../db/asset-record.ts";
import { mirroredTags } from "../db/mirror-rows.ts";
import { removeWhenFree } from "../files/held-files.ts";
import { metadataPath } from "../files/owned-path-operations.ts";
import { createAssetInsert, type InsertAsset } from "./new-asset-rows.ts";

/** A file entry; `_fid` names the file row that it belongs to. */
type SyncedFileEntry = AssetFileEntry & { _fid?: string };

export interface AssetServices {
  /** The record in its thin form, also of an asset in the trash. */
  getModelById(id: string): ThinAssetRecord | null;
  insertAsset: InsertAsset;
  /** Makes the tag rows of an asset those of its tags. */
  syncModelTags(modelId: string, tags?: readonly unknown[] | null): void;
  /** Writes the row of one file and brings the asset's type and totals up to date. */
  syncModelFile(modelId: string, file: SyncedFileEntry, actor?: string): void;
  /** Removes the sidecar of an asset. */
  deleteMetadata(id: string): void;
}

export function createAssetServices({ db, DIRS }: { db: Database; DIRS: { metadata: string } }): AssetServices {
  // An asset that is being purged gets no file any more.
  const findAsset = db.prepare<[string], ModelRow>(`SELECT * FROM models WHERE id = ? AND ${IS_KEPT}`);
  const dropTags = db.prepare("DELETE FROM model_tags WHERE modelId = ?");
  const addTag = db.prepare("INSERT OR IGNORE INTO model_tags (modelId, tag) VALUES (?, ?)");
  return {
    getModelById(id) {
      const row = findAsset.get(id);
      return row ? rowToModel(row, { thin: true }) : null;
    },
    insertAsset: createAssetInsert(db),
    syncModelTags: db.transaction((modelId: string, tags?: readonly unknown[] | null) => {
      dropTags.run(modelId);
      for (const tag of mirroredTags(tags ?? [])) addTag.run(modelId, tag);
    }).immediate,
    syncModelFile(modelId, file, actor = "user") {
      writeFileRow(db, modelId, file, actor);
      refreshFileFields(db, modelId);
    },
    deleteMetadata(id) {
      removeWhenFree(metadataPath(DIRS, id));
    },
  };
}

/** Sets what an asset's row says about its files as a whole, from its file rows; counts as a change of the asset. */
export function refreshFileFields(db: Database, modelId: string): void {
  const asset = db
    .prepare<[string], { assetType: string | null; files: string | null }>(
      "SELECT assetType, files FROM models WHERE id = ?",
    )
    .get(modelId);
  if (!asset) return;
  const rows = db
    .prepare<[string], { name: string; size: number | null; downloaded: number | null }>(
      "SELECT name, size, downloaded FROM model_files WHERE modelId = ?",
    )
    .all(modelId);
  const downloaded = rows.filter((row) => row.downloaded);
  const totalSizeBytes = downloaded.reduce((sum, row) => sum + (row.size ?? 0), 0);
  // A product is one whatever files it has.
  const assetType =
    asset.assetType === "product"
      ? "product"
      : inferFromFiles([...rows, ...parseArr(asset.files).filter(isPlainRecord)]);
  db.prepare(`
    UPDATE models
    SET hasDownloads = ?, totalSizeBytes = ?, assetType = ?, version = version + 1
    WHERE id = ?
  `).run(downloaded.length > 0 ? 1 : 0, totalSizeBytes, assetType, modelId);
}

function writeFileRow(db: Database, modelId: string, file: SyncedFileEntry, actor: string): void {
  const values = {
    name: file.name,
    localName: file.localName || null,
    url: file.url || null,
    fileType: extToFileType(file.name),
    size: file.size || 0,
    downloaded: file.downloaded ? 1 : 0,
  };
  const rowId = findFileRow(db, modelId, { ...values, _fid: file._fid });
  if (rowId) {
    db.prepare(`
      UPDATE model_files
      SET localName = @localName, url = @url, fileType = @fileType, size = @size, downloaded = @downloaded,
        isCurrentVer = 1
      WHERE id = @rowId
    `).run({ ...values, rowId });
  } else {
    db.prepare(`
      INSERT INTO model_files (modelId, name, localName, url, fileType, size, downloaded, isCurrentVer, createdBy)
      VALUES (@modelId, @name, @localName, @url, @fileType, @size, @downloaded, 1, @actor)
    `).run({ ...values, modelId, actor });
  }
}

/** The row of the entry's own id, else the one with both its names; a missing local name matches a missing one. */
function findFileRow(
  db: Database,
  modelId: string,
  { _fid, name, localName }: { _fid?: string; name: string; localName: string | null },
): string | undefined {
  const row = _fid
    ? db.prepare("SELECT id FROM model_files WHERE modelId = ? AND id = ?").pluck().get(modelId, _fid)
    : db
        .prepare("SELECT id FROM model_files WHERE modelId = ? AND name = ? AND localName IS ?")
        .pluck()
        .get(modelId, name, localName);
  return row as string | undefined;
}
