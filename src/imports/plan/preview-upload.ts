import { translate } from "../../shell/i18n.ts";
import { isProductPackFile } from "../chosen-files.ts";
import { dialogState, takeTurn } from "../dialog/dialog-state.ts";
import { dropPreparedImports, holdTickets } from "../dialog/held-tickets.ts";
import { markUploadReady, readUploadForm, showUploadStatus } from "../dialog/upload-pane.ts";
import { productPackImportLimit } from "../productpack-import.ts";
import { executeUploadImport } from "../runs/upload-run.ts";
import { duplicatesAmongFiles } from "./duplicate-candidates.ts";
import { aggregateImportPreflights, IMPORT_PREFLIGHT_VERSION } from "./import-plan-view.ts";
import { runPlan, showImportPreflight } from "./plan-page.ts";
import {
  failedSource,
  previewFiles,
  previewInTurn,
  previewProductPack,
  reportFailedPreview,
  type SourcePreview,
  ticketsOf,
} from "./source-previews.ts";

/**
 * Shows what importing the chosen files would do. An automatic preview is left out when there is nothing to decide:
 * the import then begins at once.
 */
export async function previewUploadImport(isAutomatic = false): Promise<void> {
  const files = dialogState.uploadFiles;
  if (files.length === 0) return;
  const isCurrent = takeTurn();
  markUploadReady(true);
  showUploadStatus(translate("importPreflight.preparing"));
  dropPreparedImports();
  const previews = await previewChosen(files, isCurrent);
  if (dialogState.uploadFiles === files) markUploadReady(); // also when the dialog was closed: the selection stays
  if (!isCurrent() || !previews) return;

  holdTickets(ticketsOf(previews));
  showUploadStatus("");
  if (isAutomatic && needsNoReview(previews, files)) await runPlan(executeUploadImport);
  else showUploadPlan(previews);
}

/** Null when the files can't be looked at, which the user has been told, or when nobody waits for them any more. */
async function previewChosen(files: readonly File[], isCurrent: () => boolean): Promise<SourcePreview[] | null> {
  const productPacks = files.filter(isProductPackFile);
  const others = files.filter((file) => !isProductPackFile(file));
  const tooLarge = productPacks.find(({ size }) => size > productPackImportLimit);
  if (tooLarge) return [failedSource(tooLarge.name)];
  const collectionId = dialogState.target?.id ?? null;
  const options = { mode: "attach" as const, ...readUploadForm(), collectionId };
  const steps = [
    ...(others.length > 0 ? [() => previewFiles(others, options)] : []),
    ...productPacks.map((file) => () => previewProductPack(file)),
  ];
  try {
    return await previewInTurn(steps, isCurrent);
  } catch (error) {
    if (isCurrent()) reportFailedPreview(error, showUploadStatus);
    return null;
  }
}

function showUploadPlan(previews: readonly SourcePreview[]): void {
  const view = aggregateImportPreflights(
    previews.map(({ preflight }) => preflight),
    dialogState.target,
  );
  showImportPreflight(view, {
    mode: "upload",
    confirm: executeUploadImport,
    duplicates: duplicatesAmongFiles(previews, dialogState.uploadFiles),
    warnings: previews.flatMap(({ warnings }) => warnings ?? []),
  });
}

/** True for new files only, checked by the desktop and with room on the disk. */
function needsNoReview(previews: readonly SourcePreview[], files: readonly File[]): boolean {
  const [only] = previews;
  if (previews.length !== 1 || !only?.ticketId || files.some(isProductPackFile)) return false;
  const { preflightVersion, readOnly, status } = only.preflight;
  if (preflightVersion !== IMPORT_PREFLIGHT_VERSION || !readOnly || status !== "ready") return false;
  const { totals, storage, risks, items, ...view } = aggregateImportPreflights([only.preflight], null);
  return (
    view.status === "ready" &&
    storage.enoughSpace === true &&
    risks.length === 0 &&
    totals.files === files.length &&
    totals.create > 0 &&
    totals.reused + totals.review + totals.failed === 0 &&
    items.length > 0 &&
    items.every(({ decision }) => decision === "create")
  );
}
