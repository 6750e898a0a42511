import { apiClient } from "../../shell/api.ts";
import { confirmDialog } from "../../shell/dialogs.ts";
import { translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import {
  chosenFolders,
  isIncrementalMode,
  markFolderReview,
  showFolderProgress,
  showFolderReceipt,
  showFolderSources,
  showStopButton,
} from "../dialog/folder-pane.ts";
import { failureReason } from "../failure-reason.ts";
import { classifyFolders, type FolderSource } from "../folder-sources.ts";
import { showImportedAssets } from "../library-access.ts";
import { FailedImportJob, followImportJob } from "./import-job.ts";
import { showImportReceipt } from "./import-receipt.ts";
import { askBeforeLeaving } from "./leaving-page.ts";
import { refuseSecondRun } from "./one-run.ts";
import { createReceiptTally, type ImportReport } from "./receipt-tally.ts";
import { untilAnswered } from "./until-answered.ts";

/** What the server says when it is asked to import a folder. */
interface ScanAnswer extends ImportReport {
  jobId?: string;
  totalGroups?: number;
  ambiguityWarning?: boolean;
  rootHasModelFile?: boolean;
  genericSubfolders?: string[];
}

/** The folder that is being imported right now, and what has been asked of it. */
const run = {
  isStopping: false,
  jobId: null as string | null,
  /** A stop that is on its way. */
  stopRequest: null as Promise<void> | null,
};

/** Imports the folders of the folder pane, one after another, and says what became of everything. */
export async function runFolderImport(): Promise<void> {
  if (refuseSecondRun()) return;
  const paths = chosenFolders();
  if (paths.length === 0) {
    showFolderProgress(translate("settings.enterFolderPath"));
    return;
  }
  // Closing the dialog forgets these, but not the import.
  const { target, retryOfRunId, grouping: groupingStrategy, duplicateDecisions } = dialogState;
  const common = { collectionId: target?.id ?? null, ...(retryOfRunId && { retryOfRunId }) };
  const mode = isIncrementalMode() ? "incremental" : "full";
  const scanOptions = { ...common, mode, storageMode: "copy", groupingStrategy, duplicateDecisions };

  const tally = createReceiptTally();
  let isCancelled = false;
  const leave = askBeforeLeaving();
  begin();
  try {
    const summary = await untilAnswered(() => classifyFolders(paths));
    showFolderSources(summary);
    for (const [index, source] of summary.sources.entries()) {
      isCancelled ||= run.isStopping;
      if (run.isStopping) break;
      const position = paths.length > 1 ? `[${index + 1}/${paths.length}] ` : "";
      const isLast = index === paths.length - 1;
      try {
        await importSource(source, position, isLast);
      } catch (error) {
        if (error instanceof FailedImportJob) tally.add(error.job);
        else tally.addFailure(source.path, failureReason(error));
        showFolderProgress(`${source.path}: ${failureReason(error)}`);
      }
    }
    showImportReceipt(tally, { status: isCancelled ? "cancelled" : "complete" });
    if (tally.counts.imported + tally.counts.reused > 0) await showImportedAssets();
  } catch (error) {
    showFolderProgress(failureReason(error), "danger");
    showToast(failureReason(error), "error");
  } finally {
    leave();
    end();
  }

  async function importSource({ path, kind }: FolderSource, position: string, isLast: boolean): Promise<void> {
    if (kind === "invalid") {
      tally.addFailure(path, translate("settings.importFailed"));
    } else if (kind === "eagle-library") {
      allowStop(false);
      showFolderProgress(position + translate("importUi.eagleLibraryDetected"));
      const answer = await apiClient.post<ImportReport>("/api/eagle-import", { libraryPath: path, ...common });
      tally.add(answer.receipt ?? answer);
    } else {
      allowStop(true);
      await importFolder(path, position, isLast);
    }
  }

  async function importFolder(path: string, position: string, isLast: boolean): Promise<void> {
    showFolderProgress(translate("settings.scanningFolder", position, path));
    const scan = (isConfirmed: boolean) =>
      // A folder that is being imported already answers with its job, so asking twice does no harm.
      untilAnswered(() =>
        apiClient.post<ScanAnswer>("/api/scan-and-import", {
          folderPath: path,
          ...scanOptions,
          ...(isConfirmed && { confirmed: true }),
        }),
      );
    let answer = await scan(false);
    if (answer.ambiguityWarning && !run.isStopping) {
      const isAccepted = await confirmGrouping(answer);
      if (!isAccepted) {
        showFolderProgress(`${position}${path}: ${translate("modal.ambiguitySkipped")}`);
        return;
      }
      if (!run.isStopping) answer = await scan(true);
    }
    if (answer.jobId) {
      if (isLast) leave(); // from here on the server needs no page
      tally.add(await followJob(answer.jobId, answer.totalGroups ?? 0, position));
    } else if (run.isStopping) {
      isCancelled = true;
    } else {
      tally.add(answer);
    }
  }

  async function followJob(jobId: string, units: number, position: string): Promise<ImportReport> {
    run.jobId = jobId;
    if (run.isStopping) void requestFolderImportStop();
    else showFolderProgress(translate("settings.queuedImport", position, units));
    try {
      const job = await followImportJob(jobId, ({ name = "", done = "?", total = "?" }) => {
        if (!run.isStopping) showFolderProgress(translate("settings.importingProgress", position, name, done, total));
      });
      isCancelled ||= job.status === "cancelled";
      return job;
    } finally {
      run.jobId = null;
      run.stopRequest = null;
    }
  }
}

/** Ends the import after the unit that is being copied. Nothing that is in the library already is taken back. */
export async function requestFolderImportStop(): Promise<void> {
  run.isStopping = true;
  showFolderProgress(translate("settings.stopping"));
  showStopButton("stopping");
  const { jobId } = run;
  if (!jobId) return; // the loop ends before the next folder
  run.stopRequest ??= untilAnswered(() => apiClient.post<void>(`/api/jobs/${encodeURIComponent(jobId)}/cancel`, {}));
  try {
    await run.stopRequest;
  } catch {
    run.stopRequest = null;
    run.isStopping = false;
    if (dialogState.isRunning) showStopButton("ready");
    showFolderProgress(translate("settings.cancelImportFailed"), "danger");
    showToast(translate("settings.cancelImportFailed"), "error");
  }
}

async function confirmGrouping({ rootHasModelFile, genericSubfolders = [] }: ScanAnswer): Promise<boolean> {
  const reasons = [
    ...(rootHasModelFile ? [translate("modal.ambiguityReasonRootFile")] : []),
    ...(genericSubfolders.length > 0
      ? [translate("modal.ambiguityReasonGenericSubfolders", genericSubfolders.join("、"))]
      : []),
  ];
  return confirmDialog(`${reasons.join("\n")}\n\n${translate("modal.ambiguityConfirmBody")}`, {
    title: translate("modal.ambiguityConfirmTitle"),
    confirmText: translate("modal.ambiguityProceedBtn"),
    cancelText: translate("common.cancel"),
  });
}

function begin(): void {
  Object.assign(run, { isStopping: false, jobId: null, stopRequest: null });
  dialogState.isRunning = true;
  markFolderReview("scanning");
  showStopButton("hidden");
  showFolderReceipt([]);
}

function allowStop(isAllowed: boolean): void {
  dialogState.stop = isAllowed ? requestFolderImportStop : null;
  showStopButton(isAllowed ? "ready" : "hidden");
}

function end(): void {
  Object.assign(dialogState, { isRunning: false, stop: null });
  showStopButton("hidden");
  markFolderReview("ready");
}
