import { failureReason, reportFailure } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import { markFolderReview, showFolderProgress, showFolderReceipt, showStopButton } from "../dialog/folder-pane.ts";

/** Folders are imported by one run at a time; true, with a notice, while there is one. */
export function refuseSecondRun(): boolean {
  if (dialogState.isRunning) showToast(translate("importUi.folderImportAlreadyRunning"), "error");
  return dialogState.isRunning;
}

/** Gives the folder pane to a run, which tells there how far it is. */
export function beginRun(): void {
  dialogState.isRunning = true;
  markFolderReview("scanning");
  allowStop(null);
  showFolderReceipt([]);
}

export function allowStop(stop: (() => Promise<void>) | null): void {
  dialogState.stop = stop;
  showStopButton(stop ? "ready" : "hidden");
}

/** Ends a run by telling the server. When that fails, the run goes on, unless it has just ended. */
export async function stopRun(run: { isStopping: boolean }, cancel: () => Promise<unknown>): Promise<void> {
  run.isStopping = true;
  showFolderProgress(translate("settings.stopping"));
  showStopButton("stopping");
  try {
    await cancel();
  } catch {
    run.isStopping = false;
    if (!dialogState.isRunning) return;
    showStopButton("ready");
    showFolderProgress(translate("settings.cancelImportFailed"), "danger");
    showToast(translate("settings.cancelImportFailed"), "error");
  }
}

export function endRun(): void {
  dialogState.isRunning = false;
  allowStop(null);
  markFolderReview("ready");
}

export function reportFailedRun(error: unknown): void {
  showFolderProgress(failureReason(error), "danger");
  reportFailure(error);
}
