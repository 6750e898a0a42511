import { randomUUID } from "node:crypto";
import type { CatalogRecord, ImportCatalog } from "../../files/import-dedup-policy.ts";
import type { FileThread } from "../../files/ordered-copies.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import type { FolderUnit } from "./folder-units.ts";
import { addPlannedAsset } from "./planned-assets.ts";
import { decideFolderUnit, type FolderUnitDecision } from "./unit-decision.ts";

export interface DecidedUnit {
  unit: FolderUnit;
  decided: FolderUnitDecision;
  /** The asset that the unit is to become, as the next units find it. */
  planned?: CatalogRecord;
}

export interface DecisionSteps {
  library: { DIRS: { downloads: string } };
  request: FolderImportRequest;
  /** What the units are compared with: all assets of the library, and those that the units before make. */
  catalog: ImportCatalog;
  /** Comes before each unit. */
  waitWhilePaused: () => Promise<void>;
  measureFiles: FileThread["measureFiles"];
}

/** While the files of some are copied, others come into the library. */
export const MAX_GROUP_UNITS = 128;
/** What is decided long before its files are copied may not be true any more. */
const MAX_BYTES = 50_000_000;
const MAX_FILES = 500;
const MAX_TIME_MS = 100;

/** Decides about the next units, at least about the first, which can then be brought in side by side. */
export async function decideGroup(steps: DecisionSteps, units: readonly FolderUnit[]): Promise<DecidedUnit[]> {
  const { library, request, catalog, waitWhilePaused } = steps;
  const startedAt = performance.now();
  const firstFiles = await steps.measureFiles(units.map(({ filePaths }) => filePaths[0]!));
  const group: DecidedUnit[] = [];
  let [bytes, files] = [0, 0];
  for (const [position, { fingerprint, sizeBytes }] of firstFiles.entries()) {
    const unit = units[position]!;
    await waitWhilePaused();
    const decided = await decideFolderUnit({ dirs: library.DIRS, catalog }, request, unit, fingerprint);
    const isNew = decided.decision === "create";
    group.push({ unit, decided, planned: isNew ? addPlannedAsset(catalog, randomUUID(), unit, decided) : undefined });
    bytes += sizeBytes;
    files += unit.fileCount;
    if (bytes > MAX_BYTES || files > MAX_FILES || performance.now() - startedAt > MAX_TIME_MS) break;
  }
  return group;
}
