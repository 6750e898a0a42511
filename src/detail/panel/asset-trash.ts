import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { showToast } from "../../shell/toast.ts";

let app: Pick<AppContext, "fetchModels" | "getSelectedIds"> = standBy;

export function initAssetTrash(given: typeof app): void {
  app = given;
}

/** Moves an asset to the trash if the user agrees; answers whether it lies there. Rejects when the server refuses. */
export async function askToTrash(id: string, name: string): Promise<boolean> {
  const title = translate("deleteModelTitle");
  const question = translate("confirmDeleteModelWithFiles", name);
  if (!(await confirmDialog(question, { title, confirmText: title, danger: true }))) return false;
  await apiClient.delete(`/api/models/${encodeURIComponent(id)}`);
  app.getSelectedIds().delete(id);
  return true;
}

/** For cards and menus; the panel goes on showing the asset if it is open. */
export async function deleteModel(id: string, name: string): Promise<void> {
  try {
    if (!(await askToTrash(id, name))) return;
  } catch (error) {
    showToast(errorMessage(error), "error");
    return;
  }
  await app.fetchModels();
}

declare global {
  interface Window {
    deleteModel?: typeof deleteModel;
  }
}
window.deleteModel = deleteModel;
