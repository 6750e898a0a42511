/*
 * Turns a progress record or a final receipt into what the export panel shows, and a receipt into
 * a toast. Both kinds of record take the same path through `drawExportProgress`, where a missing
 * status means running and missing counts mean zero. No record is kept between calls, so a field
 * that is left out falls back to its default and not to the value drawn before.
 */
import type { ExportedItem, ExportReceipt } from "../../../common/desktop-records.ts";
import { formatSize } from "../../shell/display-values.ts";
import { byId, el, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";

/** A progress record may lack whatever isn't known yet. */
export type ExportProgress = Partial<Omit<ExportReceipt, "runId">> & { runId?: string | null };

const MAX_LISTED_FAILURES = 50;

/**
 * Each entry gives the arguments for `showToast`. A status without an entry, such as failed, makes
 * `toastExportReceipt` show the error toast instead.
 */
const RECEIPT_TOASTS: Partial<
  Record<ExportReceipt["status"], (receipt: ExportProgress) => Parameters<typeof showToast>>
> = {
  completed: ({ exportedFiles = 0 }) => [translate("export.completedToast", exportedFiles), "success"],
  partial: ({ exportedFiles = 0, failedFiles = 0 }) => [
    translate("export.partialToast", exportedFiles, failedFiles),
    "warning",
    7000,
  ],
  cancelled: () => [translate("export.cancelledToast"), "info"],
  skipped: () => [translate("export.skippedToast"), "info"],
  empty: () => [translate("export.noFiles"), "warning"],
};

/** Shows how far an export has come, and in the end what became of it. */
export function drawExportProgress(record: ExportProgress): void {
  const { status = "running", destination, totalBytes = 0 } = record;
  const isRunning = status === "running";
  const done = doneFiles(record);
  showExportPanel(true);
  byId("export-progress-title")?.replaceChildren(translate(`export.status.${status}`));
  byId("export-progress-detail")?.replaceChildren(isRunning ? progressLine(record) : receiptLine(record));
  // There is no useful percentage before the first byte total or finished file is known, nor when
  // every file is through but the record still says running.
  const isIndeterminate = isRunning && (isSettling(record) || (totalBytes <= 0 && done === 0));
  // A completed export shows 100 even if its receipt has no counts, from which `percentDone` would
  // give 0.
  showBar(status === "completed" ? 100 : percentDone(record), isIndeterminate);
  showFailures((record.items ?? []).filter((item) => item.status === "failed"));
  const cancel = byId<HTMLButtonElement>("export-cancel-btn");
  if (cancel) cancel.disabled = !isRunning;
  setHidden("export-cancel-btn", !isRunning);
  setHidden("export-open-btn", isRunning || !destination);
  setHidden("export-dismiss-btn", isRunning);
}

export function showExportPanel(isShown: boolean): void {
  setHidden("export-progress-panel", !isShown);
}

export function toastExportReceipt(receipt: ExportProgress): void {
  // A receipt without a status counts as failed here, whereas the panel would take it for running.
  const toast = RECEIPT_TOASTS[receipt.status ?? "failed"];
  if (toast) showToast(...toast(receipt));
  else showExportFailure(failureReason(receipt), 8000);
}

export function showExportFailure(reason: string, shownForMs?: number): void {
  showToast(translate("export.failedToast", reason), "error", shownForMs);
}

/**
 * Empty strings are passed over like null, so an item that has only the code ENOSPC reads
 * “ENOSPC”.
 */
export function failureReason({ error, errorCode }: { error?: string | null; errorCode?: string | null }): string {
  return error || errorCode || translate("export.unknownError");
}

function doneFiles({ exportedFiles = 0, failedFiles = 0 }: ExportProgress): number {
  return exportedFiles + failedFiles;
}

/** Whether all is copied, and only the disk has yet to write it. */
function isSettling(record: ExportProgress): boolean {
  // Failed files count as done: 1 exported and 60 failed of 61 is settling. Without `totalFiles`
  // the comparison is false.
  return doneFiles(record) > 0 && doneFiles(record) === record.totalFiles;
}

function percentDone(record: ExportProgress): number {
  const { totalBytes = 0, copiedBytes = 0, totalFiles = 0 } = record;
  // Bytes decide whenever their total is known: 512 of 1536 gives 33. The cap holds the bar at 100
  // if more was copied than announced.
  if (totalBytes > 0) return Math.round(Math.min(1, copiedBytes / totalBytes) * 100);
  // Otherwise files are counted, so 5 of 61 gives 8; the check for zero avoids a division that
  // would yield NaN.
  return totalFiles > 0 ? Math.round((doneFiles(record) / totalFiles) * 100) : 0;
}

function progressLine(record: ExportProgress): string {
  const { progressMode, sourceTotalFiles = 0, sourceTotalBytes = 0, totalFiles = 0, currentFile } = record;
  if (isSettling(record)) return translate("export.settling");
  return progressMode === "indeterminate-compression"
    ? translate("export.productPackProgress", sourceTotalFiles, formatSize(sourceTotalBytes))
    : translate("export.progressDetail", doneFiles(record), totalFiles, currentFile ?? "");
}

function receiptLine({ status, exportedFiles = 0, failedFiles = 0, skippedAssets = 0 }: ExportProgress): string {
  if (status === "skipped") return ""; // all assets count as left out then, those with files, too
  return translate("export.receiptDetail", exportedFiles, failedFiles, skippedAssets);
}

function showBar(percent: number, isIndeterminate: boolean): void {
  const bar = byId("export-progress-bar");
  if (!bar) return;
  bar.classList.toggle("indeterminate", isIndeterminate);
  // Assistive technology takes a progress bar without this attribute as indeterminate, so an old
  // number must not stay behind.
  if (isIndeterminate) bar.removeAttribute("aria-valuenow");
  else bar.setAttribute("aria-valuenow", String(percent));
  // The bar has to contain a child element, as the cast hides a null here.
  (bar.firstElementChild as HTMLElement).style.width = `${percent}%`;
}

function showFailures(failed: readonly ExportedItem[]): void {
  setHidden("export-failures", failed.length === 0);
  // Of 60 failures the first 50 get a line; with none, the lines of an earlier export are cleared.
  const lines = failed.slice(0, MAX_LISTED_FAILURES).map((item) => {
    return el("li", {}, `${item.assetName} / ${item.fileName}: ${failureReason(item)}`);
  });
  byId("export-failure-list")?.replaceChildren(...lines);
}
