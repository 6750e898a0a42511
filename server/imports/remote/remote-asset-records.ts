/*
 * Turns a checked request into an import plan, and what became of it into the receipt for that
 * plan. Both hold a single item under the same key, however many files the request has, so the
 * receipt's item answers to the plan's. The outcome type is what the download code hands back; its
 * failure codes pick the fixed reason and text that go into the receipt.
 */
import {
  type ImportPlan,
  type ImportReceipt,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";
import type { RemoteAssetRequest } from "./remote-asset-request.ts";

type RemoteFailureCode =
  "REMOTE_PERMISSION_DENIED" | "REMOTE_ASSET_NOT_FOUND" | "REMOTE_DOWNLOAD_FAILED" | "REMOTE_IMPORT_FAILED";

/** What became of a request. */
export type RemoteOutcome =
  | { status: "imported"; assetId: string; files: number }
  | { status: "reused"; existingId: string; files: number }
  | { status: "failed"; code: RemoteFailureCode };

/** All files of a request are one unit. */
const REMOTE_IMPORT_ITEM_KEY = "remote-plugin:bundle";

/**
 * Two failure codes share this entry, so their receipts carry the same reason and text.
 */
const FAILED = { reason: "remote_import_failed", error: "Remote asset import failed." };
/** Receipts are kept, so what a foreign host has answered never gets there. */
const REMOTE_FAILURES: Record<RemoteFailureCode, { reason: string; error: string }> = {
  REMOTE_PERMISSION_DENIED: {
    reason: "remote_permission_denied",
    error: "Remote import permission was denied.",
  },
  REMOTE_ASSET_NOT_FOUND: { reason: "target_asset_not_found", error: "The target asset is unavailable." },
  REMOTE_DOWNLOAD_FAILED: FAILED,
  REMOTE_IMPORT_FAILED: FAILED,
};

export function createRemoteAssetImportPlan(request: RemoteAssetRequest, pluginId: string, planId: string): ImportPlan {
  const isAttachment = request.operation === "attach";
  return normalizeImportPlan({
    planId,
    entrypoint: "remote-plugin",
    actor: { type: "plugin", id: pluginId },
    operation: isAttachment ? "attach" : "create",
    targetAssetId: isAttachment ? request.modelId : null,
    grouping: "bundle",
    storageMode: "managed",
    items: [
      {
        key: REMOTE_IMPORT_ITEM_KEY,
        displayName: isAttachment ? "Remote files" : request.name,
        sourceKind: "remote",
        sourceRef: `${REMOTE_IMPORT_ITEM_KEY}:${planId}`,
        fileCount: request.files.length,
      },
    ],
  });
}

/**
 * The outcome is spread after `assetId`: a new import brings its own id, which replaces the plan's
 * null target, while a reused or failed outcome has none and keeps the target. The fixed failure
 * text comes last; without a failure, spreading `false` adds nothing.
 */
export function createRemoteAssetImportReceipt(plan: ImportPlan, outcome: RemoteOutcome): ImportReceipt {
  const hasFailed = outcome.status === "failed";
  return normalizeImportReceipt({
    plan,
    runId: plan.planId,
    status: hasFailed ? "failed" : "completed",
    items: [
      {
        itemId: REMOTE_IMPORT_ITEM_KEY,
        assetId: plan.targetAssetId,
        ...outcome,
        ...(hasFailed && REMOTE_FAILURES[outcome.code]),
      },
    ],
  });
}
