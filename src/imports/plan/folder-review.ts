import { translate } from "../../shell/i18n.ts";
import { takeTurn } from "../dialog/dialog-state.ts";
import { chosenFolders, markFolderReview, showFolderProgress } from "../dialog/folder-pane.ts";
import { dropPreparedImports } from "../dialog/held-tickets.ts";
import { refuseSecondRun } from "../runs/one-run.ts";
import { reportFailedPreview } from "./source-previews.ts";

/** Has a plan made for the folders of the folder pane, which tells that it is under way and whether it has failed. */
export async function reviewChosenFolders(
  progress: string,
  makePlan: (folders: string[], isCurrent: () => boolean) => Promise<void>,
): Promise<void> {
  if (refuseSecondRun()) return;
  const folders = chosenFolders();
  if (folders.length === 0) {
    showFolderProgress(translate("settings.enterFolderPath"));
    return;
  }
  const isCurrent = takeTurn();
  dropPreparedImports();
  markFolderReview("busy");
  showFolderProgress(progress);
  try {
    await makePlan(folders, isCurrent);
  } catch (error) {
    if (isCurrent()) reportFailedPreview(error, showFolderProgress);
  } finally {
    if (isCurrent()) markFolderReview("ready");
  }
}
