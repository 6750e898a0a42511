/*
 * Turns library assets into the plain records of an export request. The count and the records go
 * through the same filter, `exportableFiles`, so the number of files announced agrees with the
 * files listed.
 */
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import type { Asset } from "../../shell/assets/library-records.ts";

export type ExportScope = "asset" | "selection" | "collection";

/** What the user decides about an export. */
export interface ExportOptions {
  conflictPolicy: "rename" | "skip" | "overwrite";
  includeMetadataManifest: boolean;
}

/** What the desktop is asked to copy. */
export interface ExportRequest extends ExportOptions {
  scope: ExportScope;
  /** Names the folder that the files go to. */
  scopeLabel: string;
  assets: ReturnType<typeof exportAssetRecord>[];
  overwriteConfirmed: boolean;
}

export function countExportableFiles(assets: readonly Asset[]): number {
  return assets.reduce((sum, asset) => sum + exportableFiles(asset).length, 0);
}

/**
 * Missing fields get fixed defaults, so the record keeps its shape whatever the asset lacks: an
 * undefined rating becomes 0, an empty folder null.
 */
export function exportAssetRecord(asset: Asset) {
  const { id, name, folder, tags, notes, rating, assetType, addedAt } = asset;
  return {
    id,
    name,
    folder: folder || null,
    metadata: {
      tags: Array.isArray(tags) ? tags : [],
      notes: notes || "",
      rating: Number(rating) || 0,
      assetType: assetType || "",
      addedAt: addedAt || "",
    },
    files: exportableFiles(asset).map(({ name, localName, size }) => ({
      name,
      localName,
      downloaded: true,
      size: Number(size) || 0,
    })),
  };
}

/**
 * A file needs both the flag and a local name; an asset without `files` gives an empty list.
 */
function exportableFiles({ files = [] }: Asset): AssetFileEntry[] {
  return files.filter((file) => file.downloaded && file.localName);
}
