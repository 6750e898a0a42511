/** The names of the message bridge, shared by the desktop process and the script that runs in its page. */

/** The page asks and awaits the answer. */
export type RequestChannel =
  | "browser-workspace"
  | "prepare-local-file-import"
  | "execute-local-file-import"
  | "cancel-local-file-import"
  | "prepare-productpack-import"
  | "execute-productpack-import"
  | "cancel-productpack-import"
  | "upload-asset-file"
  | "retry-download-import"
  | "open-in-slicer"
  | "detect-slicers"
  | "open-with-slicer"
  | "show-item-in-folder"
  | "popup-file-menu"
  | "get-app-version"
  | "get-updater-state"
  | "check-for-updates"
  | "open-licenses"
  | "open-legal-document"
  | "choose-export-directory"
  | "preflight-export-to-computer"
  | "start-export-to-computer"
  | "cancel-export-to-computer"
  | "show-export-in-folder"
  | "watch-folders-list"
  | "watch-folder-add"
  | "watch-folder-pause"
  | "watch-folder-remove"
  | "list-extensions"
  | "load-extension"
  | "install-extension"
  | "uninstall-extension"
  | "show-folder-dialog"
  | "show-plugin-dialog"
  | "show-multi-folder-dialog"
  | "show-relink-folder-dialog"
  | "plugin-tool-result"
  | "plugin-job-done";

/** The page tells and waits for nothing. */
export type OneWayChannel = "ondragstart" | "start-drag-file";

/** The page stands still until it is answered. */
export type SyncChannel = "drag-zip-sync";

/** The desktop process tells the page: `page.send(channel, data)`. */
export type PageMessage =
  | "browser-workspace-state"
  | "local-file-import-progress"
  | "productpack-import-progress"
  | "file-downloaded"
  | "file-download-failed"
  | "dl-progress"
  | "trigger-split-3mf"
  | "updater-status"
  | "export-to-computer-progress"
  | "watch-folders-changed"
  | "invoke-plugin-tool"
  | "run-plugin-job";
