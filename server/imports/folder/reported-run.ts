import type { ImportPlan, ImportReceipt } from "../../../common/import-contracts.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { mapChildReceiptToMixedSource } from "../mixed/child-outcomes.ts";
import type { CompositeImportContext } from "../request-run.ts";
import type { FolderUnitResult } from "./folder-import-adapter.ts";

/** The import run that a folder import reports to, and that pauses and cancels it. */
export interface ReportedRun {
  isPaused(): boolean;
  waitWhilePaused(): Promise<void>;
  isCancelRequested(): boolean;
  /** Notes what became of one more unit. `done` is the number of units so far. */
  report(result: FolderUnitResult, done: number): void;
  finish(receipt: ImportReceipt): void;
  fail(error: unknown, receipt: ImportReceipt): void;
}

export function reportToOwnRun(store: ImportRunStore, runId: string): ReportedRun {
  return {
    isPaused: () => store.isPaused(runId),
    waitWhilePaused: () => store.waitWhilePaused(runId),
    isCancelRequested: () => store.isCancelRequested(runId),
    report: (result) => store.recordItems(runId, [result]),
    finish: (receipt) => void store.finish(runId, receipt),
    fail: (error) => void store.fail(runId, error),
  };
}

/** For an import that is one source of a mixed run. The mixed run goes on afterwards, whatever comes of this source. */
export function reportToMixedRun(
  store: ImportRunStore,
  { runId, sourceRef, parent, parentItems }: CompositeImportContext,
  plan: ImportPlan,
): ReportedRun {
  const parentItemOf = new Map(plan.items.map(({ key }, position) => [key, parentItems[position]!]));
  return {
    isPaused: () => store.isPaused(runId),
    waitWhilePaused: () => store.waitWhilePaused(runId),
    isCancelRequested: () => store.isCancelRequested(runId),
    report(result, done) {
      const itemId = parentItemOf.get(result.itemId!)!.key;
      const next = parentItems[done] ?? parentItems.at(-1)!;
      store.recordItems(runId, [{ ...result, itemId }], { currentItemId: next.key });
    },
    finish: (receipt) => store.recordItems(runId, toParentOutcomes(receipt)),
    fail(_error, receipt) {
      const outcomes = toParentOutcomes(receipt);
      const reported = new Set(outcomes.map(({ itemId }) => itemId));
      const open = parentItems.find(({ key }) => !reported.has(key));
      const failure = open && { itemId: open.key, status: "failed", error: "Folder import failed." };
      store.recordItems(runId, failure ? [...outcomes, failure] : outcomes);
    },
  };

  function toParentOutcomes(receipt: ImportReceipt) {
    return mapChildReceiptToMixedSource(parent.plan, sourceRef, plan, receipt);
  }
}
