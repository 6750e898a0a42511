/**
 * What crosses the message bridge between the page and the desktop process. What the page hands over as a `File` arrives
 * there as a `ChosenFile`.
 */

import type { BrowserShortcut } from "./browser-shortcuts.ts";

export type DesktopAnswer = { ok: true } | { ok: false; error?: string; code?: string };

// ---------- the embedded browser ----------

interface TabId {
  id: string;
}
type NoFields = Record<string, never>;

export interface BrowserOperations {
  create: {
    payload: NoFields;
    answer: { id: string; generation: number; restoreUrl: string; restoreRemaining: number };
  };
  activate: { payload: TabId; answer: unknown };
  navigate: { payload: TabId & { url: string }; answer: unknown };
  back: { payload: TabId; answer: unknown };
  forward: { payload: TabId; answer: unknown };
  reload: { payload: TabId; answer: unknown };
  stop: { payload: TabId; answer: unknown };
  close: { payload: TabId; answer: unknown };
  layout: { payload: { visible: false } | BrowserPlacement; answer: { hidden: boolean } };
}

interface BrowserPlacement {
  visible: true;
  windowEpoch: number;
  tabId: string;
  tabGeneration: number;
  layoutSequence: number;
  rect: { x: number; y: number; width: number; height: number };
}

export type BrowserWorkspaceMessage = { windowEpoch: number } & BrowserWorkspaceNews;

export type BrowserWorkspaceNews =
  | BrowserTabState
  | { type: "layout-needed" }
  | { type: "shortcut"; id: string; action: BrowserShortcut }
  | { type: "resource-notice"; id: string; generation: number; reason: ResourceDenial };

/** Why a site's files don't come. */
export type ResourceDenial = "RESOURCE_DENIED" | "SITE_VERIFICATION_REQUIRED";

export interface BrowserTabState {
  type: "state";
  id: string;
  generation: number;
  title: string;
  url: string;
  status: "created" | "loading" | "ready" | "failed" | "crashed";
  errorCode: number | null;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}

export interface DownloadProgress {
  downloadId: string;
  filename: string;
  /** -1 when the size isn't known. */
  pct: number;
  done: boolean;
  status: "downloading" | "importing" | "imported" | "failed" | "cancelled";
}

export interface FinishedDownload {
  downloadId: string;
  filename: string;
  /** The asset's id. */
  id: string | null;
  reused: boolean;
  inboxStatus: string | null;
}

export interface FailedDownload {
  downloadId: string;
  filename: string;
  retryable: boolean;
  reason:
    | "download_cancelled"
    | "download_interrupted"
    | "browser_import_failed"
    | "download_file_missing"
    | "storage_disk_gone";
}

export type DownloadRetry =
  { success: true; id: string | null; reused: boolean } | { success: false; code: string; retryable?: boolean };

// ---------- imports ----------

/** A file that the user has dropped or picked, as it lies on the disk. */
export interface ChosenFile {
  /** Empty for a file that has no place there. */
  path: string;
  /** As the page shows it. */
  name: string;
  size: number;
}

/** What an import that runs in the desktop process hands on to the server. */
export interface ImportExecutionContext {
  duplicateDecisions?: unknown;
  retryOfRunId?: string | null;
  compositeRunId?: string | null;
  compositeSourceRef?: string | null;
}

export interface LocalFileImportOptions {
  /** "attach" makes one asset of all files, "separate" one of each. */
  mode?: "attach" | "separate";
  /** Name and tags are for the one asset. */
  name?: string;
  tags?: string[];
  collectionId?: string | null;
  /** The page's own name for the preparation. */
  operationId: string;
}

export interface PreparedLocalFileImport {
  ticketId: string;
  preflight: unknown;
  sourceCount: number;
}

/** The counts are of units. */
export interface LocalFileImportResult {
  /** The import goes on, and nothing is known of its end. */
  pending?: boolean;
  ok: number;
  duplicate: number;
  review: number;
  failed: number;
  ignored: number;
  cancelled: boolean;
  /** The ids of new assets. */
  firstId: string | null;
  importedIds: string[];
  /** The assets that hold what the library had already. */
  reusedIds: string[];
  jobId: string;
  taskId: string | null;
  receipt: unknown;
}

export interface LocalFileImportProgress {
  operationId: string;
  phase: "copying" | "ready";
  /** The file that is being copied. */
  filename: string;
  /** Of all files. */
  bytes: number;
  totalBytes: number;
  /** Those that are done. */
  files: number;
  totalFiles: number;
  percent: number;
}

export interface ProductPackImportOptions {
  collectionId?: string | null;
  operationId: string;
}

export interface PreparedProductPackImport {
  ticketId: string;
  preflight: unknown;
  package: unknown;
  compatibility: unknown;
  targetCollection: unknown;
}

export interface ProductPackImportProgress {
  operationId: string;
  filename: string;
  phase: "uploading" | "ready";
  bytes: number;
  totalBytes: number;
  percent: number;
}

// ---------- files and slicers ----------

/** A downloaded file of an asset. The page uses it wherever it can: it then names no path. */
export interface AssetFileReference {
  assetId: string;
  localName: string;
}

export interface Slicer {
  name: string;
  /** The program's path. */
  exe: string;
}

/** The file that a native menu is opened for. */
export interface MenuFile {
  archivePath?: string;
  localName?: string | null;
  folder?: string | null;
  is3mf: boolean;
  modelId: string;
}

// ---------- version and updates ----------

export interface AppVersion {
  version: string;
  buildId: string | null;
  sourceSha256: string | null;
  frontendSha256: string | null;
  isPackaged: boolean;
  updateFeedUrl: string;
  /** Whether closing the window can leave the program running there. */
  hasTray: boolean;
}

export interface UpdaterState {
  status:
    | "idle"
    | "unavailable"
    | "checking"
    | "not-available"
    | "available"
    | "downloading"
    | "downloaded"
    | "dev-skipped"
    | "error";
  currentVersion: string;
  availableVersion: string | null;
  downloadedVersion: string | null;
  progress: { percent: number; transferred: number; total: number; bytesPerSecond: number } | null;
  lastError: string | null;
  feedUrl: string;
}

export type UpdateCheck = { ok: true } | { ok: false; reason: string; error?: string; state?: UpdaterState };

export type LegalDocument = "privacy" | "license" | "support" | "localData";

// ---------- export ----------

/** A permission for one export to the chosen folder. */
export interface ExportDirectory {
  capabilityId: string;
  displayName: string;
}

export interface ExportPreflight {
  contract: string;
  ready: boolean;
  totalAssets: number;
  totalFiles: number;
  totalBytes: number;
  requiredBytes: number;
  /** Null when it can't be told. */
  availableBytes: number | null;
  missing: (Omit<ExportedItem, "status"> & { error: string; errorCode: string })[];
  /** Whether something has the wanted name. */
  collision: boolean;
  conflictPolicy: string;
  overwriteNeedsConfirmation: boolean;
  skippedByConflict: boolean;
  desiredOutputName: string;
  outputName: string;
  /** How many files go with the older export that this one replaces, and the names of the first. */
  replaced?: { count: number; names: string[] };
  error?: string;
  errorCode?: string;
}

/** A progress record while the status is "running", afterwards the receipt. */
export interface ExportReceipt {
  contract: string;
  runId: string;
  status: "running" | "completed" | "partial" | "failed" | "cancelled" | "empty" | "skipped";
  scope: string;
  scopeLabel: string;
  outputName: string;
  totalAssets: number;
  totalFiles: number;
  totalBytes: number;
  exportedFiles: number;
  failedFiles: number;
  /** Those without any file to export; all when the export was skipped. */
  skippedAssets: number;
  copiedBytes: number;
  /** Where the export lies, once it does. */
  destination: string | null;
  /** While files are copied, only the first ones that failed. */
  items: ExportedItem[];
  manifest: string | null;
  /** What is being copied. */
  currentAsset?: string;
  currentFile?: string;
  error?: string;
  errorCode?: string;
  /** Only of product packages. */
  progressMode?: "indeterminate-compression" | "complete";
  sourceTotalFiles?: number;
  sourceTotalBytes?: number;
}

export interface ExportedItem {
  assetId: string;
  assetName: string;
  fileName: string;
  status: "exported" | "failed" | "skipped";
  outputRelativePath?: string;
  error?: string;
  errorCode?: string;
  reason?: string;
}

/** An export that couldn't begin, or was broken off. */
export interface FailedExport {
  contract: string;
  runId: string | null;
  status: "failed";
  errorCode: string;
  error: string;
}

// ---------- watched folders ----------

/** What the page gets to see of a watched folder: not where it lies. */
export interface WatchFolder {
  /** Names the folder in every operation. */
  id: string;
  displayName: string;
  /** Null until the first import has told which collection it used. */
  collectionId: string | null;
  paused: boolean;
  status: "watching" | "settling" | "importing" | "paused" | "error";
  lastRunId: string | null;
  lastImportedAt: string | null;
  lastError: string | null;
  createdAt: string;
}

// ---------- plug-ins and extensions ----------

export interface BrowserExtension {
  id: string;
  name: string;
  version: string;
  description: string;
  path: string;
}

export type ExtensionInstallation = { ok: true; name: string; version: string } | { ok: false; error?: string };

export interface PluginToolCall {
  callId: string;
  toolName: string;
  args: unknown;
  nonce: string;
}

/** What went wrong in a plug-in's tool. */
export interface PluginToolError {
  message: string;
  code: string | null;
  statusCode: number | null;
}

export interface PluginJob {
  jobId: string;
  type: string;
  payload: unknown;
}
