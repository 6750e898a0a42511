/*
 * Carries an import from the begun run to its receipt, however the package was sent.
 * beginPackageImport must come first: it makes the plan and opens the run that runPackageImport
 * later closes with a receipt. In between, the package is opened, looked for in the library, and
 * either answered with the product that is there or imported anew. Each of these ends, failure
 * included, takes the form of an ImportAnswer, from which both the response and the receipt are
 * made.
 */
import { randomUUID } from "node:crypto";
import type { Request } from "express";
import type { EventActor } from "../../../common/asset-events.ts";
import type { ImportReceipt, ImportReceiptItem } from "../../../common/import-contracts.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import type { ImportRunStore } from "../../imports/import-run-store.ts";
import {
  type BegunImport,
  beginImportRun,
  type CompositeImportContext,
  passCheckPoint,
  persistImportReceipt,
  retryParentOf,
} from "../../imports/request-run.ts";
import { packageFailure } from "../package/package-refusal.ts";
import {
  createProductPackImportPlan,
  createProductPackImportReceipt,
  failedOutcomeFor,
  type ProductPackImportRequest,
} from "./import-records.ts";
import { importProduct, type ProductLibrary } from "./imported-product.ts";
import { findProductPackDuplicate, reusesDuplicate } from "./package-duplicate.ts";
import type { OpenedPack } from "./unpacked-files.ts";

export interface PackageImportLibrary extends ProductLibrary, Pick<AssetServices, "getModelById"> {
  importRunStore: ImportRunStore;
}

/** What is read of the request of an import. */
export type ImportCall = Pick<Request, "actor" | "body" | "importRetry">;

/** The import of a package whose run has begun. */
interface PackageImport extends BegunImport {
  request: ProductPackImportRequest;
  actor?: EventActor;
  duplicateDecisions: unknown;
}

interface ImportAnswer {
  status: number;
  body: Record<string, unknown>;
  /**
   * Goes into the receipt, while status and body make up the response.
   */
  outcome: Partial<ImportReceiptItem>;
}

export function beginPackageImport(
  { importRunStore }: Pick<PackageImportLibrary, "importRunStore">,
  request: ProductPackImportRequest,
  composite: CompositeImportContext | null,
  { actor, body, importRetry }: ImportCall,
): PackageImport {
  // The random id names the plan and, in the receipt, the run as well.
  const plan = createProductPackImportPlan(request, actor, randomUUID());
  beginImportRun(importRunStore, plan, composite, retryParentOf({ body, importRetry }));
  return { request, plan, composite, actor, duplicateDecisions: body.duplicateDecisions };
}

/** Imports the package, and answers what became of it together with the receipt, which the run keeps too. */
export async function runPackageImport(
  library: PackageImportLibrary,
  begun: PackageImport,
  openPack: () => Promise<OpenedPack>,
): Promise<{ status: number; body: Record<string, unknown> & { receipt: ImportReceipt } }> {
  const { importRunStore } = library;
  const { plan, composite } = begun;
  // A failure to open, compare or import becomes an answer here, so that the run gets its receipt
  // in that case too. An error in making or storing the receipt isn't caught and reaches the
  // caller.
  const { status, body, outcome } = await importPackage(library, begun, openPack).catch(answerFailed);
  const receipt = createProductPackImportReceipt(plan, outcome);
  persistImportReceipt(importRunStore, plan, receipt, composite);
  return { status, body: { ...body, receipt } };
}

async function importPackage(
  library: PackageImportLibrary,
  begun: PackageImport,
  openPack: () => Promise<OpenedPack>,
): Promise<ImportAnswer> {
  const { request, actor, duplicateDecisions } = begun;
  // Opened only within the run, so an unreadable package ends as a failed import with a receipt.
  const pack = await openPack();
  const duplicate = findProductPackDuplicate(library.db, pack.contents);
  // Decided before anything is written. Without a decision from the user, an exact match is
  // reused, while a product that merely shares the SKU doesn't stop the import.
  if (duplicate && reusesDuplicate(duplicateDecisions, duplicate)) return answerReused(library, duplicate.id);
  return answerImported(
    await importProduct(library, pack, request, { actor, passCheckPoint: () => passCheckPoint(library, begun) }),
  );
}

function answerImported({ asset, counts }: Awaited<ReturnType<typeof importProduct>>): ImportAnswer {
  const { id, name, files } = asset;
  const { length: filesCount } = files;
  return {
    status: 201,
    body: { success: true, id, model: asset, filesCount, counts },
    outcome: { status: "imported", name, assetId: id, files: filesCount },
  };
}

/**
 * Answers with the same status 201 as a new import; callers tell the two apart by "reused" and
 * existingId. The receipt counts as completed, since only "failed" makes it a failed one.
 */
function answerReused({ getModelById }: PackageImportLibrary, id: string): ImportAnswer {
  // Found by the duplicate search just before, with no await in between in which this process
  // could remove it.
  const model = getModelById(id)!;
  const { length: filesCount } = model.files;
  return {
    status: 201,
    body: { success: true, reused: true, duplicate: true, id, existingId: id, model, filesCount },
    outcome: { status: "reused", name: model.name, assetId: id, existingId: id, files: filesCount },
  };
}

function answerFailed(error: unknown): ImportAnswer {
  const { statusCode: status, message, members } = packageFailure(error, "PRODUCTPACK_IMPORT_FAILED");
  // The response carries the failure's own message; the receipt gets a fixed text chosen by the
  // code, or the general one for an unknown code.
  return { status, body: { error: message, ...members }, outcome: failedOutcomeFor(members.code) };
}
