import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { dialogState } from "../dialog/dialog-state.ts";

/** Folders are imported by one run at a time; true, with a notice, while there is one. */
export function refuseSecondRun(): boolean {
  if (dialogState.isRunning) showToast(translate("importUi.folderImportAlreadyRunning"), "error");
  return dialogState.isRunning;
}
