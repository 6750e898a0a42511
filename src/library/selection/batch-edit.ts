import { apiClient } from "../../shell/api.ts";
import { type AppContext, standBy } from "../../shell/app-context.ts";
import { errorMessage } from "../../shell/display-values.ts";
import { byId, setText } from "../../shell/element.ts";
import { translate } from "../../shell/i18n.ts";
import { createPageDialog, disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { colorSwatches } from "../marks/color-row.ts";
import { createStarRow } from "../marks/star-row.ts";
import { createTagListField } from "./tag-list-field.ts";

/** What the assets get; whatever stays undefined keeps each asset's own. */
interface ChosenMarks {
  rating?: number;
  /** Null takes the colour off. */
  color?: string | null;
}

let app: Pick<AppContext, "getSelectedIds" | "fetchModels" | "deselect"> = standBy;
let dialog: ReturnType<typeof createPageDialog> | null = null;
let addedTags: ReturnType<typeof createTagListField> | null = null;
let removedTags: ReturnType<typeof createTagListField> | null = null;
let chosen: ChosenMarks = {};

/** Binds the dialog that changes all selected assets at once. */
export function initBatchEdit(given: typeof app): void {
  app = given;
  const overlay = byId("batch-edit-overlay");
  const apply = byId<HTMLButtonElement>("batch-edit-apply");
  if (!overlay || !apply) return;
  dialog = createPageDialog(overlay, { asksBeforeLeaving: true });
  addedTags = createTagListField({ input: "batch-add-tag-input", chips: "batch-add-tag-chips" }, "add");
  removedTags = createTagListField({ input: "batch-remove-tag-input", chips: "batch-remove-tag-chips" }, "remove");
  byId("batch-edit-cancel")?.addEventListener("click", closeBatchEdit);
  apply.addEventListener("click", () => void applyBatchEdit());
}

export function openBatchEdit(): void {
  chosen = {};
  addedTags?.clear();
  removedTags?.clear();
  const notes = notesField();
  if (notes) notes.value = "";
  setText("batch-edit-count", translate("batchEdit.modelsCount", app.getSelectedIds().size));
  drawStars();
  drawSwatches();
  dialog?.open(byId("batch-add-tag-input"));
}

export function closeBatchEdit(): void {
  dialog?.close();
}

/** Sends what was chosen. After a failure everything stays as it is, for another try. */
export async function applyBatchEdit(): Promise<void> {
  const apply = byId<HTMLButtonElement>("batch-edit-apply");
  if (!apply || apply.disabled) return; // notes would be appended twice
  const changes = chosenChanges();
  if (!changes) {
    closeBatchEdit();
    return;
  }
  const ids = [...app.getSelectedIds()];
  const edited = chosen;
  try {
    let count = 0;
    await disableDuring(apply, async () => {
      ({ count } = await apiClient.post<{ count: number }>("/api/batch", { action: "edit", ids, ...changes }));
    });
    showToast(translate("batchEdit.updatedCount", count));
  } catch (error) {
    showToast(translate("batchEdit.operationFailedPrefix") + errorMessage(error));
    apply.focus(); // it lost the focus while it was disabled
    return;
  }
  // Meanwhile the dialog may have been closed and opened for other assets.
  if (edited === chosen) {
    closeBatchEdit();
    app.deselect(ids);
  }
  await app.fetchModels();
}

/** The body's fields; null when nothing would change. */
function chosenChanges() {
  const addTags = addedTags?.getTags() ?? [];
  const removeTags = removedTags?.getTags() ?? [];
  const appendNotes = notesField()?.value.trim();
  const marks = {
    ...(chosen.rating !== undefined && { setRating: chosen.rating }),
    ...(chosen.color !== undefined && { setColorLabel: chosen.color }),
    ...(appendNotes && { appendNotes }),
  };
  const isEmpty = addTags.length + removeTags.length + Object.keys(marks).length === 0;
  return isEmpty ? null : { addTags, removeTags, ...marks };
}

function drawStars(): void {
  const { stars, show } = createStarRow((rating) => {
    chosen.rating = rating === chosen.rating ? undefined : rating;
    show(chosen.rating ?? null);
  });
  show(null);
  byId("batch-edit-rating-stars")?.replaceChildren(...stars);
}

function drawSwatches(): void {
  const swatches = colorSwatches((color) => {
    chosen.color = color === chosen.color ? undefined : color;
    markChosen();
  });
  markChosen();
  byId("batch-edit-color-row")?.replaceChildren(...swatches.map(({ button }) => button));

  function markChosen(): void {
    for (const { key, button } of swatches) {
      button.classList.toggle("active", key === chosen.color);
      button.setAttribute("aria-pressed", String(key === chosen.color));
    }
  }
}

function notesField(): HTMLTextAreaElement | null {
  return byId<HTMLTextAreaElement>("batch-edit-notes");
}

declare global {
  interface Window {
    openBatchEdit?: typeof openBatchEdit;
    closeBatchEdit?: typeof closeBatchEdit;
    applyBatchEdit?: typeof applyBatchEdit;
    batchTagInputAdd?: () => void;
    batchTagInputRemove?: () => void;
  }
}
Object.assign(window, {
  openBatchEdit,
  closeBatchEdit,
  applyBatchEdit,
  batchTagInputAdd: () => addedTags?.takeIn(),
  batchTagInputRemove: () => removedTags?.takeIn(),
});
