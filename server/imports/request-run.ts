import type { Request } from "express";
import { isPlainRecord } from "../../common/exact-record.ts";
import { Failure } from "../../common/failure.ts";
import type { ImportItem, ImportPlan, ImportReceipt } from "../../common/import-contracts.ts";
import type { StoredImportRun } from "./import-run-record.ts";
import { type ImportRunStore, isFinished } from "./import-run-store.ts";
import { itemsOfSource, mapChildReceiptToMixedSource } from "./mixed/child-outcomes.ts";

/** An import that is one source of a mixed run. It has no run of its own. */
export interface CompositeImportContext {
  runId: string;
  sourceRef: string;
  parent: StoredImportRun;
  /** What the mixed run has planned for this source. */
  parentItems: ImportItem[];
}

/** An import that ends within its request, once its run has begun. */
export interface BegunImport {
  plan: ImportPlan;
  composite: CompositeImportContext | null;
}

const IMPORT_ACTOR_TYPES = ["user", "plugin", "agent", "system"];

const invalidComposite = () => new Failure(400, "Invalid composite import context.");
const inactiveComposite = () => new Failure(409, "Composite import run is not active.");
const foreignSource = () => new Failure(409, "Composite import source does not belong to the parent run.");

/** The mixed run that a request names in its body, or null for an import of its own. */
export function resolveCompositeImportContext(
  store: ImportRunStore | undefined,
  body: unknown,
): CompositeImportContext | null {
  const runId = bodyText(body, "compositeRunId");
  const sourceRef = bodyText(body, "compositeSourceRef");
  if (!runId && !sourceRef) return null;
  if (!runId || !sourceRef || !store) throw invalidComposite();
  const parent = store.get(runId);
  if (!parent || isFinished(parent.status)) throw inactiveComposite();
  const parentItems = itemsOfSource(parent.plan, sourceRef);
  if (parentItems.length === 0) throw foreignSource();
  return { runId, sourceRef, parent, parentItems };
}

/** The caller as the records of imports know callers. */
export function importActorOf(actor: { type?: string; id?: string } | null | undefined): { type: string; id: string } {
  const type = IMPORT_ACTOR_TYPES.find((known) => known === actor?.type) ?? "user";
  return { type, id: actor?.id || "local" };
}

/** The run that a request retries, if any. */
export function retryParentOf({ importRetry, body }: Pick<Request, "importRetry" | "body">): string | null {
  return importRetry?.retryOfRunId ?? (bodyText(body, "retryOfRunId") || null);
}

/** Starts the run of an import that ends within its request, under the plan's id. */
export function beginImportRun(
  store: ImportRunStore | undefined,
  plan: ImportPlan,
  composite: CompositeImportContext | null = null,
  retryOfRunId: string | null = null,
): void {
  if (!store || composite) return;
  store.begin(plan, { retryOfRunId });
}

/** Due before each piece of work: waits while the import is paused, and throws when it is to be cancelled. */
export async function passCheckPoint(
  { importRunStore }: { importRunStore: ImportRunStore },
  begun: BegunImport,
): Promise<void> {
  const runId = controllingRun(begun);
  await importRunStore.waitWhilePaused(runId);
  importRunStore.throwIfCancelRequested(runId);
}

/** One source of a mixed import is paused and cancelled with the whole. */
export function controllingRun({ composite, plan }: BegunImport): string {
  return composite?.runId ?? plan.planId!;
}

/** Records what the request answers. Never throws: the import is done, whether or not its record can be kept. */
export function persistImportReceipt(
  store: ImportRunStore | undefined,
  plan: ImportPlan,
  receipt: ImportReceipt,
  composite: CompositeImportContext | null = null,
): void {
  if (!store) return;
  try {
    if (composite) recordInParent(store, plan, receipt, composite);
    else finishRun(store, plan.planId!, receipt);
  } catch {
    // The units stay open then, and the run is closed by its mixed import or by the next start.
  }
}

function recordInParent(
  store: ImportRunStore,
  plan: ImportPlan,
  receipt: ImportReceipt,
  { runId, sourceRef, parent }: CompositeImportContext,
): void {
  store.recordItems(runId, mapChildReceiptToMixedSource(parent.plan, sourceRef, plan, receipt));
}

function finishRun(store: ImportRunStore, runId: string, receipt: ImportReceipt): void {
  try {
    store.finish(runId, receipt);
  } catch (error) {
    store.fail(runId, error);
  }
}

function bodyText(body: unknown, field: string): string {
  return isPlainRecord(body) ? String(body[field] ?? "").trim() : "";
}
