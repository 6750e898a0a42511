import { randomUUID } from "node:crypto";
import type { EventActor } from "../../common/asset-events.ts";
import { Failure } from "../../common/failure.ts";
import {
  type ImportReceipt,
  type ImportReceiptItem,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../common/import-contracts.ts";
import type { ImportRunStore } from "../imports/import-run-store.ts";
import { beginImportRun, importActorOf, passCheckPoint, persistImportReceipt } from "../imports/request-run.ts";

/** What the records tell of the one model that is fetched. */
interface SiteImport {
  entrypoint: "platform-grab" | "makerworld-legacy";
  planId?: string;
  /** Names the model at its site. */
  key: string;
  displayName: string;
  actor?: EventActor;
  /** The asset that gets the files; without one, the model becomes a new asset. */
  targetAssetId?: string;
}

type SiteOutcome = Pick<ImportReceiptItem, "status" | "files"> & {
  id?: string;
  existingId?: string;
  error?: string;
  reason?: string;
};

export type SiteRun = ReturnType<typeof beginSiteRun>;

/** Ends an import with a status and a note of its own; any other error gets those that are usual for the import. */
export class SiteRefusal extends Error {
  readonly statusCode: number;
  /** What the import's record says. */
  readonly note: string;

  constructor(statusCode: number, message: string, note = message) {
    super(message);
    this.statusCode = statusCode;
    this.note = note;
  }
}

/** The status with which a site's refusal is handed on. Some refuse with 202 or a redirect, which callers take for success. */
export function refusalStatus(status: number): number {
  return status < 400 ? 502 : status;
}

export function beginSiteRun(
  importRunStore: ImportRunStore,
  { entrypoint, planId = randomUUID(), key, displayName, actor, targetAssetId }: SiteImport,
) {
  const plan = normalizeImportPlan({
    planId,
    entrypoint,
    actor: importActorOf(actor),
    operation: targetAssetId ? "attach" : "create",
    targetAssetId,
    grouping: "single",
    storageMode: "managed",
    items: [{ key, sourceRef: key, displayName, sourceKind: "remote", fileCount: 0 }],
  });
  beginImportRun(importRunStore, plan);
  return { planId, passCheckPoint: () => passCheckPoint({ importRunStore }, { plan, composite: null }), finish };

  function finish(outcome: SiteOutcome): ImportReceipt {
    const status = outcome.status === "failed" ? "failed" : "completed";
    const receipt = normalizeImportReceipt({ plan, runId: planId, status, items: [{ itemId: key, ...outcome }] });
    persistImportReceipt(importRunStore, plan, receipt);
    return receipt;
  }
}

/** Ends the import as failed, and answers what its caller gets to hear. What is no import has no run. */
export function endFailedRun(
  run: SiteRun | null,
  error: unknown,
  usual: Pick<SiteRefusal, "statusCode" | "note">,
): Failure {
  const { message } = error as Error;
  const { statusCode, note } = error instanceof SiteRefusal ? error : usual;
  const receipt = run?.finish({ status: "failed", error: note, files: 0 }) ?? null;
  return new Failure(statusCode, message || note, { receipt });
}
