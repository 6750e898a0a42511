import {
  addLocalImportCatalogRecord,
  type ImportCatalog,
  removeLocalImportCatalogRecord,
} from "../import-dedup-policy.ts";
import type { PreparedUnit } from "./folder-unit-import.ts";
import type { FolderUnit } from "./folder-units.ts";

/**
 * Answers a function that hears what became of each unit, in their order. It answers false when nothing is true any more
 * that kept the unit out: its file was changed, or the asset that it was compared with never came or became another.
 */
export function createPlanKeeper(catalog: ImportCatalog): (unit: PreparedUnit) => boolean {
  /** Planned assets that aren't what the units after them were compared with. */
  const unlike = new Set<string>();
  /** Once is enough: some file systems tell of a change each time. */
  const foundChanged = new Set<FolderUnit>();
  return function keepUp({ unit, planned, plannedTwins, asset, hasChanged }) {
    if (!planned) {
      const isOutdated = hasChanged && !foundChanged.has(unit);
      if (isOutdated) foundChanged.add(unit);
      return !isOutdated && !plannedTwins.some((id) => unlike.has(id));
    }
    if (!asset || hasChanged) unlike.add(planned.id);
    removeLocalImportCatalogRecord(catalog, planned);
    if (asset) addLocalImportCatalogRecord(catalog, asset.stored);
    return true;
  };
}
