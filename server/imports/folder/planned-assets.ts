import {
  addLocalImportCatalogRecord,
  type CatalogRecord,
  type ImportCatalog,
  removeLocalImportCatalogRecord,
} from "../../files/import-dedup-policy.ts";
import type { PreparedUnit } from "./folder-unit-import.ts";
import type { FolderUnit } from "./folder-units.ts";
import type { FolderUnitDecision } from "./unit-decision.ts";

/** Lets the next units be compared with an asset that isn't in the library yet. */
export function addPlannedAsset(
  catalog: ImportCatalog,
  id: string,
  { name, filePaths, fileCount, sourceKind }: FolderUnit,
  { fingerprint, sourceHash }: FolderUnitDecision,
): CatalogRecord {
  return addLocalImportCatalogRecord(catalog, {
    id,
    name,
    fileHash: fingerprint,
    sourceHash,
    previewSourcePath: filePaths[0],
    previewFileCount: fileCount,
    previewIsZip: sourceKind === "archive",
  })!;
}

/**
 * Answers a function that hears what became of each unit, in their order. It answers false when the unit was kept out for
 * the sake of an asset that never came: then nothing is true that was decided about it.
 */
export function createPlanKeeper(catalog: ImportCatalog): (unit: PreparedUnit) => boolean {
  const missing = new Set<string>();
  return function keepUp({ planned, decided, asset }) {
    if (!planned) return !decided.conflicts.some(({ id }) => missing.has(id));
    if (asset) {
      Object.assign(planned, asset.stored, { previewSourcePath: null, previewFileCount: null, previewIsZip: false });
    } else {
      missing.add(planned.id);
      removeLocalImportCatalogRecord(catalog, planned);
    }
    return true;
  };
}
