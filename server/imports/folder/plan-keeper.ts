import {
  addNeighbourRecord,
  canonicalAssetName,
  type ImportCatalog,
  removeLocalImportCatalogRecord,
} from "../import-dedup-policy.ts";
import type { PreparedUnit } from "./folder-unit-import.ts";
import type { FolderUnit } from "./folder-units.ts";
import type { FolderUnitDecision } from "./unit-decision.ts";

/**
 * Answers a function that hears what became of each unit, in their order. It answers false when what kept the unit out
 * isn't true any more: its file was changed, or the asset that it looks like never came, became another, or has gone to
 * the trash since. The same holds for a unit that others may have brought in first.
 */
export function createPlanKeeper(
  catalog: ImportCatalog,
  isLive: (assetId: string) => boolean,
): (unit: PreparedUnit) => boolean {
  /** Planned assets that aren't what the units after them were compared with. */
  const unlike = new Set<string>();
  /** Once is enough: some file systems tell of a change each time. */
  const foundChanged = new Set<FolderUnit>();
  return function keepUp({ unit, decided, planned, plannedTwins, asset, hasChanged, isOutrun }) {
    if (!planned) {
      if (decided.existing && !isLive(decided.existing.id)) {
        for (const { id } of decided.conflicts) if (!isLive(id)) forget(id, unit, decided);
        return false;
      }
      const isOutdated = hasChanged && !foundChanged.has(unit);
      if (isOutdated) foundChanged.add(unit);
      return !isOutdated && !plannedTwins.some((id) => unlike.has(id));
    }
    if (!asset || hasChanged) unlike.add(planned.id);
    removeLocalImportCatalogRecord(catalog, planned);
    if (asset) addNeighbourRecord(catalog, asset.stored);
    return !isOutrun;
  };

  function forget(assetId: string, { name }: FolderUnit, { fingerprint, sourceHash }: FolderUnitDecision): void {
    const alike = [
      catalog.byFingerprint.get(fingerprint ?? ""),
      catalog.byName.get(canonicalAssetName(name)),
      catalog.bySourceHash.get(sourceHash ?? ""),
    ];
    const records = alike.flatMap((known) => known ?? []).filter(({ id }) => id === assetId);
    for (const record of records) removeLocalImportCatalogRecord(catalog, record);
  }
}
