import type { Database } from "better-sqlite3";
import type { AssetFileEntry } from "../../common/asset-file-entry.ts";
import { extToFileType, inferFromFiles } from "../../common/asset-types.ts";
import { type AssetRecord, modelToRow, prepareModelInsert } from "../db/asset-record.ts";
import { createMirrorWriter } from "../db/mirror-rows.ts";
import { placesOfEntry } from "../files/asset-files.ts";

/** What is known of a new asset. What is left out follows from its files, or is as in every new row. */
export interface NewAsset extends Partial<Omit<AssetRecord, "hasDownloads" | "totalSizeBytes" | "version">> {
  id: string;
  code: string;
  name: string;
  source: string;
}

/**
 * Writes all rows of a new asset: its own, and those of its tags, its collection and the files that the library keeps
 * for it. Either all of them are there then or none, also within a transaction that goes on after a failure.
 */
export type InsertAsset = (asset: NewAsset, actor?: string) => void;

export function createAssetInsert(db: Database): InsertAsset {
  const findCollection = db.prepare<[string], string>("SELECT id FROM collections WHERE id = ?").pluck();
  const insertModel = prepareModelInsert(db);
  const { addMissingMirrors } = createMirrorWriter(db);
  const insertFile = db.prepare(`
    INSERT INTO model_files (modelId, name, localName, url, fileType, size, downloaded, isCurrentVer, createdBy)
    VALUES (@modelId, @name, @localName, @url, @fileType, @size, 1, 1, @createdBy)
  `);
  return db.transaction(insertAsset).immediate;

  function insertAsset(asset: NewAsset, actor = "user"): void {
    const { id, name, source, folder = null, files = [], tags = [] } = asset;
    const copies = files.filter(({ localName, downloaded }) => localName && downloaded);
    // A collection that was deleted meanwhile keeps no assets.
    const collectionId = asset.collectionId ? findCollection.get(asset.collectionId) : null;
    const row = modelToRow({
      ...asset,
      collectionId,
      assetType: asset.assetType ?? (files.length > 0 ? inferFromFiles(files) : null),
      hasDownloads: copies.length > 0,
      totalSizeBytes: sumSizes(copies.length > 0 ? copies : files),
      version: 1 + copies.length, // a file that is added counts as a change of the asset, now as later
    });
    insertModel.run({ ...row, name, source }); // `modelToRow` takes an empty one for a missing one
    addMissingMirrors({ id, folder, files: [], tags, collectionId, addedAt: null });
    for (const { name: filename, localName, url = null, size } of copies) {
      const [place] = placesOfEntry({ folder }, localName!);
      const fileType = extToFileType(filename);
      insertFile.run({
        modelId: id,
        name: filename,
        localName: place,
        url,
        fileType,
        size: size ?? 0,
        createdBy: actor,
      });
    }
  }
}

function sumSizes(files: readonly AssetFileEntry[]): number {
  return files.reduce((sum, { size }) => sum + (size ?? 0), 0);
}
