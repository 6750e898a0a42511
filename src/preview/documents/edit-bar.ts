import { ApiError, apiClient } from "../../shell/api.ts";
import { el } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { icon } from "../../shell/icon-element.ts";
import { showToast } from "../../shell/toast.ts";
import type { SaveTarget } from "./document-options.ts";

export interface Editing {
  begin(): void;
  /** The whole file with the changes. */
  read(): string;
  /** Shows the file as it was saved; without that, as it was before. */
  end(saved?: string): void;
}

/** What is being edited, by file. Other previews take its place without a word to it, and it comes back with its file. */
const editedDocuments = new Map<string, { document: HTMLElement; hasChanges: () => boolean }>();

/** The document of a file as it was left, if anything was typed there that is neither saved nor cancelled. */
export function unsavedDocument(target: SaveTarget | null): HTMLElement | null {
  const edited = target && editedDocuments.get(target.relPath);
  return edited?.hasChanges() ? edited.document : null;
}

/** A bar for the lower edge of a document. Its Edit button makes room for Save and Cancel while that is edited. */
export function createEditBar({ modelId, relPath }: SaveTarget, editing: Editing): HTMLElement {
  const edit = button("btn btn-small", icon("pencil", 14), translate("viewer.editBtn"));
  const save = button("btn btn-small btn-primary", translate("viewer.saveBtn"));
  const cancel = button("btn btn-small", translate("viewer.cancelBtn"));
  const bar = el("div", { className: "edit-bar" }, edit);
  /** Tells the server what may be replaced: another program can have saved the file meanwhile. */
  let former = "";
  edit.addEventListener("click", () => {
    bar.replaceChildren(save, cancel);
    editing.begin();
    former = editing.read();
    editedDocuments.set(relPath, { document: bar.parentElement!, hasChanges });
    window.addEventListener("beforeunload", keepPageForChanges);
  });
  cancel.addEventListener("click", () => finish());
  save.addEventListener("click", () => void saveChanges());
  return bar;

  function hasChanges(): boolean {
    return editing.read() !== former;
  }

  function keepPageForChanges(event: BeforeUnloadEvent): void {
    const canBeSeen = bar.isConnected || editedDocuments.get(relPath)?.hasChanges === hasChanges;
    if (canBeSeen && hasChanges()) event.preventDefault();
  }

  function finish(saved?: string): void {
    window.removeEventListener("beforeunload", keepPageForChanges);
    editedDocuments.delete(relPath);
    editing.end(saved);
    bar.replaceChildren(edit);
    edit.focus();
  }

  /** What fails stays on the screen, to be tried again. */
  async function saveChanges(): Promise<void> {
    const content = editing.read();
    setSaving(true);
    try {
      await apiClient.put(`/api/models/${encodeURIComponent(modelId)}/file-content`, { relPath, content, former });
      setSaving(false);
      finish(content);
      showToast(translate("viewer.saveSuccessToast"), "success");
    } catch (error) {
      setSaving(false);
      const isChanged = error instanceof ApiError && error.code === "FILE_CHANGED_MEANWHILE";
      if (isChanged) {
        // Opened again, the file is read again, as the notice says; but first the user has to see what is to be copied.
        if (bar.isConnected) editedDocuments.delete(relPath);
        showToast(translate("viewer.changedMeanwhile"), "error", 8000);
      } else showToast(translate("viewer.saveFailedPrefix") + failureReason(error), "error");
    }
  }

  /** Meanwhile nothing can be typed that the file would miss. */
  function setSaving(isSaving: boolean): void {
    save.disabled = isSaving;
    save.textContent = translate(isSaving ? "viewer.savingLabel" : "viewer.saveBtn");
    if (bar.parentElement) bar.parentElement.inert = isSaving;
  }
}

function button(className: string, ...content: (HTMLElement | string)[]): HTMLButtonElement {
  return el("button", { type: "button", className }, ...content);
}
