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
    window.addEventListener("beforeunload", keepPageForChanges);
  });
  cancel.addEventListener("click", () => finish());
  save.addEventListener("click", () => void saveChanges());
  return bar;

  /** Another preview takes the place of this one without a word to it. */
  function keepPageForChanges(event: BeforeUnloadEvent): void {
    if (bar.isConnected && editing.read() !== former) event.preventDefault();
  }

  function finish(saved?: string): void {
    window.removeEventListener("beforeunload", keepPageForChanges);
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
      if (isChanged) showToast(translate("viewer.changedMeanwhile"), "error", 8000);
      else showToast(translate("viewer.saveFailedPrefix") + failureReason(error), "error");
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
