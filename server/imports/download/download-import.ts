import { randomUUID } from "node:crypto";
import { lstatSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import type { Database } from "better-sqlite3";
import type { Request } from "express";
import type { AssetFileEntry } from "../../../common/asset-file-entry.ts";
import { extToType } from "../../../common/asset-types.ts";
import { Failure } from "../../../common/failure.ts";
import type { ImportPlan, ImportReceipt, ImportReceiptItem } from "../../../common/import-contracts.ts";
import { mainEntry } from "../../../common/main-file.ts";
import { type ChangeServices, recordAssetChange } from "../../assets/asset-change.ts";
import { enqueueAnalysis, type SchedulePreview } from "../../assets/asset-pipeline.ts";
import type { AssetServices } from "../../assets/asset-services.ts";
import { bringInOnce, type CheckNewcomers } from "../../assets/newcomers.ts";
import { storeNewAsset } from "../../assets/unfinished-assets.ts";
import type { OutboundHttp } from "../../core/outbound-http.ts";
import type { GenerateModelCode } from "../../db/asset-code.ts";
import { containedPath } from "../../files/contained-path.ts";
import { syncContent, syncFolders } from "../../files/disk-sync.ts";
import { fingerprintLocalFile } from "../../files/local-file-identity.ts";
import type { ImportRunStore } from "../import-run-store.ts";
import { beginImportRun, persistImportReceipt } from "../request-run.ts";
import { type BrowserArchiveInspection, readBrowserDownloadArchive } from "./browser-archive.ts";
import { safeBrowserSourceUrl } from "./download-names.ts";
import {
  type BrowserDownloadRequest,
  createBrowserDownloadImportPlan,
  createBrowserDownloadImportReceipt,
  failedOutcomeFor,
  normalizeBrowserDownloadImportRequest,
} from "./download-records.ts";
import { findKnownDownload, findKnownPage, type KnownAsset } from "./known-download.ts";
import { stagePageCover } from "./page-cover.ts";

export interface DownloadLibrary
  extends ChangeServices,
    Pick<AssetServices, "getModelById" | "insertAsset">,
    Pick<OutboundHttp, "downloadToFile"> {
  db: Database;
  DIRS: { downloads: string; covers: string };
  generateModelCode: GenerateModelCode;
  schedulePreview: SchedulePreview;
  importRunStore: ImportRunStore;
}

/** What was downloaded, or which page is to be remembered. Its run has begun. */
export interface BrowserImport {
  request: BrowserDownloadRequest;
  plan: ImportPlan;
  actor: Request["actor"];
  /** What the browser knows of the page. */
  page: { sourceUrl?: unknown; pageTitle?: unknown; coverUrl?: unknown };
}

/** A file in the downloads folder. */
interface DownloadedFile {
  filename: string;
  path: string;
  size: number;
  /** Null for a file that is no archive. */
  archive: BrowserArchiveInspection | null;
  /** By which the library knows it: for an archive the digest of all its bytes, else the fingerprint. */
  identity: string | null;
}

const PICTURE = /\.(?:png|jpe?g|webp)$/;

const nothingToImport = () => new Failure(400, "filename or sourceUrl required");
const fileMissing = () =>
  new Failure(404, "Downloaded file is unavailable.", { code: "BROWSER_DOWNLOAD_FILE_MISSING" });
const importFailed = () =>
  new Failure(500, "Browser import could not be completed.", { code: "BROWSER_DOWNLOAD_IMPORT_FAILED" });

/** Reads what is asked for and starts its run. What fails here leaves nothing behind. */
export function beginBrowserImport(
  { importRunStore }: Pick<DownloadLibrary, "importRunStore">,
  { body, actor }: Pick<Request, "body" | "actor">,
): BrowserImport {
  const request = normalizeBrowserDownloadImportRequest(body);
  if (request.kind === "page-capture" && !body.sourceUrl && !body.pageTitle) throw nothingToImport();
  const plan = createBrowserDownloadImportPlan(request, actor, randomUUID());
  beginImportRun(importRunStore, plan);
  return { request, plan, actor, page: body };
}

/** Imports it, and answers what became of it together with the receipt, which the run keeps too. */
export async function runBrowserImport(
  library: DownloadLibrary,
  begun: BrowserImport,
): Promise<{ status: number; body: Record<string, unknown> & { receipt: ImportReceipt } }> {
  const { request, plan } = begun;
  const { status, body, outcome } = await importOrReuse(library, begun).then(answerImported, answerFailed);
  const receipt = createBrowserDownloadImportReceipt(plan, outcome);
  persistImportReceipt(library.importRunStore, plan, receipt);
  return { status, body: { ...body, kind: request.kind, receipt } };
}

function answerImported({ id, name, reused, inboxStatus, files }: KnownAsset & { reused: boolean }) {
  const outcome: Partial<ImportReceiptItem> = {
    status: reused ? "reused" : "imported",
    assetId: id,
    existingId: reused ? id : null,
    files,
  };
  return { status: 200, body: { success: true, id, name, reused, inboxStatus, files }, outcome };
}

function answerFailed(error: unknown) {
  const known = error instanceof Failure && error.code === "BROWSER_DOWNLOAD_FILE_MISSING";
  // The answer doesn't tell the cause: it may name the user's folders.
  if (!known) console.warn("[Browser download] import failed:", (error as Error).message);
  const { statusCode: status, message, code } = known ? error : importFailed();
  return { status, body: { error: message, code }, outcome: failedOutcomeFor(code!) };
}

async function importOrReuse(library: DownloadLibrary, begun: BrowserImport) {
  const { request, page, plan } = begun;
  const sourceUrl = safeBrowserSourceUrl(page.sourceUrl);
  const file = request.kind === "download" ? await readDownload(library, request.filename) : null;
  return inTurn(file?.identity ?? sourceUrl ?? plan.planId!, () => bringInOnce(library.db, bringIn));

  async function bringIn(checkNewcomers: CheckNewcomers) {
    const known = file
      ? await findKnownDownload(library, file)
      : findKnownPage(library, { title: request.displayName, sourceUrl, address: page.sourceUrl });
    if (known) return { ...known, reused: true };
    return { ...(await createAsset(library, begun, { file, sourceUrl }, checkNewcomers)), reused: false };
  }
}

async function readDownload({ DIRS }: DownloadLibrary, filename: string): Promise<DownloadedFile> {
  const path = findDownload(DIRS, filename);
  const { size } = lstatSync(path);
  const archive = extname(filename).toLowerCase() === ".zip" ? await readBrowserDownloadArchive(path) : null;
  const identity = archive?.archiveSha256 ?? (await fingerprintLocalFile(path));
  return { filename, path, size, archive, identity };
}

function findDownload({ downloads }: DownloadLibrary["DIRS"], filename: string): string {
  try {
    const path = containedPath(downloads, filename);
    if (lstatSync(path).isFile()) return path;
  } catch {
    // It leads out of the folder, or to nothing.
  }
  throw fileMissing();
}

async function createAsset(
  library: DownloadLibrary,
  { request, plan, actor, page }: BrowserImport,
  { file, sourceUrl }: { file: DownloadedFile | null; sourceUrl: string | null },
  checkNewcomers: CheckNewcomers,
): Promise<KnownAsset> {
  const id = randomUUID();
  const { displayName } = request;
  const name = file ? withoutExtension(displayName) || "Downloaded file" : displayName;
  const assetType = file ? extToType(file.archive?.primaryModelName ?? file.filename) : "3d_model";
  const inboxStatus = file ? "active" : "inbox";
  const fileHash = file?.identity ?? null;
  const files = await storeNewAsset(library, id, async (writer) => {
    const entries = file ? await placeFiles(library, id, file, (folder) => writer.stageDirectory(folder)) : [];
    const cover = await stagePageCover(library, writer, id, page.coverUrl);
    await writer.settle();
    library.importRunStore.throwIfCancelRequested(plan.planId!);
    checkNewcomers([fileHash]);
    writer.commit(() => {
      const code = library.generateModelCode();
      const known = { id, code, name, cover, source: "browser-download", sourceUrl, assetType };
      library.insertAsset(
        { ...known, files: entries, fileHash, inbox_status: inboxStatus },
        actor?.id || "browser-download",
      );
    });
    return entries;
  });
  recordAssetChange(library, {
    actor: { type: actor?.type || "user", id: actor?.id || "browser-download" },
    id,
    before: null,
    after: library.getModelById(id),
    sidecarsOf: [id],
    audit: "CREATE",
    event: { type: "model.created", payload: { id, name, assetType, inboxStatus } },
  });
  orderCoverAndAnalysis(library, { id, assetType, files });
  return { id, name, inboxStatus, files: files.length };
}

/** A model stays where it is. The members of an archive get a folder of their own, and the archive stays beside it. */
async function placeFiles(
  { DIRS }: DownloadLibrary,
  assetId: string,
  { filename, path, size, archive }: DownloadedFile,
  stageFolder: (folder: string) => string,
): Promise<(AssetFileEntry & { localName: string })[]> {
  if (!archive) {
    await syncContent([path]); // no writer has it, which would see to that
    await syncFolders([DIRS.downloads]);
    return [{ name: filename, downloaded: true, localName: filename, size, url: null }];
  }
  const folder = `browser-${assetId}`;
  const staged = stageFolder(containedPath(DIRS.downloads, folder));
  const entries = archive.files.map(({ name, data }, index) => ({
    name,
    downloaded: true,
    localName: `${folder}/${index + 1}${extname(name).toLowerCase()}`,
    size: data.length,
    url: null,
  }));
  for (const [index, { data }] of archive.files.entries()) {
    await writeFile(join(staged, entries[index]!.localName.slice(folder.length + 1)), data, { flag: "wx" });
  }
  return entries;
}

/** The picture of an archive has no shape to be measured. */
function orderCoverAndAnalysis(
  { db, DIRS, schedulePreview, emitEvent }: DownloadLibrary,
  {
    id: modelId,
    assetType,
    files,
  }: { id: string; assetType: string; files: (AssetFileEntry & { localName: string })[] },
): void {
  const main = mainEntry(files);
  for (const entry of files) {
    if (PICTURE.test(entry.localName)) continue;
    const filePath = containedPath(DIRS.downloads, entry.localName);
    if (entry === main) schedulePreview({ db, DIRS, modelId, filePath, emitEvent });
    enqueueAnalysis({ db, DIRS, modelId, filePath, filename: entry.name, assetType });
  }
}

function withoutExtension(name: string): string {
  return name.slice(0, name.length - extname(name).length).trim();
}

const underWay = new Map<string, Promise<unknown>>();

/** Of two imports of the same content the second waits, and finds what the first has made. */
async function inTurn<Result>(content: string, work: () => Promise<Result>): Promise<Result> {
  const earlier = underWay.get(content);
  const own = (earlier ?? Promise.resolve()).then(work, work);
  underWay.set(content, own);
  try {
    return await own;
  } finally {
    if (underWay.get(content) === own) underWay.delete(content);
  }
}
