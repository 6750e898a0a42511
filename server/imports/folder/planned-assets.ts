import { addNeighbourRecord, type CatalogRecord, type ImportCatalog } from "../import-dedup-policy.ts";
import type { FolderUnit } from "./folder-units.ts";
import type { FolderUnitDecision } from "./unit-decision.ts";

/** Lets the next units be compared with an asset that isn't in the library yet. */
export function addPlannedAsset(
  catalog: ImportCatalog,
  id: string,
  { name, filePaths, fileCount, sourceKind }: FolderUnit,
  { fingerprint, sourceHash }: FolderUnitDecision,
): CatalogRecord {
  return addNeighbourRecord(catalog, {
    id,
    name,
    fileHash: fingerprint,
    sourceHash,
    previewSourcePath: filePaths[0],
    previewFileCount: fileCount,
    previewIsZip: sourceKind === "archive",
    previewFilePaths: filePaths,
  })!;
}
