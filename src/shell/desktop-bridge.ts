/**
 * The desktop process as the page sees it. The object exists only in the desktop window; in a paired browser every
 * caller takes its other way. Methods that begin with `on` call back with each message and give the way to stop that.
 */
export function desktopBridge(): DesktopBridge | null {
  return window.desktopBridge ?? null;
}

/**
 * Whether to offer what only a desktop can do. A browser offers it too, and then says where it works; a desktop that
 * lacks it has nothing to say.
 */
export function isOfferedHere(member: keyof DesktopBridge): boolean {
  const bridge = desktopBridge();
  return !bridge || Boolean(bridge[member]);
}

declare global {
  interface Window {
    desktopBridge?: DesktopBridge;
  }
}

export interface DesktopBridge
  extends BrowserDownloads,
    LocalFileImport,
    ProductPackImport,
    FilesAndSlicers,
    Updates,
    ExportToComputer,
    WatchFolders,
    PluginsAndPickers {
  readonly isDesktop: true;
  browserWorkspace: BrowserWorkspace;
  /** The file's place on disk; empty for a file that has none. */
  getPathForFile(file: File): string;
}

type Unsubscribe = () => void;
type DesktopAnswer = { ok: true } | { ok: false; error?: string; code?: string };
/** A downloaded file of an asset: the page never names a path. */
interface AssetFileReference {
  assetId: string;
  localName: string;
}

// ---------- the embedded browser ----------

interface BrowserWorkspace {
  command<Operation extends keyof BrowserOperations>(
    operation: Operation,
    payload?: BrowserOperations[Operation]["payload"],
  ): Promise<BrowserOperations[Operation]["answer"] & { windowEpoch: number }>;
  subscribe(callback: (message: BrowserWorkspaceMessage) => void): Unsubscribe;
}

interface TabId {
  id: string;
}
type NoFields = Record<string, never>;

interface BrowserOperations {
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

type BrowserWorkspaceMessage = { windowEpoch: number } & (
  | BrowserTabState
  | { type: "layout-needed" }
  | { type: "shortcut"; id: string; action: "new" | "close" | "refresh" | "back" | "fwd" | "address" }
  | {
      type: "resource-notice";
      id: string;
      generation: number;
      reason: "RESOURCE_DENIED" | "SITE_VERIFICATION_REQUIRED";
    }
);

interface BrowserTabState {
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

interface BrowserDownloads {
  onDlProgress(callback: (progress: DownloadProgress) => void): Unsubscribe;
  onFileDownloaded(callback: (download: FinishedDownload) => void): Unsubscribe;
  onFileDownloadFailed(callback: (download: FailedDownload) => void): Unsubscribe;
  retryDownloadImport(
    downloadId: string,
  ): Promise<{ success: true; id: string; reused: boolean } | { success: false; code: string; retryable?: boolean }>;
}

interface DownloadProgress {
  downloadId: string;
  filename: string;
  /** -1 when the size isn't known. */
  pct: number;
  done: boolean;
  status: "downloading" | "importing" | "imported" | "failed" | "cancelled";
}

interface FinishedDownload {
  downloadId: string;
  filename: string;
  /** The asset's id. */
  id: string | null;
  reused: boolean;
  inboxStatus: string | null;
}

interface FailedDownload {
  downloadId: string;
  filename: string;
  retryable: boolean;
  reason: "download_cancelled" | "download_interrupted" | "browser_import_failed" | "download_file_missing";
}

// ---------- imports ----------

/** What an import that runs in the desktop process hands on to the server. */
export interface ImportExecutionContext {
  duplicateDecisions?: unknown;
  retryOfRunId?: string | null;
  compositeRunId?: string | null;
  compositeSourceRef?: string | null;
}

interface LocalFileImport {
  prepareLocalFileImport(
    files: readonly File[],
    options: {
      mode?: "attach" | "separate";
      name?: string;
      tags?: string[];
      collectionId?: string | null;
      operationId: string;
    },
  ): Promise<{ ticketId: string; preflight: unknown; sourceCount: number }>;
  executeLocalFileImport(ticketId: string, context?: ImportExecutionContext): Promise<LocalFileImportResult>;
  /** Takes the operation's id while it prepares, afterwards the ticket's. */
  cancelLocalFileImport(id: string): Promise<DesktopAnswer & { phase?: string }>;
  onLocalFileImportProgress(callback: (progress: LocalFileImportProgress) => void): Unsubscribe;
}

export interface LocalFileImportResult {
  /** Counts of files by outcome. */
  ok: number;
  duplicate: number;
  review: number;
  failed: number;
  ignored: number;
  cancelled: boolean;
  pending?: boolean;
  firstId: string | null;
  importedIds: string[];
  jobId: string;
  taskId: string | null;
  receipt: unknown;
}

interface LocalFileImportProgress {
  operationId: string;
  phase: "copying" | "ready";
  filename: string;
  bytes: number;
  totalBytes: number;
  files: number;
  totalFiles: number;
  percent: number;
}

interface ProductPackImport {
  prepareProductPackImport(
    file: File,
    options: { collectionId?: string | null; operationId: string },
  ): Promise<{
    ticketId: string;
    preflight: unknown;
    package: unknown;
    compatibility: unknown;
    targetCollection: unknown;
  }>;
  executeProductPackImport(ticketId: string, context?: ImportExecutionContext): Promise<unknown>;
  cancelProductPackImport(id: string): Promise<DesktopAnswer & { phase?: string }>;
  onProductPackImportProgress(
    callback: (progress: { operationId: string; filename: string; phase?: string; percent?: number }) => void,
  ): Unsubscribe;
}

// ---------- files and slicers ----------

export interface Slicer {
  name: string;
  exe: string;
}

interface FilesAndSlicers {
  detectSlicers(): Promise<Slicer[]>;
  openInSlicer(target: string | AssetFileReference): Promise<DesktopAnswer>;
  openWithSlicer(slicerExe: string, target: string | AssetFileReference): Promise<DesktopAnswer>;
  /** Answers nothing when all went well. */
  showItemInFolder(target: string | AssetFileReference): Promise<{ ok: false; error: string } | undefined>;
  popupFileMenu(file: {
    archivePath?: string;
    localName?: string | null;
    folder?: string | null;
    is3mf: boolean;
    modelId: string;
  }): Promise<{ ok: false; error: string } | undefined>;
  /** The user has chosen to split the file that the menu was opened for. */
  onSplit3mf(callback: (assetId: string) => void): Unsubscribe;
  startDrag(folder: string | null, localName: string): void;
  startDragFile(filePath: string): void;
  /** Extracts the entry, "archive path::entry name", and starts to drag it at once. */
  dragZipSync(entryAddress: string): string | null;
}

// ---------- version and updates ----------

interface Updates {
  getAppVersion(): Promise<AppVersion>;
  getUpdaterState(): Promise<UpdaterState>;
  checkForUpdates(): Promise<{ ok: true } | { ok: false; reason: string; error?: string; state?: UpdaterState }>;
  /** Can't be stopped. */
  onUpdaterStatus(callback: (state: UpdaterState) => void): void;
  /** Both answer an error text, empty when all went well. */
  openLicenses(): Promise<string>;
  openLegalDocument(documentId: "privacy" | "license" | "support" | "localData"): Promise<string>;
}

interface AppVersion {
  version: string;
  buildId: string | null;
  sourceSha256: string | null;
  frontendSha256: string | null;
  isPackaged: boolean;
  updateFeedUrl: string;
}

interface UpdaterState {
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

// ---------- export ----------

interface ExportToComputer {
  /** A permission for one export to the chosen folder; null when cancelled. */
  chooseExportDirectory(): Promise<{ capabilityId: string; displayName: string } | null>;
  preflightExportToComputer(payload: { capabilityId: string; request: unknown }): Promise<ExportPreflight>;
  startExportToComputer(payload: { runId: string; capabilityId: string; request: unknown }): Promise<ExportReceipt>;
  cancelExportToComputer(runId: string): Promise<DesktopAnswer>;
  showExportInFolder(runId: string): Promise<DesktopAnswer>;
  onExportToComputerProgress(callback: (progress: ExportReceipt) => void): Unsubscribe;
}

export interface ExportPreflight {
  contract: string;
  ready: boolean;
  totalAssets: number;
  totalFiles: number;
  totalBytes: number;
  requiredBytes: number;
  availableBytes: number;
  missing: unknown[];
  collision: boolean;
  conflictPolicy: string;
  overwriteNeedsConfirmation: boolean;
  skippedByConflict: boolean;
  desiredOutputName: string;
  outputName: string;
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
  skippedAssets: number;
  copiedBytes: number;
  currentAsset: string | null;
  currentFile: string | null;
  destination: string | null;
  items: ExportedItem[];
  manifest: unknown;
  error: string | null;
  errorCode: string | null;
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
}

// ---------- watched folders ----------

interface WatchFolders {
  listWatchFolders(): Promise<WatchFolder[]>;
  /** Lets the user choose a folder; null when cancelled. */
  addWatchFolder(): Promise<WatchFolder | null>;
  setWatchFolderPaused(id: string, paused: boolean): Promise<WatchFolder | null>;
  removeWatchFolder(id: string): Promise<{ removed: boolean }>;
  onWatchFoldersChanged(callback: (folders: WatchFolder[]) => void): Unsubscribe;
}

export interface WatchFolder {
  id: string;
  displayName: string;
  collectionId: string | null;
  paused: boolean;
  status: "watching" | "settling" | "importing" | "paused" | "error";
  lastRunId: string | null;
  lastImportedAt: string | null;
  lastError: string | null;
  createdAt: string;
}

// ---------- plug-ins, extensions and pickers ----------

interface PluginsAndPickers {
  /** The pickers answer a path, or nothing when cancelled. */
  showFolderDialog(): Promise<string | null>;
  showPluginDialog(): Promise<string | null>;
  showRelinkFolderDialog(): Promise<string | null>;
  showMultiFolderDialog(): Promise<string[]>;
  listExtensions(): Promise<BrowserExtension[]>;
  loadExtension(path: string): Promise<DesktopAnswer>;
  installExtension(sourcePath: string): Promise<DesktopAnswer>;
  uninstallExtension(id: string): Promise<DesktopAnswer>;
  /** Neither this nor the next can be stopped. */
  onInvokePluginTool(
    callback: (call: { callId: string; toolName: string; args: unknown; nonce: string }) => void,
  ): void;
  onRunPluginJob(callback: (job: { jobId: string; type: string; payload: unknown }) => void): void;
  postPluginToolResult(
    callId: string,
    result: unknown,
    error: string | null | undefined,
    nonce: string,
  ): Promise<{ ok: boolean }>;
  postPluginJobDone(jobId: string, result: unknown, error?: string | null): Promise<{ ok: boolean }>;
}

interface BrowserExtension {
  id: string;
  name: string;
  version: string;
  description: string;
  path: string;
}
