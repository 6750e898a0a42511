/*
 * Joins the parts of a product's card and keeps them in step. The shared state is product:
 * takeOver sets it from a stored asset, gives the record to the editing parts and the whole
 * product to the others, then reads the linked assets and shows the contents again. Edits, dropped
 * files and linked assets are written through changes, and onStored brings the stored asset back
 * in. show has to come before the other actions, and stop ends the card.
 */
import type { ReadinessTarget } from "../../../common/product/readiness.ts";
import { registerExportGate } from "../../detail/export/export-gate.ts";
import { exportProductPackToComputer } from "../../detail/export/product-pack-export.ts";
import { takeDroppedFiles } from "../../detail/files/dropped-files.ts";
import { importLocalFiles } from "../../imports/local-import.ts";
import { askBeforeLeaving } from "../../imports/runs/leaving-page.ts";
import { openAsset } from "../../library/open-asset.ts";
import type { AppContext } from "../../shell/app-context.ts";
import type { Asset } from "../../shell/assets/library-records.ts";
import { el } from "../../shell/element.ts";
import { currentLanguage, type TextKey, translate, translateKey } from "../../shell/i18n.ts";
import { createLateAnswerGuard } from "../../shell/late-answers.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { isShown } from "../../shell/overlays/visibility.ts";
import { showToast } from "../../shell/toast.ts";
import { createCardChanges } from "../editing/card-changes.ts";
import { createCardSaving, SAVES } from "../editing/card-saving.ts";
import { createFieldForm } from "../editing/field-form.ts";
import { createPictureRoles } from "../editing/picture-roles.ts";
import { createVariantMatrix } from "../editing/variant-matrix.ts";
import { readLinkedAssets } from "../linked-assets.ts";
import { type Product, toProduct } from "../product.ts";
import { createCardHeader } from "./card-header.ts";
import { createCardTabs } from "./card-tabs.ts";
import { createChannelCheck } from "./channel-check.ts";
import { createFileList } from "./file-list.ts";
import { showFixTarget } from "./fix-target.ts";
import { createOverview } from "./overview.ts";
import { createPictureGrid } from "./picture-grid.ts";
import { createPreviewArea } from "./preview-area.ts";

export type CardApp = Pick<AppContext, "fetchModels" | "openDetail" | "openDetailById">;

/** Everything about one product: to look at, to edit and to export. */
export function createProductCard(productId: string, app: CardApp) {
  // Unset until the first takeOver. show and takeOver allow for that with "?."; refresh, goTo's
  // callers and the export buttons count on it being set.
  let product: Product;
  let isStopped = false;
  const linkReadings = createLateAnswerGuard();

  // These functions name saving, a const declared further down. That works because they read it
  // only on a click; a part that called one while being created would throw.
  const saveButtons = {
    fields: createButton(SAVES.fields.label, () => void saving.save("fields")),
    media: createButton(SAVES.media.label, () => void saving.save("media")),
    variants: createButton(SAVES.variants.label, () => void saving.save("variants")),
  };
  const header = createCardHeader(createExportButton());
  const overview = createOverview((action) => void mend(action));
  const preview = createPreviewArea();
  const pictures = createPictureGrid(preview.choose);
  // Wrapped in a function for the same reason: saving doesn't exist yet when the parts receive
  // this.
  const noteEdits = () => saving.noteEdits();
  const roles = createPictureRoles(saveButtons.media, noteEdits);
  const form = createFieldForm(saveButtons.fields, noteEdits);
  const variants = createVariantMatrix(saveButtons.variants, noteEdits);
  const channels = createChannelCheck({
    productId,
    exportButton: createExportButton(),
    onFix: ({ target }) => goTo(target),
  });
  const files = createFileList({
    // There is one preview element for two tabs. before() moves it out of the assets tab, and the
    // tab callback below brings it back.
    onPreview(file) {
      files.root.before(preview.root);
      preview.choose(file);
    },
    onOpenAsset: ({ id }) => void openAsset(id, app),
  });
  const contents = {
    overview: [overview.root],
    assets: [preview.root, ...pictures.parts, roles.root],
    data: [form.root, variants.root],
    channels: channels.parts,
    files: [files.root],
  };
  const tabs = createCardTabs(productId, contents, (tab) => {
    if (tab === "assets") pictures.grid.before(preview.root); // a file may have taken it away
  });
  const root = el("article", { id: "_qv-product-card", "data-asset-id": productId }, header.root, ...tabs.parts);

  const changes = createCardChanges(app, onStored);
  const saving = createCardSaving({
    parts: { fields: form.part, media: roles.part, variants: variants.part },
    buttons: saveButtons,
    write: changes.write,
    showUnsaved: header.showUnsaved,
    goTo,
  });
  const removeExportGate = registerExportGate(mayExport);
  // Files can be dropped on either of these two tabs, with the same result.
  for (const pane of [tabs.panes.assets, tabs.panes.files]) takeDroppedFiles(pane, (dropped) => void addFiles(dropped));
  // language is read once, here, since labels such as those of the buttons are translated while
  // the card is built and don't follow a later change.
  return {
    root,
    productId,
    language: currentLanguage(),
    show,
    refresh,
    openTabs: tabs.open,
    hasUnsaved: saving.hasUnsaved,
    isSaving: saving.isSaving,
    isOutdated: changes.isOutdated,
    stop,
  };

  /** Shows the product as it is stored, unless that would take away what is being edited. */
  function show(asset: Asset): void {
    if (!saving.hasUnsaved() && asset.version !== product?.asset.version) takeOver(asset);
  }

  /** Shows what was changed elsewhere. The library may still have an older record than the card. */
  function refresh(asset: Asset): void {
    // A missing version counts as 0. With version 5 on the card, a library record of version 4 or
    // 5 is ignored, and one of version 6 goes on to show, which still refuses it while there are
    // unsaved edits.
    if (!saving.isSaving() && (asset.version ?? 0) > (product.asset.version ?? 0)) show(asset);
  }

  /** Parts that are being edited keep what was typed. */
  function takeOver(asset: Asset): void {
    changes.buildOn(asset);
    // The linked assets known so far are carried over, so the file list doesn't lose their rows
    // while they are read again.
    product = toProduct({ ...asset }, product?.linkedAssets ?? []); // the library's own record is written into
    // These three get the record only here. They are not shown again when linked assets arrive, as
    // the parts in showContents are.
    for (const part of [form, variants, channels]) part.show(product.record);
    showContents();
    void showLinkedAssets();
  }

  async function showLinkedAssets(): Promise<void> {
    // The question is registered before the wait and checked after it: when two readings overlap,
    // the late answer of the older one must not replace the newer.
    const counts = linkReadings.ask();
    const linkedAssets = await readLinkedAssets(productId);
    if (isStopped || !counts()) return;
    // Uses the asset that product holds after the wait, which may be a newer one than at the
    // start.
    product = toProduct(product.asset, linkedAssets);
    showContents();
  }

  function showContents(): void {
    for (const part of [header, overview, preview, pictures, roles, files]) part.show(product);
    // Kept apart from variants.show because the images on offer depend on the whole product, and
    // so change when linked assets arrive.
    variants.offerImages(product);
  }

  function onStored(asset: Asset | null): void {
    if (isStopped) return;
    // Calls takeOver and not show: after one part has been saved, another may still have unsaved
    // edits, and show would then refuse the stored asset.
    if (asset) takeOver(asset);
    if (isShown(root)) app.openDetail(productId); // the rest of the panel shows the product, too
  }

  /** Makes assets of files, which belong to the product from then on. */
  async function addFiles(dropped: File[]): Promise<void> {
    // Held over both the import and the write, so that leaving the page in between, with files
    // imported but not yet linked, is asked about first.
    const mayLeavePage = askBeforeLeaving();
    const imported = await importLocalFiles(dropped, { mode: "separate" }).catch(() => null);
    // A failed import gives null, and so an empty set. The set also merges an id that is in both
    // lists, and the next line drops the product itself, so it can't be linked to itself: ids [a]
    // and reusedIds [a, productId] leave [a].
    const assetIds = new Set(imported && [...imported.ids, ...imported.reusedIds]);
    const linkedAssetIds = [...assetIds].filter((id) => id !== productId);
    // With no id left nothing is written, and the null answer leads to the failure message below.
    const answer = linkedAssetIds.length > 0 ? await changes.write({ linkedAssetIds }) : null;
    mayLeavePage();
    if (answer?.outcome !== "done") {
      showToast(translate("productPreview.addAssetFailedToast"), "error");
      return;
    }
    showToast(translate("productPreview.addedAssetsToast", linkedAssetIds.length), "success");
  }

  /** Does what the overview offers for something that is missing. */
  async function mend(action: string): Promise<void> {
    // Apart from the two picture actions, an action is the name of a field, as "sku" is.
    // "logistics" stands for several fields, and the weight is the one opened.
    if (action !== "main_image" && action !== "image_count") {
      goTo({ kind: "field", field: action === "logistics" ? "weightG" : action });
      return;
    }
    tabs.select("assets");
    // If the roles part can choose a main picture, the choice is saved at once. Otherwise the user
    // is led to the pictures with a hint to add one.
    if (action === "main_image" && roles.chooseMainPicture()) {
      await saving.save("media");
      return;
    }
    pictures.grid.scrollIntoView({ block: "center" });
    const hint = action === "main_image" ? "addImageHint" : "addMoreImagesHint";
    showToast(translate(`productPreview.readiness.${hint}`), "error");
  }

  function goTo(target: ReadinessTarget): void {
    const tab = target.kind === "media" ? "assets" : "data";
    // The tab is opened before the target is looked up and focused, because an element that isn't
    // displayed can't take the focus. If the target isn't found, the tab's button is highlighted
    // instead.
    tabs.select(tab);
    showFixTarget(findTarget(target), tabs.buttons[tab]);
  }

  function findTarget(target: ReadinessTarget): HTMLElement | null {
    if (target.kind === "variant") return variants.reveal(target);
    if (target.kind === "field") return form.inputOf(target.field);
    // For the main image this is the first select of the roles part, or null when there is none;
    // other media targets lead to the grid.
    return target.field === "main_image" ? roles.root.querySelector("select") : pictures.grid;
  }

  async function mayExport(asset: Asset): Promise<boolean> {
    // The gate is asked about other assets too, and this card has no say in those.
    if (asset.id !== productId) return true;
    // Unsaved edits come first: whoever declines here isn't bothered with the channel check.
    if (saving.hasUnsaved() && !(await confirmDialog(translate("productPreview.unsavedExportConfirm")))) return false;
    const decision = await channels.askBeforeExport();
    if (decision === "export") return true;
    // A decision other than "export" carries the place to mend. Without any decision the export
    // just ends.
    if (decision) goTo(decision.target);
    return false;
  }

  // Called twice, as an element can sit in only one place and both the header and the channel
  // check need a button. product is read on the click, so the asset exported is the current one.
  function createExportButton(): HTMLButtonElement {
    return createButton("productPreview.exportProductPack", () => void exportProductPackToComputer(product.asset));
  }

  function stop(): void {
    // Set first, because readings and writes under way can't be called back; showLinkedAssets and
    // onStored look at it when they finish.
    isStopped = true;
    removeExportGate();
    for (const part of [saving, preview, variants, channels]) part.stop();
    root.remove();
  }
}

function createButton(label: TextKey, onClick: () => void): HTMLButtonElement {
  const button = el("button", { type: "button", className: "btn btn-small" }, translateKey(label));
  button.addEventListener("click", onClick);
  return button;
}
