import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { byId, setHidden } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { isShown } from "../../shell/overlays/visibility.ts";
import { showToast } from "../../shell/toast.ts";
import { bindNewProjectDialog } from "../collections/new-project.ts";
import { markCardSelected } from "../grid/asset-card.ts";
import { isListThere, waitForList } from "./awaited-list.ts";
import { hideMovePopup, initMovePopup } from "./move-popup.ts";
import { initSelectionSummary, syncRightPanelToSelection } from "./selection-summary.ts";

let app: Pick<
  AppContext,
  | "getSelectedIds"
  | "getSortedFiltered"
  | "getCollections"
  | "getActiveView"
  | "getTrashModels"
  | "getCurrentModelId"
  | "isRpOpen"
  | "fetchModels"
  | "openBatchEdit"
  | "openDetailById"
  | "closeRightPanel"
  | "deselect"
> = standBy;

export function initSelection(given: typeof app): void {
  app = given;
  initSelectionSummary(app);
  initMovePopup(app);
  bindNewProjectDialog(app);
  byId("batch-tag-btn")?.addEventListener("click", () => {
    if (app.getSelectedIds().size > 0) app.openBatchEdit();
  });
  byId("batch-delete-btn")?.addEventListener("click", () => void deleteSelected());
  byId("batch-cancel-btn")?.addEventListener("click", clearSelection);
  byId("selection-summary-close")?.addEventListener("click", clearSelection);
  onLanguageChanged(updateBatchBar);
}

export function toggleSelection(id: string): void {
  const selected = app.getSelectedIds();
  if (!selected.delete(id)) selected.add(id);
  updateBatchBar();
}

export function clearSelection(): void {
  app.getSelectedIds().clear();
  updateBatchBar();
}

/** For after a request: what was selected since stays. */
export function deselect(ids: readonly string[]): void {
  for (const id of ids) app.getSelectedIds().delete(id);
  updateBatchBar();
}

/** Selects all that is listed and nothing else, or nothing when all of it is selected: what the button says. */
export async function toggleSelectAll(): Promise<void> {
  const selected = app.getSelectedIds();
  const wasAllSelected = isAllSelected();
  selected.clear(); // what was selected elsewhere is out of sight, and "Delete" would take it too
  if (!wasAllSelected && !isListThere()) {
    updateBatchBar();
    const isThere = await waitForList(app);
    if (!isThere || selected.size > 0) return; // the user has gone on meanwhile
  }
  if (!wasAllSelected) for (const { id } of app.getSortedFiltered()) selected.add(id);
  updateBatchBar();
}

function isAllSelected(): boolean {
  const selected = app.getSelectedIds();
  const listed = app.getSortedFiltered();
  return listed.length > 0 && listed.every(({ id }) => selected.has(id));
}

/** Brings the cards, the batch bar and the right panel in line with the selection; whoever changes it calls this. */
export function updateBatchBar(): void {
  const selected = app.getSelectedIds();
  const isSelecting = selected.size > 0;
  const focused = document.activeElement;
  const selectedCard = document.querySelector<HTMLElement>("#card-grid .asset-card.selected");
  for (const card of document.querySelectorAll<HTMLElement>("#card-grid .asset-card")) {
    markCardSelected(card, selected.has(card.dataset.id ?? ""));
  }
  for (const id of ["library-head", "card-grid"]) byId(id)?.classList.toggle("selecting", isSelecting);
  const count = byId("batch-count");
  setHidden("batch-bar", !isSelecting);
  if (count && isSelecting) count.textContent = translate("selection.selectedCount", selected.size);
  if (!isSelecting) hideMovePopup();
  showSelectAllState();
  syncRightPanelToSelection();
  // Whoever ends the selection with the keyboard goes on among the cards.
  if (focused && !isShown(focused)) selectedCard?.focus({ preventScroll: true });
}

function showSelectAllState(): void {
  const button = byId("select-all-btn");
  if (!button) return;
  const isAll = isAllSelected();
  const listed = app.getSortedFiltered().length;
  button.classList.toggle("active", isAll);
  if (isAll) button.textContent = translate("folderView.deselectAll");
  else if (app.getSelectedIds().size > 0) button.textContent = translate("selection.selectAllCount", listed);
  else button.textContent = translate("folderView.selectAll");
}

async function deleteSelected(): Promise<void> {
  const selected = app.getSelectedIds();
  if (selected.size === 0) return;
  const isTrash = app.getActiveView().type === "trash";
  const ids = selectedOnThisSide(isTrash);
  if (ids.length === 0) {
    showToast(translate(isTrash ? "noneSelectedInTrash" : "allSelectedInTrash"), "warning");
    return;
  }
  const question = translate(isTrash ? "confirmPurgeSelected" : "confirmDeleteModels", ids.length);
  const title = translate(isTrash ? "permDeleteTitle" : "deleteModelTitle");
  if (!(await confirmDialog(question, { title, confirmText: title, danger: true }))) return;
  try {
    await apiClient.post("/api/batch", { action: isTrash ? "purge" : "delete", ids });
  } catch (error) {
    showToast(translate("selection.deleteFailedPrefix") + failureReason(error), "error");
    return;
  }
  const isShown = ids.some((id) => selected.has(id) || id === app.getCurrentModelId());
  if (isShown) app.closeRightPanel(); // else it shows what was opened since
  deselect(ids);
  await app.fetchModels();
}

/** What was selected in the trash can't be moved there, nor what was selected elsewhere be purged: it stays selected. */
function selectedOnThisSide(isTrash: boolean): string[] {
  const trashedIds = new Set(app.getTrashModels().map(({ id }) => id));
  return [...app.getSelectedIds()].filter((id) => trashedIds.has(id) === isTrash);
}
