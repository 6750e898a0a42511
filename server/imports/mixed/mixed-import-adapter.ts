import {
  type ImportPlan,
  type ImportReceipt,
  type ImportRunStatus,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";

const SOURCE_KINDS = ["file", "folder", "productpack", "library"] as const;
const ITEM_SOURCE_KINDS = ["local", "archive", "productpack", "library"] as const;

export type MixedSourceKind = (typeof SOURCE_KINDS)[number];

/** One unit of a source. Both indexes count from 0. */
export interface MixedItem {
  kind: MixedSourceKind;
  /** Files and folders are counted apart. */
  sourceIndex: number;
  itemIndex: number;
  name?: string;
  sourceKind?: string;
  fileCount?: number;
}

/** The name by which an import of one source finds its units in the mixed run. */
export function mixedImportSourceRef(kind: string = "file", sourceIndex = 0): string {
  return `mixed-local:${SOURCE_KINDS.find((known) => known === kind) ?? "file"}:${sourceIndex + 1}`;
}

export function mixedImportItemKey(kind: string = "file", sourceIndex = 0, itemIndex = 0): string {
  return `${mixedImportSourceRef(kind, sourceIndex)}:${itemIndex + 1}`;
}

export function createMixedImportPlan({
  planId,
  actor,
  collectionId = null,
  items = [],
}: {
  planId: string;
  actor?: { type: string; id: string };
  collectionId?: string | null;
  items?: readonly MixedItem[];
}): ImportPlan {
  return normalizeImportPlan({
    planId,
    entrypoint: "mixed-local",
    actor,
    operation: "create",
    grouping: "separate",
    storageMode: "managed",
    collectionId,
    items: items.map(({ kind, sourceIndex, itemIndex, name, sourceKind, fileCount }) => ({
      key: mixedImportItemKey(kind, sourceIndex, itemIndex),
      displayName: name,
      sourceKind: ITEM_SOURCE_KINDS.find((known) => known === sourceKind) ?? "local",
      sourceRef: mixedImportSourceRef(kind, sourceIndex),
      fileCount,
    })),
  });
}

/** Lists the units that have an outcome, in plan order; the others remain. */
export function createMixedImportReceipt(
  plan: ImportPlan,
  outcomes: readonly { itemId: string }[],
  options: { runId?: string | null; status?: ImportRunStatus; cancelled?: boolean; cancelReason?: string | null } = {},
): ImportReceipt {
  const { runId = plan.planId, status = "completed", cancelled, cancelReason = null } = options;
  const outcomeOf = new Map(outcomes.map((outcome) => [outcome.itemId, outcome]));
  const items = plan.items.flatMap(({ key }) => outcomeOf.get(key) ?? []);
  return normalizeImportReceipt({ plan, runId, status, cancelled: cancelled === true, cancelReason, items });
}
