import type {
  AppVersion,
  AssetFileReference,
  BrowserExtension,
  BrowserOperations,
  BrowserWorkspaceMessage,
  DesktopAnswer,
  DownloadProgress,
  DownloadRetry,
  ExportDirectory,
  ExportPreflight,
  ExportReceipt,
  ExtensionInstallation,
  FailedDownload,
  FailedExport,
  FinishedDownload,
  ImportExecutionContext,
  LegalDocument,
  LocalFileImportOptions,
  LocalFileImportProgress,
  LocalFileImportResult,
  MenuFile,
  PluginJob,
  PluginToolCall,
  PluginToolError,
  PreparedLocalFileImport,
  PreparedProductPackImport,
  ProductPackImportOptions,
  ProductPackImportProgress,
  Slicer,
  UpdateCheck,
  UpdaterState,
  WatchFolder,
} from "../../common/desktop-records.ts";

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
  extends EmbeddedBrowser,
    LocalFileImport,
    ProductPackImport,
    FilesAndSlicers,
    Updates,
    ExportToComputer,
    WatchFolders,
    PluginsAndPickers {
  readonly isDesktop: true;
  /** The file's place on disk; empty for a file that has none. */
  getPathForFile(file: File): string;
  /** The same for many at once, which takes no longer than for one. */
  getPathsForFiles(files: readonly File[]): string[];
}

type Unsubscribe = () => void;

interface EmbeddedBrowser {
  browserWorkspace: {
    command<Operation extends keyof BrowserOperations>(
      operation: Operation,
      payload?: BrowserOperations[Operation]["payload"],
    ): Promise<BrowserOperations[Operation]["answer"] & { windowEpoch: number }>;
    subscribe(callback: (message: BrowserWorkspaceMessage) => void): Unsubscribe;
  };
  onDlProgress(callback: (progress: DownloadProgress) => void): Unsubscribe;
  onFileDownloaded(callback: (download: FinishedDownload) => void): Unsubscribe;
  onFileDownloadFailed(callback: (download: FailedDownload) => void): Unsubscribe;
  retryDownloadImport(downloadId: string): Promise<DownloadRetry>;
}

interface LocalFileImport {
  prepareLocalFileImport(files: readonly File[], options: LocalFileImportOptions): Promise<PreparedLocalFileImport>;
  executeLocalFileImport(ticketId: string, context?: ImportExecutionContext): Promise<LocalFileImportResult>;
  /** Takes the operation's id while it prepares, afterwards the ticket's. */
  cancelLocalFileImport(id: string): Promise<DesktopAnswer & { phase?: string }>;
  onLocalFileImportProgress(callback: (progress: LocalFileImportProgress) => void): Unsubscribe;
  /** Adds a file that lies on a disk to an asset, and answers what `/api/models/:id/upload` does. */
  uploadAssetFile<Answer>(assetId: string, file: File): Promise<Answer>;
}

interface ProductPackImport {
  prepareProductPackImport(file: File, options: ProductPackImportOptions): Promise<PreparedProductPackImport>;
  executeProductPackImport(ticketId: string, context?: ImportExecutionContext): Promise<unknown>;
  cancelProductPackImport(id: string): Promise<DesktopAnswer & { phase?: string }>;
  onProductPackImportProgress(callback: (progress: ProductPackImportProgress) => void): Unsubscribe;
}

interface FilesAndSlicers {
  detectSlicers(): Promise<Slicer[]>;
  openInSlicer(target: string | AssetFileReference): Promise<DesktopAnswer>;
  openWithSlicer(slicerExe: string, target: string | AssetFileReference): Promise<DesktopAnswer>;
  /** Answers nothing when all went well. */
  showItemInFolder(target: string | AssetFileReference): Promise<DesktopAnswer | undefined>;
  popupFileMenu(file: MenuFile): Promise<DesktopAnswer | undefined>;
  /** The user has chosen to split the file that the menu was opened for. */
  onSplit3mf(callback: (assetId: string) => void): Unsubscribe;
  startDrag(folder: string | null, localName: string): void;
  startDragFile(filePath: string): void;
  /** Extracts the entry, "archive path::entry name", and starts to drag it at once. */
  dragZipSync(entryAddress: string): string | null;
}

interface Updates {
  getAppVersion(): Promise<AppVersion>;
  getUpdaterState(): Promise<UpdaterState>;
  checkForUpdates(): Promise<UpdateCheck>;
  /** Can't be stopped. */
  onUpdaterStatus(callback: (state: UpdaterState) => void): void;
  /** Both answer an error text, empty when all went well. */
  openLicenses(): Promise<string>;
  openLegalDocument(documentId: LegalDocument): Promise<string>;
}

interface ExportToComputer {
  /** Null when cancelled. */
  chooseExportDirectory(): Promise<ExportDirectory | null>;
  preflightExportToComputer(payload: { capabilityId: string; request: unknown }): Promise<ExportPreflight>;
  startExportToComputer(payload: {
    runId: string;
    capabilityId: string;
    request: unknown;
  }): Promise<ExportReceipt | FailedExport>;
  cancelExportToComputer(runId: string): Promise<DesktopAnswer>;
  showExportInFolder(runId: string): Promise<DesktopAnswer>;
  onExportToComputerProgress(callback: (progress: ExportReceipt | FailedExport) => void): Unsubscribe;
}

interface WatchFolders {
  listWatchFolders(): Promise<WatchFolder[]>;
  /** Lets the user choose a folder; null when cancelled. */
  addWatchFolder(): Promise<WatchFolder | null>;
  setWatchFolderPaused(id: string, paused: boolean): Promise<WatchFolder | null>;
  removeWatchFolder(id: string): Promise<{ removed: boolean }>;
  onWatchFoldersChanged(callback: (folders: WatchFolder[]) => void): Unsubscribe;
}

interface PluginsAndPickers {
  /** The pickers answer a path, or nothing when cancelled. */
  showFolderDialog(): Promise<string | null>;
  showPluginDialog(): Promise<string | null>;
  showRelinkFolderDialog(): Promise<string | null>;
  showMultiFolderDialog(): Promise<string[]>;
  listExtensions(): Promise<BrowserExtension[]>;
  loadExtension(path: string): Promise<DesktopAnswer>;
  installExtension(sourcePath: string): Promise<ExtensionInstallation>;
  uninstallExtension(id: string): Promise<DesktopAnswer>;
  /** Neither this nor the next can be stopped. */
  onInvokePluginTool(callback: (call: PluginToolCall) => void): void;
  onRunPluginJob(callback: (job: PluginJob) => void): void;
  postPluginToolResult(
    callId: string,
    result: unknown,
    error: PluginToolError | string | null,
    nonce: string,
  ): Promise<{ ok: boolean }>;
  postPluginJobDone(jobId: string, result: unknown, error?: string | null): Promise<{ ok: boolean }>;
}
