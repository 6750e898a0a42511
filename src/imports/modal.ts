import type { AppContext } from "../shell/app-context.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { isShown } from "../shell/overlays/visibility.ts";
import { showToast } from "../shell/toast.ts";
import { withoutJunk } from "./chosen-files.ts";
import { installPaste } from "./clipboard-import.ts";
import { dialogState } from "./dialog/dialog-state.ts";
import {
  chooseImportFolders,
  enterFolders,
  hasFolderPicker,
  initFolderPane,
  setChosenFolders,
  showFolderProgress,
} from "./dialog/folder-pane.ts";
import { initImportDialog, openModal, showImportMode } from "./dialog/import-dialog.ts";
import { initUploadPane, pickUploadFiles, setUploadFiles, showUploadStatus } from "./dialog/upload-pane.ts";
import type { TargetProject } from "./dropped-items.ts";
import { initLibraryAccess } from "./library-access.ts";
import { initPlanPage } from "./plan/plan-page.ts";
import { previewFolderImport } from "./plan/preview-folders.ts";
import { previewMixedImport } from "./plan/preview-mixed.ts";
import { previewUploadImport } from "./plan/preview-upload.ts";
import { bindImportReceipt } from "./runs/import-receipt.ts";
import { refuseSecondRun } from "./runs/one-run.ts";

/** Binds the import dialog: two panes to choose what comes in, the plan, and the import itself. */
export function initModal(app: Pick<AppContext, "fetchModels" | "openDetailById">): void {
  initLibraryAccess(app);
  initImportDialog();
  initUploadPane();
  initFolderPane();
  initPlanPage();
  bindImportReceipt();
  installPaste();
  byId("upload-review-btn")?.addEventListener("click", () => void previewUploadImport());
  byId("import-folder-review-btn")?.addEventListener("click", () => void reviewFolderPane());
  byId("import-stop-btn")?.addEventListener("click", () => void dialogState.stop?.());
  byId("import-tabs")?.addEventListener("click", ({ target }) => {
    const tab = (target as Element).closest<HTMLElement>("[data-import-tab]");
    if (tab) selectTab(tab.dataset.importTab as "upload" | "folder");
  });
  byId("modal-box")?.addEventListener("keydown", pressPrimaryButton);
}

// ---------- ways in ----------

export async function startFolderImport(folderPaths: string[], target: TargetProject | null = null): Promise<void> {
  if (refuseSecondRun() || !(await openModal("folder", target))) return;
  Object.assign(dialogState, { expectedSource: "auto", mixedFiles: [] });
  enterFolders(folderPaths);
  await previewFolderImport();
}

export async function startLocalFileImport(files: readonly File[], target: TargetProject | null = null): Promise<void> {
  if (!(await openModal("upload", target))) return;
  setUploadFiles(files);
  await previewUploadImport(true);
}

export async function startMixedImport(
  files: readonly File[],
  folderPaths: string[],
  target: TargetProject | null = null,
): Promise<void> {
  if (refuseSecondRun()) return;
  if (!(await openModal("folder", target))) return;
  Object.assign(dialogState, { mixedFiles: withoutJunk(files), duplicateDecisions: {} });
  setChosenFolders(folderPaths);
  await reviewFolderPane();
}

export async function chooseFilesToImport(
  kind: "files" | "productpack" = "files",
  retryOfRunId: string | null = null,
): Promise<void> {
  if (!(await openModal("upload"))) return;
  dialogState.retryOfRunId = retryOfRunId;
  const prompt = kind === "productpack" ? "importMenu.chooseProductPackPrompt" : "importMenu.chooseFilesPrompt";
  showUploadStatus(translate(prompt));
  pickUploadFiles(kind);
}

export async function chooseFolderToImport(
  source: "folder" | "eagle" = "folder",
  retryOfRunId: string | null = null,
): Promise<void> {
  if (!(await openModal("folder")) || dialogState.isRunning) return; // the pane shows what is being imported
  Object.assign(dialogState, {
    retryOfRunId,
    grouping: "auto",
    duplicateDecisions: {},
    expectedSource: source,
    mixedFiles: [],
  });
  const prompt = source === "eagle" ? "importMenu.chooseEaglePrompt" : "importMenu.chooseFolderPrompt";
  showFolderProgress(translate(hasFolderPicker() ? prompt : "settings.enterFolderPath"));
  await chooseImportFolders();
}

export async function showClipboardPrompt(): Promise<void> {
  if (!(await openModal("upload"))) return;
  dialogState.retryOfRunId = null;
  showUploadStatus(translate("importMenu.pastePrompt"));
}

// ---------- inside the dialog ----------

function reviewFolderPane(): Promise<void> {
  return dialogState.mixedFiles.length > 0 ? previewMixedImport() : previewFolderImport();
}

function selectTab(mode: "upload" | "folder"): void {
  if (dialogState.isRunning && mode !== "folder") {
    showToast(translate("settings.importInProgress"), "error");
    return;
  }
  showImportMode(mode);
  setUploadFiles([]);
  showUploadStatus("");
}

const PRIMARY_BUTTONS = ["preflight-confirm-btn", "import-folder-review-btn", "upload-review-btn"];
/** Controls that have a use for Enter themselves. */
const USES_ENTER = "button, textarea, select, summary, a, [contenteditable]";

/** Enter means the filled button of whatever the dialog shows. */
function pressPrimaryButton(event: KeyboardEvent): void {
  if (event.key !== "Enter" || event.defaultPrevented || event.isComposing) return;
  if ((event.target as Element).closest(USES_ENTER)) return;
  const primary = PRIMARY_BUTTONS.map((id) => byId<HTMLButtonElement>(id)).find((button) => button && isShown(button));
  if (!primary || primary.disabled) return;
  event.preventDefault();
  primary.click();
}

declare global {
  interface Window {
    openModal?: typeof openModal;
  }
}
Object.assign(window, { openModal, startFolderImport, startLocalFileImport, startMixedImport });
