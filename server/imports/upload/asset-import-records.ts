import {
  type ImportPlan,
  type ImportReceipt,
  type ImportRunStatus,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";
import { importActorOf } from "../request-run.ts";
import type { AssetImportMode, AssetImportRequest } from "./asset-import-request.ts";

/** What became of one file, or of a whole bundle. The older of two names counts only where the newer one is missing. */
export interface AssetImportResult {
  itemId?: string;
  key?: string;
  status?: string;
  /** Says the same as the status of that name, where there is none. */
  duplicate?: boolean;
  review?: boolean;
  name?: string | null;
  /** The new asset. */
  assetId?: string | null;
  id?: string | null;
  /** The asset that was there already. */
  existingId?: string | null;
  existingAssetId?: string | null;
  dupeOfId?: string | null;
  existingName?: string | null;
  dupeOfName?: string | null;
  reason?: string | null;
  error?: string | null;
  /** The number of files. */
  files?: number;
}

type ReceiptItem = ReturnType<typeof normalizeLegacyOutcome>;

const BUNDLE_KEY = "local-upload:bundle";

/** Of several results for one unit, the one that ranks highest tells what became of it. */
const OUTCOME_PRIORITY: Record<string, number> = {
  imported: 5,
  reused: 4,
  duplicate: 4,
  skipped: 4,
  review: 3,
  ignored: 2,
  failed: 1,
};

/** The key of a plan's unit: all files of a bundle share one. `index` counts from 0, for ignored files by themselves. */
export function assetImportItemKey(mode: AssetImportMode, index: number, kind: "file" | "ignored" = "file"): string {
  if (kind === "ignored") return `local-upload:ignored:${index + 1}`;
  return mode === "attach" ? BUNDLE_KEY : `local-upload:file:${index + 1}`;
}

export function createAssetImportPlan(
  request: AssetImportRequest,
  actor: { type?: string; id?: string } | null | undefined,
  planId: string,
): ImportPlan {
  const { mode, ignoredFiles, collectionId } = request;
  const ignored = ignoredFiles.map(({ filename }, index) =>
    planItem(assetImportItemKey(mode, index, "ignored"), filename),
  );
  return normalizeImportPlan({
    planId,
    entrypoint: "file-upload",
    actor: importActorOf(actor),
    // A bundle is a new asset too: nothing is attached to one that exists.
    operation: "create",
    grouping: mode === "attach" ? "bundle" : "separate",
    storageMode: "managed",
    collectionId,
    items: [...planFiles(request), ...ignored],
  });
}

/** Tells for each unit of the plan what became of it. */
export function createAssetImportReceipt(
  plan: ImportPlan,
  results: readonly AssetImportResult[],
  {
    status = "completed",
    error,
    runId = plan.planId,
  }: { status?: ImportRunStatus; error?: string; runId?: string | null } = {},
): ImportReceipt {
  const outcomes = summarizeResults(results);
  noteLookalikes(outcomes, results);
  const items = plan.items.map(
    ({ key, displayName, fileCount }) =>
      outcomes.get(key) ?? {
        itemId: key,
        status: "failed",
        name: displayName,
        error: error || "Import did not finish for this item.",
        files: fileCount,
      },
  );
  return normalizeImportReceipt({ plan, runId, status, items });
}

/** A result in the words of a receipt. */
function normalizeLegacyOutcome(result: AssetImportResult, itemId: string) {
  return {
    itemId,
    status: result.status || (result.duplicate ? "duplicate" : "failed"),
    name: result.name ?? null,
    assetId: result.assetId ?? result.id ?? null,
    existingId: result.existingId ?? result.existingAssetId ?? result.dupeOfId ?? null,
    reason: result.reason ?? null,
    error: result.error ?? null,
    files: Number.isInteger(result.files) ? result.files : undefined,
  };
}

function planFiles({ mode, name, files }: AssetImportRequest) {
  if (mode === "separate") {
    return files.map(({ filename }, index) => planItem(assetImportItemKey(mode, index), filename));
  }
  const [first] = files;
  return first ? [planItem(BUNDLE_KEY, name || first.filename, files.length)] : [];
}

function planItem(key: string, displayName: string, fileCount = 1) {
  return { key, displayName, sourceKind: "local", sourceRef: key, fileCount };
}

function summarizeResults(results: readonly AssetImportResult[]): Map<string, ReceiptItem> {
  const outcomes = new Map<string, ReceiptItem>();
  const reusedAssets = new Map<string, Set<string>>();
  for (const result of results) {
    const key = result.itemId || result.key;
    if (!key) continue;
    const item = normalizeLegacyOutcome(result, key);
    const previous = outcomes.get(key);
    if (!previous || rank(item) >= rank(previous)) outcomes.set(key, item);
    if (isReused(item) && item.existingId) {
      reusedAssets.set(key, (reusedAssets.get(key) ?? new Set()).add(item.existingId));
    }
  }
  for (const [key, assets] of reusedAssets) {
    const item = outcomes.get(key)!;
    // No single asset could be opened in the unit's place.
    if (assets.size > 1 && isReused(item)) {
      outcomes.set(key, {
        ...item,
        status: "review",
        reason: "multiple_existing_assets",
        existingId: null,
        error: null,
      });
    }
  }
  return outcomes;
}

/** Files that look like another asset stay out of the one that is made of the others: its record has to say so. */
function noteLookalikes(outcomes: Map<string, ReceiptItem>, results: readonly AssetImportResult[]): void {
  for (const { itemId = "", status } of results) {
    const item = outcomes.get(itemId);
    if (status === "review" && item?.status === "imported") item.reason = "lookalikes_left_out";
  }
}

function rank({ status }: ReceiptItem): number {
  return OUTCOME_PRIORITY[status] ?? 0;
}

function isReused({ status }: ReceiptItem): boolean {
  return status === "duplicate" || status === "reused";
}
