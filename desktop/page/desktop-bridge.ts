/**
 * Makes the desktop process known to the application's page as `window.desktopBridge`. What the desktop process doesn't
 * answer is missing there, so the page asks for a member before it uses it.
 */
{
  type RequestChannel = import("../channels.d.ts").RequestChannel;
  type OneWayChannel = import("../channels.d.ts").OneWayChannel;
  type SyncChannel = import("../channels.d.ts").SyncChannel;
  type PageMessage = import("../channels.d.ts").PageMessage;
  type Callback = (data: unknown) => void;
  type ChosenFile = import("../../common/desktop-records.ts").ChosenFile;

  const { pathsForFiles, publish } = desktopToolkit;

  publish("desktopBridge", {
    isDesktop: true,
    getPathForFile: (file: File) => pathsForFiles([file])[0],
    getPathsForFiles: (files: Iterable<File>) => pathsForFiles([...files]),

    // Each part has the channel that tells whether the desktop process has it.
    ...part("browser-workspace", {
      browserWorkspace: {
        command: (operation: unknown, payload: unknown = {}) => request("browser-workspace")(operation, payload),
        subscribe: subscription("browser-workspace-state"),
      },
    }),

    ...part("prepare-local-file-import", {
      prepareLocalFileImport: (files: Iterable<File>, options: object) =>
        request("prepare-local-file-import")({ ...options, files: fileEntries([...files]) }),
      executeLocalFileImport: execution("execute-local-file-import"),
      cancelLocalFileImport: request("cancel-local-file-import"),
      onLocalFileImportProgress: subscription("local-file-import-progress"),
    }),

    ...part("prepare-productpack-import", {
      prepareProductPackImport: (file: File, options: object) =>
        request("prepare-productpack-import")({ ...options, file: fileEntries([file])[0] }),
      executeProductPackImport: execution("execute-productpack-import"),
      cancelProductPackImport: request("cancel-productpack-import"),
      onProductPackImportProgress: subscription("productpack-import-progress"),
    }),

    ...part("upload-asset-file", {
      uploadAssetFile: (assetId: string, file: File) => request("upload-asset-file")(assetId, fileEntries([file])[0]),
    }),

    ...part("retry-download-import", {
      onFileDownloaded: subscription("file-downloaded"),
      onFileDownloadFailed: subscription("file-download-failed"),
      onDlProgress: subscription("dl-progress"),
      retryDownloadImport: request("retry-download-import"),
    }),

    ...part("open-in-slicer", {
      openInSlicer: request("open-in-slicer"),
      detectSlicers: request("detect-slicers"),
      openWithSlicer: (slicerExe: string, filePath: unknown) => request("open-with-slicer")({ slicerExe, filePath }),
      showItemInFolder: request("show-item-in-folder"),
      popupFileMenu: request("popup-file-menu"),
      onSplit3mf: subscription("trigger-split-3mf"),
    }),

    // Files can't be dragged out of every desktop window.
    ...part("ondragstart", {
      startDrag: (folder: unknown, localName: unknown) => tell("ondragstart", { folder, localName }),
      startDragFile: (filePath: unknown) => tell("start-drag-file", filePath),
      dragZipSync: (entryAddress: unknown) => requestSync("drag-zip-sync", entryAddress),
    }),

    ...part("get-app-version", {
      getAppVersion: request("get-app-version"),
      getUpdaterState: request("get-updater-state"),
      checkForUpdates: request("check-for-updates"),
      onUpdaterStatus: endlessSubscription("updater-status"),
    }),
    ...part("open-licenses", {
      openLicenses: request("open-licenses"),
      openLegalDocument: request("open-legal-document"),
    }),

    ...part("choose-export-directory", {
      chooseExportDirectory: request("choose-export-directory"),
      preflightExportToComputer: request("preflight-export-to-computer"),
      startExportToComputer: request("start-export-to-computer"),
      cancelExportToComputer: request("cancel-export-to-computer"),
      showExportInFolder: request("show-export-in-folder"),
      onExportToComputerProgress: subscription("export-to-computer-progress"),
    }),

    ...part("watch-folders-list", {
      listWatchFolders: request("watch-folders-list"),
      addWatchFolder: request("watch-folder-add"),
      setWatchFolderPaused: request("watch-folder-pause"),
      removeWatchFolder: request("watch-folder-remove"),
      onWatchFoldersChanged: subscription("watch-folders-changed"),
    }),

    ...part("list-extensions", {
      listExtensions: request("list-extensions"),
      loadExtension: request("load-extension"),
      installExtension: request("install-extension"),
      uninstallExtension: request("uninstall-extension"),
    }),
    ...part("show-folder-dialog", { showFolderDialog: request("show-folder-dialog") }),
    ...part("show-plugin-dialog", { showPluginDialog: request("show-plugin-dialog") }),
    ...part("show-multi-folder-dialog", { showMultiFolderDialog: request("show-multi-folder-dialog") }),
    ...part("show-relink-folder-dialog", { showRelinkFolderDialog: request("show-relink-folder-dialog") }),

    ...part("plugin-tool-result", {
      onInvokePluginTool: endlessSubscription("invoke-plugin-tool"),
      postPluginToolResult: (callId: unknown, result: unknown, error: unknown, nonce: unknown) =>
        request("plugin-tool-result")({ callId, result, error, nonce }),
      onRunPluginJob: endlessSubscription("run-plugin-job"),
      postPluginJobDone: (jobId: unknown, result: unknown, error: unknown) =>
        request("plugin-job-done")({ jobId, result, error }),
    }),
  });

  function part(channel: RequestChannel | OneWayChannel, members: object): object {
    return desktopToolkit.handles(channel) ? members : {};
  }

  function request(channel: RequestChannel) {
    return (...args: unknown[]) => desktopToolkit.request(channel, ...args);
  }

  function execution(channel: RequestChannel) {
    return (ticketId: unknown, executionContext: unknown = {}) => request(channel)(ticketId, executionContext);
  }

  function tell(channel: OneWayChannel, ...args: unknown[]): void {
    desktopToolkit.tell(channel, ...args);
  }

  function requestSync(channel: SyncChannel, ...args: unknown[]): unknown {
    return desktopToolkit.requestSync(channel, ...args);
  }

  function subscription(message: PageMessage) {
    return (callback: Callback) => desktopToolkit.subscribe(message, callback);
  }

  /** For listeners that live as long as the page. */
  function endlessSubscription(message: PageMessage) {
    return (callback: Callback) => {
      desktopToolkit.subscribe(message, callback);
    };
  }

  function fileEntries(files: File[]): ChosenFile[] {
    const paths = pathsForFiles(files);
    return files.map(({ name, size }, index) => ({
      path: paths[index] ?? "",
      name: String(name ?? ""),
      size: Number(size) || 0,
    }));
  }
}
