import { compact, normalizeStringArray, numberOf } from "../../common/product/loose-values.ts";
import { openAsset } from "../library/open-asset.ts";
import { runAgentTool } from "../shell/agent-tool.ts";
import { type AppContext, standBy } from "../shell/app-context.ts";
import { byId, setText } from "../shell/element.ts";
import { currentLanguage, translate } from "../shell/i18n.ts";
import { confirmDialog } from "../shell/overlays/dialogs.ts";
import { createPageDialog, disableDuring } from "../shell/overlays/page-dialog.ts";
import { showToast } from "../shell/toast.ts";
import { describeAttributesProblem, parseAttributes } from "./editing/attributes-text.ts";

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** What the dialog begins with; all other fields are empty. */
const DEFAULTS: Readonly<Record<string, string>> = { "pp-platform": "manual", "pp-currency": "USD" };

let app: Pick<AppContext, "getSelectedIds" | "clearSelection" | "fetchModels" | "openDetailById"> = standBy;
let dialog: ReturnType<typeof createPageDialog> | undefined;

/** Binds the dialog that makes a product of the selected assets. */
export function initProductPackage(given: typeof app): void {
  app = given;
  const overlay = byId("product-package-overlay");
  if (!overlay) return;
  dialog = createPageDialog(overlay, {
    asksBeforeLeaving: true,
    mayLoseEdits: () => confirmDialog(translate("productPreview.unsavedConfirm")),
  });
  byId("batch-product-btn")?.addEventListener("click", openProductPackageModal);
  byId("pp-cancel")?.addEventListener("click", dialog.close);
  const create = byId<HTMLButtonElement>("pp-confirm");
  create?.addEventListener("click", () => void disableDuring(create, createPackage));
}

function openProductPackageModal(): void {
  for (const field of allFields()) field.value = DEFAULTS[field.id] ?? "";
  const selectedCount = app.getSelectedIds().size;
  const hint =
    selectedCount > 0
      ? translate("productPackage.willLinkCount", selectedCount)
      : translate("productPackage.noSelectionHint");
  setText("product-package-linked-hint", hint);
  const chinesePlatforms = byId<HTMLOptGroupElement>("pp-platform-group-cn");
  if (chinesePlatforms) {
    chinesePlatforms.hidden = currentLanguage() !== "zh";
    chinesePlatforms.disabled = chinesePlatforms.hidden;
  }
  dialog?.open(byId("pp-title"));
}

async function createPackage(): Promise<void> {
  // Such as "12,5" for a price, which the field hides from us: it would count as empty.
  const unreadable = allFields().find(({ validity }) => validity.badInput);
  const problem = describeAttributesProblem(textOf("pp-attributes"));
  if (unreadable) unreadable.reportValidity();
  else if (problem) {
    showToast(problem, "error");
    byId("pp-attributes")?.focus();
  } else await sendPackage();
}

async function sendPackage(): Promise<void> {
  const close = dialog?.closeLater();
  const answer = await runAgentTool<{ assetId: string; linkedCount: number }>("asset.product.create_package", {
    title: textOf("pp-title") || translate("productPreview.untitledPackage"),
    sku: textOf("pp-sku"),
    platform: textOf("pp-platform"),
    sourceUrl: textOf("pp-sourceurl"),
    metadata: describePackage(),
    linkedAssetIds: [...app.getSelectedIds()],
  });
  if (answer.outcome !== "done") {
    showToast(answer.reason || translate("productPackage.createFailed"), "error");
    return;
  }
  const { assetId, linkedCount } = answer.result;
  const isAwaited = close?.(); // else what is selected and open by now belongs to what the user does next
  if (isAwaited) app.clearSelection();
  await app.fetchModels();
  const linked = linkedCount > 0 ? translate("productPackage.linkedCountSuffix", linkedCount) : "";
  showToast(translate("productPackage.createdToast", linked));
  if (isAwaited) await openAsset(assetId, app);
}

/** Only what was filled in. */
function describePackage() {
  return compact({
    description: textOf("pp-description"),
    shopName: textOf("pp-shopname"),
    brand: textOf("pp-brand"),
    category: textOf("pp-category"),
    sourcePlatform: textOf("pp-source-platform"),
    platformIntent: [textOf("pp-platform")],
    tags: normalizeStringArray(textOf("pp-tags")),
    price: numberOf(textOf("pp-price")),
    currency: textOf("pp-currency") || DEFAULTS["pp-currency"],
    attributes: parseAttributes(textOf("pp-attributes")),
    logistics: {
      weightG: numberOf(textOf("pp-weight")),
      dimensions: textOf("pp-dimensions"),
      shipsFrom: textOf("pp-shipsfrom"),
    },
    notes: textOf("pp-notes"),
  });
}

function textOf(id: string): string {
  return byId<Field>(id)?.value.trim() ?? "";
}

function allFields(): Field[] {
  return [...(byId("product-package-overlay")?.querySelectorAll<Field>("input, select, textarea") ?? [])];
}

declare global {
  interface Window {
    openProductPackageModal?: typeof openProductPackageModal;
    closeProductPackageModal?: () => void;
  }
}
window.openProductPackageModal = openProductPackageModal;
window.closeProductPackageModal = () => dialog?.close();
