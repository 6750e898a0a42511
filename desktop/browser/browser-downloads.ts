import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { extname, join } from "node:path";
import type {
  DownloadProgress,
  DownloadRetry,
  FailedDownload,
  FinishedDownload,
} from "../../common/desktop-records.ts";
import { isDiskThere } from "../../server/assets/places/storage-disk.ts";
import { noteFile } from "../../server/assets/unfinished-notes.ts";
import { freeNameWithUnderscore } from "../../server/files/free-name.ts";
import { isPathTaken } from "../../server/files/import-atomic-writer.ts";
import { nameOnAnyDisk } from "../../server/files/name-spelling.ts";
import { shortenName } from "../../server/files/short-name.ts";
import {
  browserDownloadFilename,
  MODEL_EXTENSIONS,
  safeBrowserSourceUrl,
  safeText,
} from "../../server/imports/download/download-names.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { Download, TabBrowser } from "../toolkit/platform.ts";
import { readDownloadPage } from "./download-page.ts";

type Context = Pick<DesktopContext, "messages" | "folders" | "mainWindow" | "localApiJson">;

/** A finished download. Of all this, the page gets the id and the label only. */
interface BrowserDownloadContext {
  downloadId: string;
  /** In the downloads folder. */
  filename: string;
  displayName: string;
  filePath: string;
  sourceUrl: string | null;
  pageTitle: string;
  coverUrl: string | null;
}

/** What the page calls a download by. */
type Label = Pick<BrowserDownloadContext, "downloadId" | "displayName">;

interface ImportAnswer {
  success?: unknown;
  id?: string | null;
  reused?: unknown;
  inboxStatus?: string;
}

const BROWSER_DOWNLOAD_RETRY_TTL_MS = 10 * 60_000;
const MAX_LABEL = 180;
/** Leaves room for a number behind it: the import must find the whole name again. */
const MAX_FILENAME = { maxLength: 170, maxBytes: 230 };

const notAccepted = () => Object.assign(new Error("Browser import was not accepted."), { code: "NOT_ACCEPTED" });

/**
 * Brings the models that are downloaded in the tabs into the library. Everything else goes where the user's downloads go.
 * The page hears of a success only when the asset is there, and can have a failed import tried again for a while.
 */
export function setupBrowserDownloads(context: Context, tabBrowser: TabBrowser): void {
  const { messages, folders, mainWindow, localApiJson } = context;
  /** The names of those that are under way, whose files aren't there yet, as on any disk. */
  const chosenNames = new Set<string>();
  const pendingBrowserDownloadImports = new Map<
    string,
    { download: BrowserDownloadContext; expiry: ReturnType<typeof setTimeout> }
  >();

  tabBrowser.onDownload(capture);
  messages.onRequest("retry-download-import", (_from, id) => retry(String(id ?? "")));

  function capture(download: Download): void {
    const wanted = shortenName(browserDownloadFilename(download.suggestedName), MAX_FILENAME);
    if (!isTakenIn(wanted)) return;
    const filename = chooseName(wanted);
    const filePath = join(folders.downloads, filename);
    const label = { downloadId: randomUUID(), displayName: safeText(filename, "Downloaded model", MAX_LABEL) };
    if (!isDiskThere(folders.downloads)) {
      download.cancel();
      tellFailure(label, { retryable: false, reason: "storage_disk_gone" });
      return;
    }
    const page = readDownloadPage(download.tab);
    const dropNote = noteFile(folders, filePath); // should the program end before the asset is there, the file goes, too
    chosenNames.add(nameOnAnyDisk(filename));
    download.saveTo(filePath);
    download.onProgress((receivedBytes, totalBytes) => {
      const pct = totalBytes > 0 ? Math.round((receivedBytes / totalBytes) * 100) : -1;
      tellProgress(label, { pct, done: false, status: "downloading" });
    });
    download.onEnd(async (end) => {
      chosenNames.delete(nameOnAnyDisk(filename));
      if (end === "completed") {
        const { title, coverUrl, address } = await page;
        await importCaptured({
          ...label,
          filename,
          filePath,
          sourceUrl: safeBrowserSourceUrl(download.url.startsWith("blob:") ? address : download.url),
          pageTitle: safeText(title, withoutExtension(filename)),
          coverUrl,
        });
      } else {
        tellProgress(label, { pct: -1, done: true, status: end === "cancelled" ? "cancelled" : "failed" });
        tellFailure(label, { retryable: false, reason: `download_${end}` });
      }
      dropNote();
    });
  }

  function chooseName(wanted: string): string {
    const isTaken = (name: string) =>
      chosenNames.has(nameOnAnyDisk(name)) || isPathTaken(join(folders.downloads, name));
    if (!isTaken(wanted)) return wanted;
    const plain = withoutExtension(wanted) + extname(wanted).toLowerCase();
    return freeNameWithUnderscore(plain, (name) => name === plain || isTaken(name));
  }

  async function importCaptured(download: BrowserDownloadContext): Promise<DownloadRetry> {
    tellProgress(download, { pct: 100, done: false, status: "importing" });
    try {
      const { id = null, reused, inboxStatus = "active" } = await handOff(download);
      const { downloadId, displayName: filename } = download;
      const finished: FinishedDownload = { downloadId, filename, id, reused: reused === true, inboxStatus };
      forget(downloadId);
      mainWindow()?.page.send("file-downloaded", finished);
      tellProgress(download, { pct: 100, done: true, status: "imported" });
      return { success: true, id, reused: finished.reused };
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      console.warn("[Browser download] import failed:", code || message);
      retain(download);
      const reason = code === "BROWSER_DOWNLOAD_FILE_MISSING" ? "download_file_missing" : "browser_import_failed";
      tellProgress(download, { pct: 100, done: true, status: "failed" });
      tellFailure(download, { retryable: true, reason });
      return { success: false, code: reason, retryable: true };
    }
  }

  /** Waits for as long as the import takes: who gave up would have the user try again, and import it twice. */
  async function handOff({ filename, sourceUrl, pageTitle, coverUrl }: BrowserDownloadContext): Promise<ImportAnswer> {
    const payload = { filename, sourceUrl, pageTitle, coverUrl };
    const answer = await localApiJson<ImportAnswer | null>("POST", "/api/import-from-download", payload, {
      timeoutMs: 0,
    });
    if (answer?.success !== true) throw notAccepted();
    return answer;
  }

  async function retry(downloadId: string): Promise<DownloadRetry> {
    const download = pendingBrowserDownloadImports.get(downloadId)?.download;
    if (!download) return { success: false, code: "BROWSER_IMPORT_RETRY_EXPIRED" };
    if (existsSync(download.filePath)) return importCaptured(download);
    forget(downloadId);
    tellProgress(download, { pct: 100, done: true, status: "failed" });
    tellFailure(download, { retryable: false, reason: "download_file_missing" });
    return { success: false, code: "BROWSER_DOWNLOAD_FILE_MISSING" };
  }

  function retain(download: BrowserDownloadContext): void {
    const { downloadId } = download;
    forget(downloadId);
    const expiry = setTimeout(() => forget(downloadId), BROWSER_DOWNLOAD_RETRY_TTL_MS).unref();
    pendingBrowserDownloadImports.set(downloadId, { download, expiry });
  }

  function forget(downloadId: string): void {
    clearTimeout(pendingBrowserDownloadImports.get(downloadId)?.expiry);
    pendingBrowserDownloadImports.delete(downloadId);
  }

  function tellProgress(
    { downloadId, displayName: filename }: Label,
    progress: Pick<DownloadProgress, "pct" | "done" | "status">,
  ): void {
    mainWindow()?.page.send("dl-progress", { downloadId, filename, ...progress });
  }

  function tellFailure(
    { downloadId, displayName: filename }: Label,
    failure: Pick<FailedDownload, "retryable" | "reason">,
  ): void {
    mainWindow()?.page.send("file-download-failed", { downloadId, filename, ...failure });
  }
}

function isTakenIn(filename: string): boolean {
  const extension = extname(filename).toLowerCase();
  return extension === ".zip" || MODEL_EXTENSIONS.has(extension);
}

function withoutExtension(filename: string): string {
  return filename.slice(0, filename.length - extname(filename).length);
}
