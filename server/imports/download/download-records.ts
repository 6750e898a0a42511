import {
  type ImportPlan,
  type ImportReceipt,
  type ImportReceiptItem,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";
import { importActorOf } from "../request-run.ts";
import { browserDownloadFilename, safeText } from "./download-names.ts";

/** A download is one unit, under the same name in every import. */
export const BROWSER_DOWNLOAD_IMPORT_ITEM_KEY = "browser-download:item";

export interface BrowserDownloadRequest {
  /** A file that was downloaded, or a page that is only remembered. */
  kind: "download" | "page-capture";
  /** In the downloads folder; empty for a page. */
  filename: string;
  displayName: string;
}

export const UNTITLED_CAPTURE = "Untitled browser capture";
const MAX_ACTOR_ID = 160;

/** What is recorded of an import that failed. */
const FAILURES: Readonly<Record<string, Pick<ImportReceiptItem, "reason" | "error">>> = {
  BROWSER_DOWNLOAD_INVALID: { reason: "browser_import_invalid", error: "Browser import request is invalid." },
  BROWSER_DOWNLOAD_FILE_MISSING: {
    reason: "download_file_missing",
    error: "Downloaded file is no longer available.",
  },
};
const OTHER_FAILURE = { reason: "browser_import_failed", error: "Browser import could not be completed." };

export function normalizeBrowserDownloadImportRequest(body: Record<string, unknown>): BrowserDownloadRequest {
  const filename = browserDownloadFilename(body.filename);
  return filename
    ? { kind: "download", filename, displayName: safeText(filename, "Downloaded file") }
    : { kind: "page-capture", filename, displayName: safeText(body.pageTitle, UNTITLED_CAPTURE) };
}

export function createBrowserDownloadImportPlan(
  { kind, displayName }: BrowserDownloadRequest,
  actor: { type?: string; id?: string } | undefined,
  planId: string,
): ImportPlan {
  const isDownload = kind === "download";
  const { type, id } = importActorOf(actor);
  return normalizeImportPlan({
    planId,
    entrypoint: "browser-download",
    actor: { type, id: safeText(id, "local", MAX_ACTOR_ID) },
    operation: "create",
    grouping: "single",
    storageMode: isDownload ? "staged-download" : "external",
    items: [
      {
        key: BROWSER_DOWNLOAD_IMPORT_ITEM_KEY,
        displayName,
        sourceKind: isDownload ? "staged" : "reference",
        sourceRef: `browser-download:${kind}:${planId}`,
        fileCount: isDownload ? 1 : 0,
      },
    ],
  });
}

export function createBrowserDownloadImportReceipt(
  plan: ImportPlan,
  outcome: Partial<ImportReceiptItem>,
): ImportReceipt {
  const [item] = plan.items;
  return normalizeImportReceipt({
    plan,
    runId: plan.planId,
    status: outcome.status === "failed" ? "failed" : "completed",
    items: [{ name: item!.displayName, files: item!.fileCount, ...outcome, itemId: item!.key }],
  });
}

export function failedOutcomeFor(code: string): Partial<ImportReceiptItem> {
  return { status: "failed", ...(FAILURES[code] ?? OTHER_FAILURE) };
}
