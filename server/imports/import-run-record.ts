import { safeDiagnostic } from "../../common/import-contract-values.ts";
import {
  IMPORT_RUN_CONTRACT,
  type ImportItem,
  type ImportOutcome,
  type ImportPlan,
  type ImportReceipt,
  type ImportRun,
  normalizeImportRun,
} from "../../common/import-contracts.ts";

/** One unit of a run, and what became of it so far. */
export interface ImportRunItem {
  itemId: string;
  position: number;
  name: string;
  sourceKind: ImportItem["sourceKind"];
  sourceRef: string | null;
  /** The number of files in the unit. */
  files: number;
  status: ImportOutcome | "pending";
  assetId: string | null;
  /** As it is called now; null when it is in the trash, or has gone. */
  assetName: string | null;
  existingId: string | null;
  /** As it is called now; null when it has gone. */
  existingName: string | null;
  reason: string | null;
  error: string | null;
}

type PlanHead = Omit<ImportPlan, "items">;
type ReceiptHead = Omit<ImportReceipt, "items" | "files">;

/** What a run tells besides its progress. Times are epoch milliseconds. */
interface RunDetails<Receipt> extends Omit<PlanHead, "contractVersion" | "planId" | "entrypoint"> {
  cancelRequested: boolean;
  createdAt: number;
  startedAt: number | null;
  updatedAt: number;
  finishedAt: number | null;
  receipt: Receipt | null;
  retryOfRunId: string | null;
}

/** A run as the store and the routes answer it. */
export interface StoredImportRun extends ImportRun, RunDetails<ImportReceipt> {
  items: ImportRunItem[];
}

/** A run in the list of runs: the same fields, but no list of units anywhere in them. */
export interface ListedImportRun extends Omit<ImportRun, "plan">, RunDetails<ReceiptHead> {
  plan: PlanHead;
}

/** What is read of a row of `import_runs`. Times are epoch seconds. */
export interface RunRow {
  id: string;
  /** The plan without its units: each has a row of its own. */
  plan_json: string;
  status: ImportRun["status"];
  total: number;
  processed: number;
  remaining: number;
  current_item_id: string | null;
  receipt_json: string | null;
  error_message: string | null;
  cancel_requested: number;
  created_at: number;
  started_at: number | null;
  updated_at: number;
  finished_at: number | null;
  retry_of_run_id: string | null;
}

/** Throws when the row breaks the rules that hold for every run. */
export function toStoredRun(row: RunRow, items: ImportRunItem[]): StoredImportRun {
  const run = readRun({
    ...progressOf(row),
    plan: { ...JSON.parse(row.plan_json), items: items.map(toPlanItem) },
    error: row.error_message,
  });
  return { ...run, ...detailsOf<ImportReceipt>(run.plan, row), items };
}

export function toListedRun(row: RunRow): ListedImportRun {
  const plan: PlanHead = JSON.parse(row.plan_json);
  return {
    runVersion: IMPORT_RUN_CONTRACT,
    planVersion: plan.contractVersion,
    planId: plan.planId,
    entrypoint: plan.entrypoint,
    ...progressOf(row),
    error: row.status === "failed" ? safeDiagnostic(row.error_message, "Import run failed.") : null,
    plan,
    ...detailsOf<ReceiptHead>(plan, row),
  };
}

/** A damaged record is a fault of ours and not of those who ask for it, so it is no `Failure`. */
function readRun(record: object): ImportRun {
  try {
    return normalizeImportRun(record);
  } catch (error) {
    throw new Error((error as Error).message, { cause: error });
  }
}

function toPlanItem({ itemId, name, sourceKind, sourceRef, files }: ImportRunItem): ImportItem {
  return { key: itemId, displayName: name, sourceKind, sourceRef, fileCount: files };
}

function progressOf({ id, status, total, processed, remaining, current_item_id }: RunRow) {
  return { runId: id, status, total, processed, remaining, currentItemId: current_item_id };
}

function detailsOf<Receipt>(plan: PlanHead, row: RunRow): RunDetails<Receipt> {
  return {
    actor: plan.actor,
    operation: plan.operation,
    targetAssetId: plan.targetAssetId,
    grouping: plan.grouping,
    storageMode: plan.storageMode,
    collectionId: plan.collectionId,
    cancelRequested: row.cancel_requested === 1,
    createdAt: row.created_at * 1000,
    startedAt: toMilliseconds(row.started_at),
    updatedAt: row.updated_at * 1000,
    finishedAt: toMilliseconds(row.finished_at),
    receipt: row.receipt_json === null ? null : JSON.parse(row.receipt_json),
    retryOfRunId: row.retry_of_run_id,
  };
}

function toMilliseconds(seconds: number | null): number | null {
  return seconds === null ? null : seconds * 1000;
}
