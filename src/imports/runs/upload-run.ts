import type { ImportExecutionContext } from "../../../common/desktop-records.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { isProductPackFile } from "../chosen-files.ts";
import { runProductPackTicket } from "../desktop-tickets.ts";
import { dialogState, takeTurn } from "../dialog/dialog-state.ts";
import { cancelTickets, takeTickets, useTicket } from "../dialog/held-tickets.ts";
import { closeImportModal } from "../dialog/import-dialog.ts";
import { forgetUploadFiles, markUploadReady, readUploadForm, showUploadStatus } from "../dialog/upload-pane.ts";
import { openImportHistory } from "../history/import-history.ts";
import { library } from "../library-access.ts";
import { importByTicket, importLocalFiles, type LocalImportResult } from "../local-import.ts";
import { decisionsForFile } from "../plan/duplicate-decisions.ts";
import { importProductPackFiles, productPackErrorMessage } from "../productpack-import.ts";
import { askBeforeLeaving } from "./leaving-page.ts";

const NOTICE_MS = 7000;

interface UploadOutcome {
  productPacks: { ok: number; failed: number };
  /** Of the other files, if there were any. */
  files: LocalImportResult | null;
}

/**
 * Imports the chosen files. Closing the dialog doesn't stop that: the files are on their way, and what became of them
 * is said all the same.
 */
export async function executeUploadImport(): Promise<void> {
  const files = dialogState.uploadFiles;
  const isCurrent = takeTurn();
  const leave = askBeforeLeaving();
  markUploadReady(true);
  showUploadStatus(translate("importUi.importingFilesHint", files.length));
  let nextStep = "";
  try {
    const outcome = await importChosen(files);
    if (!reportOutcome(outcome, files)) {
      const { failure } = outcome.files ?? {};
      if (failure) nextStep = translate("importUi.executionFailedNextStep", failure);
      return;
    }
    if (dialogState.uploadFiles === files) forgetUploadFiles();
    if (isCurrent()) closeImportModal();
    await library.fetchModels();
    if (outcome.files?.review) await openImportHistory();
  } finally {
    leave();
    if (dialogState.uploadFiles === files) {
      markUploadReady();
      showUploadStatus(nextStep);
    }
  }
}

async function importChosen(files: readonly File[]): Promise<UploadOutcome> {
  const { target, duplicateDecisions, retryOfRunId } = dialogState;
  const collectionId = target?.id ?? null;
  const form = readUploadForm();
  const tickets = takeTickets();
  const optionsFor = (file: File) => ({
    duplicateDecisions: decisionsForFile(duplicateDecisions, files.indexOf(file)),
    retryOfRunId,
  });
  const outcome: UploadOutcome = { productPacks: { ok: 0, failed: 0 }, files: null };
  try {
    for (const file of files.filter(isProductPackFile)) {
      const ticket = useTicket(tickets, file);
      const { ok, failed } = ticket
        ? await importPreparedPack(ticket.id, optionsFor(file))
        : await importProductPackFiles([file], { collectionId, ...optionsFor(file) });
      outcome.productPacks.ok += ok;
      outcome.productPacks.failed += failed;
    }
    const others = files.filter((file) => !isProductPackFile(file));
    const [first] = others;
    if (first) {
      const ticket = useTicket(tickets, first);
      outcome.files = ticket
        ? await importByTicket(ticket.id, optionsFor(first))
        : await importLocalFiles(others, { mode: "attach", ...form, collectionId, ...optionsFor(first) });
    }
    return outcome;
  } finally {
    cancelTickets(tickets);
  }
}

async function importPreparedPack(
  ticketId: string,
  context: ImportExecutionContext,
): Promise<UploadOutcome["productPacks"]> {
  try {
    await runProductPackTicket(ticketId, context);
    return { ok: 1, failed: 0 };
  } catch (error) {
    showToast(productPackErrorMessage(error), "error");
    return { ok: 0, failed: 1 };
  }
}

/** Says what didn't go as it might be expected. False when the selection is to stay, for another try. */
function reportOutcome({ productPacks, files }: UploadOutcome, chosen: readonly File[]): boolean {
  if (!files) return productPacks.ok > 0;
  const { ok, duplicate, review, failed, pending } = files;
  const fileCount = chosen.filter((file) => !isProductPackFile(file)).length;
  if (failed > 0) showToast(translate("settings.importFailed"), "error");
  else if (pending) showToast(translate("settings.queuedImport", "", fileCount), "info", NOTICE_MS);
  else if (review > 0) showToast(translate("settings.importReceiptReview", review), "warning", NOTICE_MS);
  else if (duplicate > 0 && ok === 0) showToast(translate("importUi.allFilesDuplicate", fileCount), "info", NOTICE_MS);
  return failed === 0;
}
