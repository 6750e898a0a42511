/*
 * Shows one of the tabs' downloads at a time in a bubble and lets a failed import be tried again.
 * The desktop's messages of progress, failure and completion all pass through
 * `updateDownloadProgress`, which merges them into a map of records, sets the timer that will drop
 * the record and chooses what to show. The record on view has a say in the next choice, so a
 * failure that can be repaired isn't pushed away by other downloads. A retry takes the same path:
 * it sets the record back to importing and then asks the desktop.
 */
import type { DownloadProgress, FailedDownload, FinishedDownload } from "../../common/desktop-records.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { byId, setHidden, setText } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { requestBrowserLayout } from "../shell/overlays/browser-workspace-visibility.ts";
import { showToast } from "../shell/toast.ts";
import { showDownloadReceipt } from "./download-receipts.ts";

/** What the desktop tells of a download; each message tells a part of it. */
type DownloadUpdate = Partial<DownloadProgress & FailedDownload & FinishedDownload>;

/**
 * Put together from several messages. These four fields are required because each update sets them
 * anew, whatever the message contained.
 */
interface BrowserDownloadRecord extends DownloadUpdate {
  downloadId: string;
  status: DownloadProgress["status"];
  retryable: boolean;
  updatedAt: number;
}

/** For as long as the desktop can try a failed import again. */
const RETRYABLE_MS = 10 * 60_000;
const IMPORTED_MS = 2000;
/**
 * For failures that can't be tried again, and for cancelled downloads.
 */
const FAILED_MS = 8000;
/**
 * The longest part of a file name that goes into a key.
 */
const MAX_LEGACY_NAME = 180;

const FAILURE_TEXTS = {
  download_cancelled: "browserTabs.downloadCancelled",
  download_interrupted: "browserTabs.downloadInterrupted",
  browser_import_failed: "browserTabs.downloadImportFailed",
  download_file_missing: "browserTabs.downloadImportFailed",
  storage_disk_gone: "settings.storageDiskGone",
} as const;

const downloadRecords = new Map<string, BrowserDownloadRecord>();
/**
 * One timer at most for a record, under the same key. A download that is still running has none.
 */
const removalTimers = new Map<string, ReturnType<typeof setTimeout>>();
/** Whose record the bubble shows. */
let activeKey: string | null = null;
let app: Pick<AppContext, "fetchModels"> = standBy;

/** Shows how the downloads of the tabs come along, and has a failed import tried again. */
export function initDownloadProgress(given: typeof app): void {
  app = given;
  const bridge = desktopBridge();
  if (!bridge?.retryDownloadImport) return; // a desktop without tabs downloads nothing
  bridge.onDlProgress(updateDownloadProgress);
  bridge.onFileDownloadFailed(failDownload);
  bridge.onFileDownloaded(finishDownload);
  byId("dl-progress-retry")?.addEventListener("click", () => void handleDownloadRetry());
  // The key is read at the click, so the button closes whichever download is on view then.
  byId("dl-progress-close")?.addEventListener("click", () => activeKey && dropDownloadRecord(activeKey));
}

function downloadKey({ downloadId, filename }: DownloadUpdate): string {
  // " a " gives "a". Without an id, "part.stl" gives "legacy:part.stl", so two such downloads of
  // the same name share a record; without a name either, the key is "legacy:download". It is never
  // empty.
  return String(downloadId ?? "").trim() || `legacy:${(filename || "download").slice(0, MAX_LEGACY_NAME)}`;
}

function updateDownloadProgress(update: DownloadUpdate): void {
  const key = downloadKey(update);
  // A message may lack a status; `done` then decides between imported and downloading.
  const status = update.status ?? (update.done ? "imported" : "downloading");
  // Not carried over from the former record: an update that doesn't say it again, or has another
  // status, takes the retry away.
  const retryable = status === "failed" && update.retryable === true;
  // Fields that the message lacks, such as the file name, stay from earlier ones. The key is
  // written over `downloadId`, so that a record can be found in the map by its own field.
  const record = { ...downloadRecords.get(key), ...update, downloadId: key, status, retryable, updatedAt: Date.now() };
  downloadRecords.set(key, record);
  scheduleDownloadRemoval(record);
  showActiveDownload(key);
}

function failDownload(update: DownloadUpdate): void {
  // A failure without a reason counts as a failed import.
  const { reason = "browser_import_failed" } = update;
  const isCancelled = reason === "download_cancelled";
  updateDownloadProgress({ ...update, done: true, status: isCancelled ? "cancelled" : "failed" });
  showToast(translate(FAILURE_TEXTS[reason]), "error");
}

function finishDownload(update: FinishedDownload): void {
  const { id, filename, reused } = update;
  updateDownloadProgress({ ...update, done: true, status: "imported" });
  showToast(translate(reused ? "browserTabs.reusedToast" : "browserTabs.downloadedToast", filename), "success");
  if (id) void showDownloadReceipt(id, filename, reused);
  void app.fetchModels();
}

function scheduleDownloadRemoval({ downloadId, status, retryable }: BrowserDownloadRecord): void {
  // Each update starts the wait afresh. Otherwise the timer of an earlier failure could drop the
  // record in the middle of a retry.
  clearTimeout(removalTimers.get(downloadId));
  removalTimers.delete(downloadId);
  if (status === "downloading" || status === "importing") return;
  // 2 seconds after an import, 10 minutes while a retry is possible, 8 seconds for the rest.
  const delayMs = status === "imported" ? IMPORTED_MS : retryable ? RETRYABLE_MS : FAILED_MS;
  removalTimers.set(
    downloadId,
    setTimeout(() => dropDownloadRecord(downloadId), delayMs),
  );
}

/**
 * Serves the timer and the closing button alike. The bubble changes only if it showed this record,
 * and then turns to another one if there is any.
 */
function dropDownloadRecord(key: string): void {
  clearTimeout(removalTimers.get(key));
  removalTimers.delete(key);
  downloadRecords.delete(key);
  if (activeKey === key) showActiveDownload(null);
}

function showActiveDownload(preferredKey: string | null): void {
  // Chosen before `activeKey` is overwritten, because the choice looks at the record shown so far.
  const record = pickActiveDownload(preferredKey);
  activeKey = record?.downloadId ?? null;
  renderDownloadBubble(record);
}

/** An import that can be tried again stays in view, however many others report meanwhile. */
function pickActiveDownload(preferredKey: string | null): BrowserDownloadRecord | undefined {
  // No record has an empty key, so "" finds nothing when the bubble is empty.
  const active = downloadRecords.get(activeKey ?? "");
  if (active?.retryable) return active;
  const newestFirst = [...downloadRecords.values()].sort((one, other) => other.updatedAt - one.updatedAt);
  // After the one on view come the newest that can be tried again, then the download that has just
  // reported, then the newest of all. With "a" failed but retryable and "b" at 50%, "a" is shown;
  // once "a" is dropped, "b" follows.
  return newestFirst.find(({ retryable }) => retryable) ?? downloadRecords.get(preferredKey ?? "") ?? newestFirst[0];
}

function renderDownloadBubble(record: BrowserDownloadRecord | undefined): void {
  const bubble = byId("dl-progress-bubble");
  if (!bubble) return;
  // True just when the bubble is about to change: hidden with a record to show, or visible with
  // none. Plain progress asks for no new layout.
  if (bubble.hidden === Boolean(record)) requestBrowserLayout(); // the web page moves down for it, or up again
  bubble.hidden = !record;
  if (!record) return;
  const { percent, text } = describeProgress(record);
  bubble.dataset.status = record.status;
  if (record.filename) setText("dl-progress-name", record.filename);
  byId("dl-progress-fill")!.style.width = `${percent}%`;
  setText("dl-progress-pct", text);
  setHidden("dl-progress-retry", !record.retryable);
}

function describeProgress({ status, reason, pct = -1 }: BrowserDownloadRecord): { percent: number; text: string } {
  if (status === "importing") return { percent: 100, text: translate("browserTabs.savingToLibrary") };
  if (status === "imported") return { percent: 100, text: translate("browserTabs.done") };
  if (status === "cancelled") return { percent: 0, text: translate("browserTabs.downloadCancelled") };
  if (status === "failed") {
    return { percent: 100, text: translate(FAILURE_TEXTS[reason ?? "browser_import_failed"]) };
  }
  // Put this way round, the test also catches NaN, for which both comparisons are false. A missing
  // share counts as -1 and ends here too.
  if (!(pct >= 0 && pct < Number.POSITIVE_INFINITY)) return { percent: 0, text: translate("detail.downloading") };
  // 49.6 gives 50, and 130 is held at 100.
  const percent = Math.min(100, Math.round(pct));
  return { percent, text: `${percent}%` };
}

async function handleDownloadRetry(): Promise<void> {
  const record = downloadRecords.get(activeKey ?? "");
  const bridge = desktopBridge();
  if (!record?.retryable || !bridge?.retryDownloadImport) return;
  showRetrying(true);
  // The record still says `retryable`, but with this status the update turns it off. That hides
  // the button and clears the removal timer while the desktop is at work.
  updateDownloadProgress({ ...record, status: "importing" });
  try {
    const answer = await bridge.retryDownloadImport(record.downloadId);
    // All other outcomes have been told by the desktop already.
    const isUnknown = !answer.success && /^BROWSER_IMPORT_RETRY_(FORBIDDEN|EXPIRED)$/.test(answer.code);
    // `retryable: false` makes this final: the button stays away and the record goes after 8
    // seconds.
    if (isUnknown) failDownload({ ...record, retryable: false, reason: "browser_import_failed" });
  } catch {
    // When the call itself fails, the copy taken before the retry still says `retryable`, so the
    // button comes back for another try.
    failDownload({ ...record, reason: "browser_import_failed" });
  } finally {
    // Also when the import succeeded, as the same button serves the next failure.
    showRetrying(false);
  }
}

function showRetrying(isRetrying: boolean): void {
  const button = byId<HTMLButtonElement>("dl-progress-retry");
  if (!button) return;
  button.disabled = isRetrying;
  const textKey = isRetrying ? "browserTabs.retryingImport" : "browserTabs.retryImport";
  button.dataset.i18n = textKey; // the language can be changed meanwhile
  button.textContent = translate(textKey);
}
