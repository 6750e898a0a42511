import { IMPORT_PLAN_CONTRACT, IMPORT_RECEIPT_CONTRACT, type ImportPlan } from "../../../common/import-contracts.ts";
import { createFolderImportReceipt, type FolderUnitResult } from "./folder-import-adapter.ts";
import type { FolderImportSummary } from "./folder-import-jobs.ts";
import type { FolderUnit } from "./folder-units.ts";

/** Everything that a folder import knows of its units. */
export interface FolderOutcomes {
  plan: ImportPlan;
  /** Those that are to be imported. */
  units: readonly FolderUnit[];
  /** What became of them so far. */
  results: FolderUnitResult[];
  /** What stays out was known before the import began. */
  ignored: readonly FolderUnitResult[];
  /** The one item in the plan of an empty folder. Only the receipt tells of it. */
  emptyFolder: readonly FolderUnitResult[];
}

export function summarizeFolderImport(outcomes: FolderOutcomes, isCancelled: boolean): Required<FolderImportSummary> {
  const { units, results, ignored } = outcomes;
  const receipt = createFolderImportReceipt(outcomes.plan, listForReceipt(outcomes), {
    status: isCancelled ? "cancelled" : "completed",
    cancelled: isCancelled,
    cancelReason: isCancelled ? "user_requested" : null,
  });
  return {
    ...count(outcomes),
    cancelled: isCancelled,
    processed: results.length,
    remaining: units.length - results.length,
    receiptTotal: receipt.items.length,
    files: [...results, ...ignored],
    receipt,
  };
}

/** For an import that has failed as a whole: that is one more failure, which no unit of the plan stands for. */
export function summarizeFailedImport(outcomes: FolderOutcomes, name: string, error: string): FolderImportSummary {
  const failure: FolderUnitResult = { status: "failed", failed: true, name, error, reason: "job_failed" };
  const counts = count(outcomes);
  const files = [...outcomes.results, ...outcomes.ignored, failure];
  return {
    ...counts,
    failed: counts.failed + 1,
    receiptTotal: files.length,
    files,
    receipt: createFolderImportReceipt(outcomes.plan, listForReceipt(outcomes), { status: "failed" }),
  };
}

function listForReceipt({ results, ignored, emptyFolder }: FolderOutcomes): FolderUnitResult[] {
  return [...results, ...ignored, ...emptyFolder];
}

function count({ plan, results, ignored }: FolderOutcomes) {
  const countOf = (wanted: string) => results.filter(({ status }) => status === wanted).length;
  const reused = countOf("reused");
  return {
    receiptVersion: IMPORT_RECEIPT_CONTRACT,
    planVersion: IMPORT_PLAN_CONTRACT,
    planId: plan.planId,
    imported: countOf("imported"),
    reused,
    ignored: ignored.length,
    review: countOf("review"),
    skipped: reused,
    failed: countOf("failed"),
  } as const;
}
