import type { AppContext } from "../shell/app-context.ts";
import { byId } from "../shell/element.ts";
import { translate } from "../shell/i18n.ts";
import { followPreparations } from "./desktop-tickets.ts";
import { chooseImportFolders, hasFolderPicker, showFolderProgress } from "./dialog/folder-pane.ts";
import { showUploadStatus } from "./dialog/upload-pane.ts";
import { installDropOverlay } from "./drop-overlay.ts";

/** Lets files be dropped on the library, folders be chosen, and the desktop say how far it has copied them. */
export function initImportUI(app: Pick<AppContext, "getActiveView" | "getCollections">): void {
  installDropOverlay(app);
  const browse = byId("import-folder-browse-btn");
  if (browse) browse.hidden = !hasFolderPicker();
  browse?.addEventListener("click", () => void chooseImportFolders());
  followPreparations((percent) => {
    const text = `${translate("importPreflight.preparing")} ${percent}%`;
    if (byId("import-upload-pane")?.hidden) showFolderProgress(text);
    else showUploadStatus(text);
  });
}
