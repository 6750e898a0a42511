import {
  type ImportGrouping,
  type ImportItemSourceKind,
  type ImportOutcome,
  type ImportPlan,
  type ImportReceipt,
  type ImportRunStatus,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";
import type { ImportConflict } from "../import-dedup-policy.ts";
import type { GroupingStrategy } from "./folder-inventory.ts";

const ITEM_KINDS = ["unit", "ignored", "scan-root"] as const;
const GROUPINGS = ["folder-project", "bundle", "separate"] as const satisfies ImportGrouping[];

export const GROUPING_OF_STRATEGY: Record<GroupingStrategy, (typeof GROUPINGS)[number]> = {
  auto: "folder-project",
  single_project: "bundle",
  file_per_asset: "separate",
};

/** As much of a unit as a plan may hold. */
interface UnitDescriptor {
  itemId?: string;
  key?: string;
  name?: string;
  displayName?: string;
  sourceKind?: ImportItemSourceKind;
  fileCount?: number;
}

interface FolderPlanRequest {
  planId?: string | null;
  /** The local user when absent. */
  actor?: { type?: string; id?: string } | null;
  storageMode?: string;
  grouping?: string;
  collectionId?: string | null;
  items: readonly UnitDescriptor[];
}

/** What became of one unit, as the job's record and the task's result list it. */
export interface FolderUnitResult {
  /** Absent when the whole job has failed: no receipt lists that. */
  itemId?: string;
  status: ImportOutcome;
  name: string;
  /** The new asset. */
  id?: string;
  existingId?: string | null;
  existingName?: string | null;
  /** Older names of the two above. */
  dupeOfId?: string;
  dupeOfName?: string;
  reason?: string | null;
  error?: string;
  /** The number of files. */
  files?: number;
  conflicts?: readonly ImportConflict[];
  /** Under which the user answers a question about this unit. */
  decisionKey?: string;
  reused?: true;
  skipped?: true;
  review?: true;
  ignored?: true;
  failed?: true;
  unrecognized?: boolean;
}

/** `index` counts from 0. */
export function folderImportItemKey(kind: string = "unit", index = 0): string {
  return `folder-scan:${ITEM_KINDS.find((known) => known === kind) ?? "unit"}:${index + 1}`;
}

export function createFolderImportPlan(request: FolderPlanRequest): ImportPlan {
  const { planId, actor, storageMode, grouping, collectionId = null, items } = request;
  return normalizeImportPlan({
    planId,
    entrypoint: "folder-scan",
    operation: "create",
    actor,
    storageMode: storageMode === "index" ? "index" : "copy",
    grouping: GROUPINGS.find((known) => known === grouping) ?? "folder-project",
    collectionId,
    items: items.map((item, index) => ({
      key: item.itemId || item.key || folderImportItemKey("unit", index),
      displayName: item.name || item.displayName || `Folder item ${index + 1}`,
      sourceKind: item.sourceKind === "archive" ? "archive" : "local",
      // Names the unit by its place in the plan: where it lies is nobody's business but the run's.
      sourceRef: `scan:${planId || "pending"}:${index + 1}`,
      fileCount: isCount(item.fileCount) ? item.fileCount : 0,
    })),
  });
}

/** A receipt can only be "completed" when there is a result for every unit; in others, the missing ones remain. */
export function createFolderImportReceipt(
  plan: ImportPlan,
  results: readonly FolderUnitResult[],
  options: {
    runId?: string | null;
    status?: ImportRunStatus;
    cancelled?: boolean;
    cancelReason?: string | null;
  } = {},
): ImportReceipt {
  const { runId = plan.planId, status = "completed", cancelled, cancelReason = null } = options;
  const items = inPlanOrder(plan, results).map((result) => ({
    itemId: result.itemId,
    status: result.status,
    name: result.name,
    assetId: result.id,
    existingId: result.existingId ?? result.dupeOfId,
    reason: result.reason,
    error: result.error,
    files: isCount(result.files) ? result.files : undefined,
  }));
  return normalizeImportReceipt({
    plan,
    runId,
    status,
    cancelled: cancelled === true,
    cancelReason,
    total: plan.items.length,
    processed: items.length,
    remaining: plan.items.length - items.length,
    items,
  });
}

/** The last result of each unit. One that the plan doesn't know stays too, so that the receipt refuses it. */
function inPlanOrder(plan: ImportPlan, results: readonly FolderUnitResult[]): FolderUnitResult[] {
  const lastResults = new Map(results.map((result) => [result.itemId, result]));
  lastResults.delete(undefined);
  const placeOf = new Map(plan.items.map(({ key }, place) => [key, place]));
  const place = ({ itemId }: FolderUnitResult) => placeOf.get(itemId!) ?? plan.items.length;
  return [...lastResults.values()].sort((one, other) => place(one) - place(other));
}

function isCount(value: number | undefined): value is number {
  return Number.isInteger(value) && value! >= 0;
}
