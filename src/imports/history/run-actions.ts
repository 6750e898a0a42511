import { apiClient } from "../../shell/api.ts";
import { byId, el } from "../../shell/element.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { disableDuring } from "../../shell/overlays/page-dialog.ts";
import { showToast } from "../../shell/toast.ts";
import { executeLocalImport, prepareLocalImport } from "../desktop-tickets.ts";
import { encodeFiles } from "../file-contents.ts";
import { library } from "../library-access.ts";
import { askBeforeLeaving } from "../runs/leaving-page.ts";
import { closeImportHistory, getOpenRun, loadImportHistory, openImportRunDetail } from "./import-history.ts";
import type { RunAction } from "./run-detail.ts";
import type { ImportRun } from "./run-texts.ts";

/** How the source of a run is chosen again, by the way it once came; the import then completes that run. */
type RetryWays = Readonly<Record<string, (runId: string) => Promise<void>>>;

interface UndoAnswer {
  /** The assets that are in the trash now. */
  undone: string[];
  /** Those that have been worked on since the import, and stay. */
  conflicts: unknown[];
}

const NOTICE_MS = 9000;

export function bindRunActions(retryWays: RetryWays): void {
  const picker = byId<HTMLInputElement>("import-retry-file-input");
  const actions: Record<RunAction, (run: ImportRun) => Promise<void>> = {
    back: loadImportHistory,
    diagnostics: exportDiagnostics,
    undo: undoImport,
    retry: (run) => retryImport(run, retryWays, picker),
  };
  byId("import-run-detail")?.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest<HTMLButtonElement>("[data-action]");
    const run = getOpenRun();
    if (button && run) void disableDuring(button, () => actions[button.dataset.action as RunAction](run));
  });
  picker?.addEventListener("change", () => void retryImportRunFiles([...(picker.files ?? [])]));
}

async function exportDiagnostics({ runId }: ImportRun): Promise<void> {
  const link = el("a", {
    href: `/api/import-runs/${encodeURIComponent(runId)}/diagnostics?download=1&format=zip`,
    download: `plivora-import-${runId}-diagnostics.zip`,
  });
  document.body.append(link);
  link.click();
  link.remove();
  showToast(translate("importReceipt.diagnosticsStarted"), "success");
}

async function undoImport({ runId }: ImportRun): Promise<void> {
  const isAccepted = await confirmDialog(translate("importReceipt.undoConfirmBody"), {
    title: translate("importReceipt.undoConfirmTitle"),
    confirmText: translate("importReceipt.undo"),
    danger: true,
  });
  if (!isAccepted) return;
  try {
    const path = `/api/import-runs/${encodeURIComponent(runId)}/undo`;
    const { undone, conflicts } = await apiClient.post<UndoAnswer>(path, { confirm: true });
    await library.fetchModels();
    if (conflicts.length > 0) {
      showToast(translate("importReceipt.undoPartial", undone.length, conflicts.length), "error", NOTICE_MS);
    } else {
      showToast(translate("importReceipt.undoSuccess", undone.length), "success");
    }
    if (getOpenRun()?.runId === runId) await openImportRunDetail(runId);
  } catch (error) {
    showToast(translate("importReceipt.undoFailed", failureReason(error)), "error");
  }
}

async function retryImport(run: ImportRun, ways: RetryWays, picker: HTMLInputElement | null): Promise<void> {
  const { runId, entrypoint = "" } = run;
  if (entrypoint === "file-upload" && picker) {
    picker.value = "";
    picker.click();
  } else if (Object.hasOwn(ways, entrypoint)) {
    closeImportHistory();
    await ways[entrypoint]!(runId);
  } else {
    showToast(translate("importReceipt.retryReconnect"), "error");
  }
}

/** Imports the newly chosen files in the place of those that an earlier upload failed with. */
async function retryImportRunFiles(files: File[]): Promise<void> {
  const run = getOpenRun();
  if (!run || files.length === 0) return;
  const leave = askBeforeLeaving();
  try {
    await sendAgain(run, files);
    showToast(translate("importReceipt.retryStarted"), "success");
    await loadImportHistory();
  } catch (error) {
    showToast(translate("importReceipt.retryFailed", failureReason(error)), "error");
  } finally {
    leave();
    const picker = byId<HTMLInputElement>("import-retry-file-input");
    if (picker) picker.value = "";
  }
}

async function sendAgain({ runId, operation, collectionId, targetAssetId }: ImportRun, files: File[]): Promise<void> {
  const mode = operation === "attach" ? "attach" : "separate";
  const ticket = await prepareLocalImport(files, { mode, collectionId: collectionId ?? null });
  if (ticket) {
    await executeLocalImport(ticket.ticketId, { retryOfRunId: runId });
    return;
  }
  const executionInput = {
    mode,
    source: "local",
    ...(targetAssetId && { modelId: targetAssetId }),
    ...(collectionId && { collectionId }),
    files: await encodeFiles(files),
  };
  await apiClient.post(`/api/import-runs/${encodeURIComponent(runId)}/retry`, { executionInput });
}
