import { randomUUID } from "node:crypto";
import { type FileState, readFileStates } from "../../files/file-state.ts";
import type { FileThread } from "../../files/ordered-copies.ts";
import type { CatalogRecord, ImportCatalog } from "../import-dedup-policy.ts";
import type { FolderImportRequest } from "./folder-import-request.ts";
import type { FolderUnit } from "./folder-units.ts";
import { addPlannedAsset } from "./planned-assets.ts";
import { decideFolderUnit, type FolderUnitDecision } from "./unit-decision.ts";

export interface DecidedUnit {
  unit: FolderUnit;
  decided: FolderUnitDecision;
  /** That of its first file when it was decided about. */
  state: FileState | null;
  /** Those of all its files when an asset was found to hold them. */
  heldStates: readonly (FileState | null)[];
  /** The asset that the unit is to become, as the next units find it. */
  planned?: CatalogRecord;
  /** The assets of earlier units that it looks like, as far as they weren't in the library yet. */
  plannedTwins: readonly string[];
}

export interface DecisionSteps {
  library: { DIRS: { downloads: string } };
  request: FolderImportRequest;
  /** What the units are compared with: all assets of the library, and those that the units before make. */
  catalog: ImportCatalog;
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
  const { library, request, catalog } = steps;
  const startedAt = performance.now();
  const firstFiles = await steps.measureFiles(units.map(({ filePaths }) => filePaths[0]!));
  const group: DecidedUnit[] = [];
  const plannedIds = new Set<string>();
  let [bytes, files] = [0, 0];
  for (const [position, { fingerprint, state }] of firstFiles.entries()) {
    const unit = units[position]!;
    const decided = await decideFolderUnit({ dirs: library.DIRS, catalog }, request, unit, fingerprint);
    const isNew = decided.decision === "create";
    const plannedTwins = decided.conflicts.map(({ id }) => id).filter((id) => plannedIds.has(id));
    const planned = isNew ? addPlannedAsset(catalog, randomUUID(), unit, decided) : undefined;
    if (planned) plannedIds.add(planned.id);
    const heldStates = decided.reason === "content_match" ? await readFileStates(unit.filePaths) : [];
    group.push({ unit, decided, state, heldStates, planned, plannedTwins });
    bytes += state?.size ?? 0;
    files += unit.fileCount;
    if (bytes > MAX_BYTES || files > MAX_FILES || performance.now() - startedAt > MAX_TIME_MS) break;
  }
  return group;
}
