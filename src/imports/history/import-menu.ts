import { byId } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { closePopup, focusFirstControl, openPopup } from "../../shell/overlays/popup.ts";
import { chooseFilesToImport, chooseFolderToImport, showClipboardPrompt } from "../modal.ts";
import { openWatchFolders } from "../watch-folders.ts";
import { initImportHistory, openImportHistory } from "./import-history.ts";
import { bindRunActions } from "./run-actions.ts";

/** What the entries of the Add menu do, by their `data-import`. */
const MENU_ACTIONS: Readonly<Record<string, () => Promise<void>>> = {
  files: () => chooseFilesToImport("files"),
  folder: () => chooseFolderToImport("folder"),
  productpack: () => chooseFilesToImport("productpack"),
  eagle: migrateEagleLibrary,
  clipboard: showClipboardPrompt,
  watch: openWatchFolders,
  history: openImportHistory,
};

/** Binds the Add button with its menu, and the history of imports. */
export function initImportMenu(): void {
  initImportHistory();
  bindRunActions({
    "folder-scan": (runId) => chooseFolderToImport("folder", runId),
    "eagle-library": (runId) => chooseFolderToImport("eagle", runId),
    productpack: (runId) => chooseFilesToImport("productpack", runId),
  });
  const opener = byId("add-btn");
  const menu = byId("import-menu");
  if (!opener || !menu) return;
  opener.addEventListener("click", (event) => {
    event.stopPropagation();
    if (menu.hidden) open();
    else closePopup(menu);
  });
  opener.addEventListener("keydown", (event) => {
    if (event.key !== "ArrowDown" || !menu.hidden) return;
    event.preventDefault();
    open();
  });
  menu.addEventListener("keydown", ({ key }) => {
    const items = menu.querySelectorAll<HTMLElement>('[role="menuitem"]');
    if (key === "Home") items[0]?.focus();
    if (key === "End") items[items.length - 1]?.focus();
  });
  menu.addEventListener("click", ({ target }) => {
    const item = (target as Element).closest<HTMLElement>("[data-import]");
    if (!item) return;
    closePopup(menu);
    void MENU_ACTIONS[item.dataset.import!]?.();
  });

  function open() {
    openPopup(menu!, { opener });
    focusFirstControl(menu!);
  }
}

async function migrateEagleLibrary(): Promise<void> {
  const isAccepted = await confirmDialog(translate("eagleMigration.experimentalBody"), {
    title: translate("eagleMigration.experimentalTitle"),
    confirmText: translate("eagleMigration.experimentalContinue"),
    cancelText: translate("common.cancel"),
  });
  if (isAccepted) await chooseFolderToImport("eagle");
}
