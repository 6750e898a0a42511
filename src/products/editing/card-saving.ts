import type { ProductVariantIssue } from "../../../common/product/product-variants.ts";
import type { ReadinessTarget } from "../../../common/product/readiness.ts";
import { askBeforeLeaving } from "../../imports/runs/leaving-page.ts";
import { type TextKey, translate } from "../../shell/i18n.ts";
import { disableForNow } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import type { createCardChanges } from "./card-changes.ts";
import type { EditedPart } from "./edited-part.ts";

/** The parts of a card that are saved by themselves, and what is said of that. */
export const SAVES = {
  fields: {
    label: "productPreview.saveProduct",
    saved: "productPreview.saveProductToast",
    failed: "productPreview.saveProductFailedToast",
  },
  media: {
    label: "productPreview.saveMediaRoles",
    saved: "productPreview.saveMediaRolesToast",
    failed: "productPreview.saveMediaRolesFailedToast",
  },
  variants: {
    label: "productPreview.variant.save",
    saved: "productPreview.variant.saved",
    failed: "productPreview.saveProductFailedToast",
  },
} as const satisfies Record<string, Record<string, TextKey>>;
type SaveName = keyof typeof SAVES;

interface CardSavingOptions {
  parts: Readonly<Record<SaveName, EditedPart>>;
  buttons: Readonly<Record<SaveName, HTMLButtonElement>>;
  write: ReturnType<typeof createCardChanges>["write"];
  showUnsaved: (isUnsaved: boolean) => void;
  goTo: (target: ReadinessTarget) => void;
}

const CONFLICT_SHOWN_MS = 9000;

/** Saves what was edited in a card, one part at a time, and keeps the user from losing the rest. */
export function createCardSaving({ parts, buttons, write, showUnsaved, goTo }: CardSavingOptions) {
  let isSaving = false;
  let mayLeavePage = () => {};
  return { save, noteEdits, hasUnsaved, isSaving: () => isSaving, stop: () => mayLeavePage() };

  async function save(name: SaveName): Promise<void> {
    const edit = isSaving ? null : parts[name].takeEdit();
    if (!edit) return;
    const endSaving = showSaving();
    const answer = await write(edit, edit.settle).finally(endSaving);
    const { saved, failed } = SAVES[name];
    if (answer.outcome === "done") showToast(translate(saved), "success");
    else if (answer.outcome === "outdated") {
      showToast(translate("productPreview.versionConflict"), "warning", CONFLICT_SHOWN_MS);
    } else if (answer.code === "PRODUCTPACK_VARIANTS_INVALID") showRefusedVariant(answer.detail);
    else showToast(translate(failed), "error");
  }

  function showSaving(): () => void {
    isSaving = true;
    const enable = Object.values(buttons).map(disableForNow);
    buttons.fields.textContent = translate("productPreview.saving");
    return () => {
      isSaving = false;
      for (const enableButton of enable) enableButton();
      buttons.fields.textContent = translate(SAVES.fields.label);
      noteEdits();
    };
  }

  function showRefusedVariant(detail: unknown): void {
    const [{ index, field }] = (detail as { issues: [ProductVariantIssue] }).issues;
    goTo({ kind: "variant", field, index, sku: "" });
    const variant = translate("productPreview.variant.row", index + 1);
    showToast(`${variant}: ${translate(`productPreview.variant.problem.${field}`)}`, "error");
  }

  function noteEdits(): void {
    const isUnsaved = hasUnsaved();
    showUnsaved(isUnsaved);
    mayLeavePage();
    if (isUnsaved) mayLeavePage = askBeforeLeaving();
  }

  function hasUnsaved(): boolean {
    return Object.values(parts).some((part) => part.isDirty());
  }
}
