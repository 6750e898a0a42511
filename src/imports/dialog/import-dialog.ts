import { byId, setHidden } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { hideBrowserViewForDialog } from "../../shell/overlays/browser-workspace-visibility.ts";
import { createPageDialog } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import type { TargetProject } from "../dropped-items.ts";
import { dialogState, endTurns, type ImportMode, takeTurn } from "./dialog-state.ts";
import { forgetFolderReceipt, markFolderReview, showEagleNotice } from "./folder-pane.ts";
import { dropPreparedImports } from "./held-tickets.ts";

const FIRST_CONTROLS: Record<ImportMode, string> = { upload: "upload-area", folder: "import-folder-input" };

let dialog: ReturnType<typeof createPageDialog> | null = null;

export function initImportDialog(): void {
  const overlay = byId("modal-overlay");
  if (!overlay) return;
  dialog = createPageDialog(overlay, { onClose: leaveDialog });
  byId("import-close-btn")?.addEventListener("click", closeImportModal);
  for (const id of ["upload-cancel-btn", "import-folder-cancel-btn"]) {
    byId(id)?.addEventListener("click", requestCloseImportModal);
  }
}

/** Opens the dialog; false when it can't be shown, or when it was closed or opened anew meanwhile. */
export async function openModal(mode: ImportMode = "upload", target: TargetProject | null = null): Promise<boolean> {
  const isWanted = takeTurn();
  if (!(await hideBrowserViewForDialog()) || !isWanted()) return false;
  dialogState.target = target?.id ? target : null;
  showImportMode(mode);
  dialog?.open(byId(FIRST_CONTROLS[mode]));
  return true;
}

export function isImportModalOpen(): boolean {
  return dialog?.isOpen() ?? false;
}

/** Closes the dialog. Whatever is being imported goes on, and the progress under the library tells of it. */
export function closeImportModal(): void {
  endTurns(); // also when it is only about to open
  dialog?.close();
}

/** "Cancel": ends the import of folders that the pane shows, and closes the dialog. */
function requestCloseImportModal(): void {
  if (dialogState.isRunning && dialogState.mode === "folder") {
    if (!dialogState.stop) {
      showToast(translate("settings.importInProgress"), "error");
      return;
    }
    void dialogState.stop();
  }
  closeImportModal();
}

/** Shows the pane of a mode in the place of the other one and of the plan. */
export function showImportMode(mode: ImportMode): void {
  dialogState.mode = mode;
  dialogState.plan = null;
  if (!dialogState.isRunning) markFolderReview("ready"); // nobody waits any more for what was being looked at
  showPane(`import-${mode}-pane`);
  for (const tab of importTabs()) {
    const isSelected = tab.dataset.importTab === mode;
    tab.classList.toggle("active", isSelected);
    tab.setAttribute("aria-selected", String(isSelected));
  }
}

export function showPlanPane(): void {
  showPane("import-preflight-pane");
}

/** Goes back from the plan. */
export function leavePreflight(mode: ImportMode): void {
  showImportMode(mode);
  importTabs()
    .find((tab) => tab.dataset.importTab === mode)
    ?.focus();
}

function importTabs(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>("#import-tabs [data-import-tab]")];
}

function showPane(id: string): void {
  for (const pane of document.querySelectorAll<HTMLElement>("#modal-box > .import-pane")) pane.hidden = pane.id !== id;
  setHidden("modal-head", id === "import-preflight-pane");
}

function leaveDialog(): void {
  endTurns();
  dropPreparedImports();
  Object.assign(dialogState, { retryOfRunId: null, target: null, expectedSource: "auto" });
  showImportMode("upload");
  showEagleNotice(null);
  if (!dialogState.isRunning) forgetFolderReceipt();
  if (document.activeElement === document.body) byId("add-btn")?.focus();
}
