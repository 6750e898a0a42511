import { fileDecisionKey } from "./duplicate-decisions.ts";
import type { PreviewedUnit, SourcePreview } from "./source-previews.ts";

/** Something new that looks like an asset of the library. */
export interface DuplicateCandidate {
  /** Under which the user's choice is kept. */
  decisionKey: string;
  existingId: string;
  name: string;
  /** Several files of a folder may have the same name. */
  path?: string;
  existingName: string | null;
  fileCount: number;
  size: number;
  /** What the import would do with it. */
  decision?: string;
  /** Why it looks like the asset. */
  reason?: string | null;
}

/** The units of a folder have keys that hold for every preview and for the import. */
export function duplicatesAmongUnits(units: readonly PreviewedUnit[]): DuplicateCandidate[] {
  return units.flatMap((unit) => {
    const { decisionKey, existingId, existingName = null, fileCount = 0, size = 0 } = unit;
    if (!decisionKey || !existingId) return [];
    const { name, path, decision, originalReason: reason } = unit;
    return [{ decisionKey, existingId, name, path, existingName, fileCount, size, decision, reason }];
  });
}

export function duplicatesAmongFiles(
  previews: readonly SourcePreview[],
  chosen: readonly File[],
): DuplicateCandidate[] {
  return previews.flatMap(({ preflight, files }) => {
    if (!files?.[0]) return [];
    const position = chosen.indexOf(files[0]);
    return (preflight?.items ?? []).flatMap((item) => {
      const { itemId, decision, displayName: name, existingAssetId: existingId, reason } = item;
      if (!existingId || (decision !== "reused" && decision !== "review")) return [];
      const { fileCount = 0, bytes: size = 0 } = item;
      const decisionKey = fileDecisionKey(position, itemId);
      return [{ decisionKey, existingId, name, existingName: null, fileCount, size, decision, reason }];
    });
  });
}
