import { apiClient } from "../shell/api.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { reportFailure } from "../shell/failure-reason.ts";
import { translate } from "../shell/i18n.ts";
import { confirmDialog } from "../shell/overlays/dialogs.ts";
import { showToast } from "../shell/toast.ts";

let app: Pick<
  AppContext,
  "fetchModels" | "getTrashLength" | "getTrashModels" | "getSelectedIds" | "getCurrentModelId" | "closeRightPanel"
> = standBy;

export function initTrash(given: typeof app): void {
  app = given;
}

export async function restoreFromTrash(id: string): Promise<void> {
  await apiClient.post(`/api/trash/${encodeURIComponent(id)}/restore`);
  app.getSelectedIds().delete(id); // what is selected here is about to be deleted for good
  await app.fetchModels();
}

export async function purgeFromTrash(id: string, name: string): Promise<void> {
  const title = translate("permDeleteTitle");
  if (!(await confirmDialog(translate("confirmPurge", name), { title, confirmText: title, danger: true }))) return;
  try {
    await apiClient.delete(`/api/trash/${encodeURIComponent(id)}`);
    app.getSelectedIds().delete(id);
    if (app.getCurrentModelId() === id) app.closeRightPanel();
  } catch (error) {
    reportFailure(error);
  }
  await app.fetchModels();
}

export async function emptyTrash(): Promise<void> {
  const title = translate("emptyTrashTitle");
  const question = translate("confirmEmptyTrash", app.getTrashLength());
  if (!(await confirmDialog(question, { title, confirmText: title, danger: true }))) return;
  const trashed = app.getTrashModels();
  try {
    const { filesFailedToDelete } = await apiClient.delete<{ filesFailedToDelete: number }>("/api/trash");
    app.getSelectedIds().clear();
    if (trashed.some(({ id }) => id === app.getCurrentModelId())) app.closeRightPanel();
    if (filesFailedToDelete > 0) showToast(translate("trashKept", filesFailedToDelete), "warning");
  } catch (error) {
    reportFailure(error);
  }
  await app.fetchModels();
}

declare global {
  interface Window {
    restoreFromTrash?: typeof restoreFromTrash;
    purgeFromTrash?: typeof purgeFromTrash;
    emptyTrash?: typeof emptyTrash;
  }
}
Object.assign(window, { restoreFromTrash, purgeFromTrash, emptyTrash });
