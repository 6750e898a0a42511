/*
 * Previews or carries out the import of an Eagle library. Both ways open the library, choose a
 * target collection and build a plan whose items are matched to the entries by index alone, so the
 * two lists must keep one order. The preview asks a forecaster about the entries and stores
 * nothing; the import decides about an entry, copies it if it is new, records the result and only
 * then turns to the next. A set of real paths, shared by all requests, keeps one library from
 * being imported twice at the same time.
 */
import { randomUUID } from "node:crypto";
import type { EventActor } from "../../../common/asset-events.ts";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { Failure } from "../../../common/failure.ts";
import { trimmed } from "../../../common/import-contract-values.ts";
import type { ImportPlan, ImportReceipt } from "../../../common/import-contracts.ts";
import type { AppLog } from "../../core/logs.ts";
import { withRareCheckpoints } from "../../db/rare-checkpoints.ts";
import { createFileCopier } from "../../files/file-copy.ts";
import { measureFreeSpace } from "../../files/free-space.ts";
import { createImportPreflight, type ImportObservation } from "../import-preflight.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { failureReason } from "../private-text.ts";
import { beginImportRun, importActorOf, persistImportReceipt, retryParentOf } from "../request-run.ts";
import {
  createEagleImportPlan,
  createEagleImportReceipt,
  type EagleItemResult,
  type EagleOutcome,
  toReceiptItem,
} from "./eagle-import-adapter.ts";
import { createEagleDecider, createEagleForecaster, type EagleDecision } from "./eagle-item-decision.ts";
import { type EagleImportContext, type EagleImportLibrary, importEagleItem } from "./eagle-item-import.ts";
import { type EagleEntry, openEagleLibrary } from "./eagle-library-reader.ts";
import { chooseEagleTarget, type EagleTarget } from "./eagle-target.ts";
import { libraryDisplayName } from "./eagle-texts.ts";

export interface EagleImportServices extends EagleImportLibrary {
  importRunStore: ImportRunStore;
  appLog: AppLog;
}

/** The libraries that are being imported, by their real paths. */
const activeEagleImports = new Set<string>();

const alreadyRunning = () =>
  new Failure(409, "This Eagle Library is already being imported.", { code: "EAGLE_IMPORT_IN_PROGRESS" });
const importFailed = () =>
  new Failure(500, "The Eagle Library import could not be completed.", { code: "EAGLE_IMPORT_FAILED" });

/** Tells what importing an Eagle library would do, and changes nothing. */
export async function previewEagleImport(
  { db, DIRS }: Pick<EagleImportServices, "db" | "DIRS">,
  request: UnknownRecord,
  actor: EventActor | undefined,
) {
  const { entries, libraryPath } = await openEagleLibrary(request.libraryPath);
  const target = chooseEagleTarget(db, trimmed(request.collectionId), libraryDisplayName(libraryPath));
  const plan = planImport(entries, target, actor);
  const forecast = createEagleForecaster(db, entries);
  const observations: ImportObservation[] = [];
  // One entry at a time and in order, as the forecaster treats earlier new entries as already
  // imported. Take two entries of 500 bytes with equal content and different source hashes, and
  // nothing like them in the database: both are digested because they share a size, the first is
  // forecast as "create" under the id "preview-1", the second as "reused" with that id.
  for (const [index, entry] of entries.entries()) {
    const { key: itemId, displayName } = plan.items[index]!;
    observations.push({ itemId, ...observe(entry, await forecast(entry, displayName)) });
  }
  return {
    preflight: createImportPreflight(plan, observations, { availableBytes: await measureFreeSpace(DIRS.downloads) }),
    library: libraryDisplayName(libraryPath),
    targetCollection: { id: target.id, name: target.name, willCreate: !target.exists },
  };
}

/** Copies an Eagle library item by item into ours, and answers what became of each. */
export async function importEagleLibrary(
  services: EagleImportServices,
  request: UnknownRecord,
  actor: EventActor | undefined,
) {
  const { entries, libraryPath } = await openEagleLibrary(request.libraryPath);
  // The real path is known only once the library is open, so different spellings of one folder
  // meet here. Nothing is awaited between this check and the add, so two requests can't both get
  // through.
  if (activeEagleImports.has(libraryPath)) throw alreadyRunning();
  activeEagleImports.add(libraryPath);
  try {
    const library = libraryDisplayName(libraryPath);
    const target = chooseEagleTarget(services.db, trimmed(request.collectionId), library);
    // Asked before the run, since the first imported item sets target.exists on this same object.
    const isNew = !target.exists;
    const receipt = await runImport(services, {
      entries,
      target,
      actor,
      retryOfRunId: retryParentOf({ body: request }),
    });
    const { imported, reused, skipped, review, failed, total, planId, planVersion, files } = receipt;
    // Items left for review count as a success: 0 imported, 0 reused and 3 in review give true,
    // while 3 failed ones alone give false. The collection is null when a new one got no asset, as
    // its row was then not inserted.
    return {
      success: imported + reused + review > 0,
      library,
      collection: target.exists ? { id: target.id, name: target.name, created: isNew } : null,
      ...{ imported, reused, skipped, review, failed, total, planId, planVersion, files, receipt },
    };
  } finally {
    activeEagleImports.delete(libraryPath);
  }
}

interface PlannedImport {
  entries: readonly EagleEntry[];
  target: EagleTarget;
  actor: EventActor | undefined;
  retryOfRunId: string | null;
}

/** Whatever fails beside a single item ends the run, and leaves what is in the library by then. */
async function runImport(services: EagleImportServices, planned: PlannedImport): Promise<ImportReceipt> {
  const { importRunStore, appLog } = services;
  const { entries, target, actor, retryOfRunId } = planned;
  // Made outside the try, so that the catch can still name the run to the store.
  const runId = randomUUID();
  try {
    const plan = planImport(entries, target, actor, runId);
    beginImportRun(importRunStore, plan, null, retryOfRunId);
    const receipt = createEagleImportReceipt(plan, await importItems(services, planned, plan));
    persistImportReceipt(importRunStore, plan, receipt);
    return receipt;
  } catch (error) {
    const { message, stack } = error as Error;
    // A cancelled run comes here too, by the throw in importItems. It isn't logged as an error,
    // but it is ended in the store and answered with the same failure.
    if (!importRunStore.isCancelRequested(runId)) appLog("error", `Eagle import: ${message}`, stack);
    endRun(importRunStore, runId, error);
    throw importFailed();
  }
}

async function importItems(
  services: EagleImportServices,
  { entries, target, actor }: PlannedImport,
  plan: ImportPlan,
): Promise<EagleItemResult[]> {
  const { db, importRunStore } = services;
  // One target object serves all items: importEagleItem marks it as existing, and later items then
  // leave out the insert.
  const context = { library: services, actor: importActorOf(actor), target, copyFile: createFileCopier() };
  const decide = createEagleDecider(db, entries);
  const results: EagleItemResult[] = [];
  await withRareCheckpoints(db, async () => {
    for (const [index, entry] of entries.entries()) {
      importRunStore.throwIfCancelRequested(plan.planId!);
      const { key: itemId, displayName } = plan.items[index]!;
      // The decision waits until the entry before is done with, so it sees the asset that came of
      // it: a second item with the same content is answered as "reused" and not copied again.
      const result = { itemId, ...(await carryOut(context, await decide(entry, displayName), displayName)) };
      results.push(result);
      // Recorded at once, so that the items done so far are in the store when a later one ends the
      // run.
      importRunStore.recordItems(plan.planId!, [toReceiptItem(result)]);
    }
  });
  return results;
}

/** An item that fails doesn't keep the others out. */
async function carryOut(context: EagleImportContext, decided: EagleDecision, name: string): Promise<EagleOutcome> {
  if (decided.status !== "create") return decided;
  try {
    return { status: "imported", assetId: await importEagleItem(context, decided, name) };
  } catch (error) {
    console.warn("[Eagle] An item could not be copied:", failureReason(error as Error));
    return { status: "failed", code: "EAGLE_COPY_FAILED" };
  }
}

function planImport(
  entries: readonly EagleEntry[],
  { id: collectionId }: EagleTarget,
  actor: EventActor | undefined,
  planId = randomUUID(),
): ImportPlan {
  return createEagleImportPlan({ planId, actor: importActorOf(actor), collectionId, entries });
}

/** What the preflight tells of an item. */
function observe(entry: EagleEntry, forecast: EagleDecision): ImportObservation {
  const { status: decision } = forecast;
  // The decision for such an entry is "failed" as well, but its own code says more:
  // "EAGLE_MEDIA_MISSING" becomes "eagle_media_missing". It has no size, hence the zeros.
  if (entry.errorCode) return { decision, reason: entry.errorCode.toLowerCase(), fileCount: 0, bytes: 0 };
  if (decision === "failed") return { decision, reason: "eagle_media_unreadable", fileCount: 0, bytes: 0 };
  return { ...forecast, decision, fileCount: 1, bytes: entry.size };
}

/** The run may never have begun, or the disk be full: the import has failed all the same. */
function endRun(store: ImportRunStore, runId: string, error: unknown): void {
  try {
    store.fail(runId, error);
  } catch {
    // The next start ends it.
  }
}
