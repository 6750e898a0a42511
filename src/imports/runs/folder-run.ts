import { apiClient } from "../../shell/api.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { confirmDialog } from "../../shell/overlays/dialogs.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import { chosenFolders, isIncrementalMode, showFolderProgress, showFolderSources } from "../dialog/folder-pane.ts";
import { classifyFolders, type FolderSource } from "../folder-sources.ts";
import { library } from "../library-access.ts";
import { forgetKept } from "../plan/duplicate-decisions.ts";
import { FailedImportJob, followImportJob } from "./import-job.ts";
import { showImportReceipt } from "./import-receipt.ts";
import { askBeforeLeaving } from "./leaving-page.ts";
import { allowStop, beginRun, endRun, refuseSecondRun, reportFailedRun, stopRun } from "./one-run.ts";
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

/** The import that goes on, or the last one. Closing the dialog forgets its choices, but not these. */
let run: ReturnType<typeof createRun>;

/** Imports the folders of the folder pane, one after another, and says what became of everything. */
export async function runFolderImport(): Promise<void> {
  if (refuseSecondRun()) return;
  const paths = chosenFolders();
  if (paths.length === 0) {
    showFolderProgress(translate("settings.enterFolderPath"));
    return;
  }
  run = createRun();
  beginRun();
  try {
    const summary = await untilAnswered(() => classifyFolders(paths));
    showFolderSources(summary);
    await importInTurn(summary.sources);
    const status = run.isCancelled ? "cancelled" : "complete";
    showImportReceipt(run.tally, { status, asksAgain: summary.kind !== "eagle-library" });
    const { imported, reused } = run.tally.counts;
    if (imported > 0) forgetKept();
    if (run.leftOut.length > 0) {
      const stopped = run.isCancelled ? [translate("settings.stoppedMsg", imported)] : [];
      showFolderProgress([...stopped, ...run.leftOut].join("\n"), "warn"); // the receipt doesn't know of them
    }
    if (imported + reused > 0) await library.fetchModels();
  } catch (error) {
    reportFailedRun(error);
  } finally {
    run.leave();
    endRun();
  }
}

/** A folder that fails doesn't keep the next one out. */
async function importInTurn(sources: readonly FolderSource[]): Promise<void> {
  for (const [index, source] of sources.entries()) {
    run.position = sources.length > 1 ? `[${index + 1}/${sources.length}] ` : "";
    run.isLast = index === sources.length - 1;
    run.isCancelled ||= run.isStopping;
    if (run.isCancelled) {
      await leaveOut(source.path, translate("importReceipt.outcome.pending"));
      continue;
    }
    try {
      await importSource(source);
    } catch (error) {
      if (error instanceof FailedImportJob) run.tally.add(error.job);
      else await nameFailed(source.path, failureReason(error));
      showFolderProgress(`${source.path}: ${failureReason(error)}`);
    }
  }
}

async function importSource({ path, kind }: FolderSource): Promise<void> {
  if (kind === "invalid") {
    await nameFailed(path, translate("settings.importFailed"));
  } else if (kind === "eagle-library") {
    allowStop(null);
    showFolderProgress(run.position + translate("importUi.eagleLibraryDetected"));
    const request = { libraryPath: path, ...run.destination };
    const answer = await apiClient.post<ImportReport>("/api/eagle-import", request);
    run.tally.add(answer.receipt ?? answer);
  } else {
    allowStop(requestFolderImportStop);
    showFolderProgress(translate("settings.scanningFolder", run.position, path));
    await importFolder(path);
  }
}

async function importFolder(path: string): Promise<void> {
  let answer = await scanAndImport(path, {});
  if (answer.ambiguityWarning && !run.isStopping) {
    if (!(await confirmGrouping(path, answer))) {
      await leaveOut(path, translate("modal.ambiguitySkipped"));
      return;
    }
    if (!run.isStopping) answer = await scanAndImport(path, { confirmed: true });
  }
  if (answer.jobId) {
    run.tally.add(await followJob(answer.jobId, answer.totalGroups ?? 0));
  } else if (run.isStopping) {
    run.isCancelled = true;
    await leaveOut(path, translate("importReceipt.outcome.pending"));
  } else {
    run.tally.add(answer);
  }
}

/** By the user's word: at the question about its grouping, or by a stop. */
async function leaveOut(path: string, why: string): Promise<void> {
  const line = `${run.position}${path}: ${why}`;
  run.leftOut.push(line);
  showFolderProgress(line);
  await addToHistory(path);
}

async function nameFailed(path: string, error: string): Promise<void> {
  run.tally.addFailure(path, error);
  await addToHistory(path, error);
}

/** Of a folder whose import never began the server knows nothing, but people clear disks by what the history names. */
async function addToHistory(folderPath: string, error?: string): Promise<void> {
  const request = { folderPath, error, ...run.destination };
  try {
    await untilAnswered(() => apiClient.post("/api/scan-and-import/left-out", request));
  } catch {
    // The results name it all the same.
  }
}

/** A folder that is being imported already answers with its job, so asking twice does no harm. */
function scanAndImport(folderPath: string, confirmation: { confirmed?: true }): Promise<ScanAnswer> {
  const { scanOptions, destination, earlierRuns: sameImportRunIds } = run;
  const request = { folderPath, ...scanOptions, ...destination, sameImportRunIds, ...confirmation };
  return untilAnswered(() => apiClient.post<ScanAnswer>("/api/scan-and-import", request));
}

async function followJob(jobId: string, units: number): Promise<ImportReport> {
  const { position } = run;
  run.jobId = jobId;
  if (run.isLast) run.leave(); // from here on the server needs no page
  if (run.isStopping) void requestFolderImportStop();
  else showFolderProgress(translate("settings.queuedImport", position, units));
  try {
    const job = await followImportJob(jobId, ({ name = "", done = "?", total = "?" }) => {
      if (!run.isStopping) showFolderProgress(translate("settings.importingProgress", position, name, done, total));
    });
    run.isCancelled ||= job.status === "cancelled";
    return job;
  } finally {
    run.earlierRuns.push(jobId);
    Object.assign(run, { jobId: null, stopRequest: null });
  }
}

/** Ends the import after the unit that is being copied. Nothing that is in the library already is taken back. */
function requestFolderImportStop(): Promise<void> {
  return stopRun(run, async () => {
    const { jobId } = run;
    if (!jobId) return; // the loop ends before the next folder
    run.stopRequest ??= untilAnswered(() => apiClient.post<void>(`/api/jobs/${encodeURIComponent(jobId)}/cancel`, {}));
    try {
      await run.stopRequest;
    } catch (error) {
      run.stopRequest = null;
      throw error;
    }
  });
}

async function confirmGrouping(path: string, answer: ScanAnswer): Promise<boolean> {
  const { rootHasModelFile, genericSubfolders = [] } = answer;
  const reasons = [
    path,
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

function createRun() {
  const { target, retryOfRunId, grouping: groupingStrategy, duplicateDecisions } = dialogState;
  const mode = isIncrementalMode() ? "incremental" : "full";
  return {
    destination: { collectionId: target?.id ?? null, ...(retryOfRunId && { retryOfRunId }) },
    scanOptions: { mode, storageMode: "copy", groupingStrategy, duplicateDecisions },
    tally: createReceiptTally(),
    /** Where the current folder stands among several, as its messages begin; and whether it is the last. */
    position: "",
    isLast: false,
    jobId: null as string | null,
    /** Those of the folders before, which were chosen together with the current one. */
    earlierRuns: [] as string[],
    /** A line for each folder whose import never began, though nothing had failed. */
    leftOut: [] as string[],
    isStopping: false,
    /** A stop that is on its way to the job. */
    stopRequest: null as Promise<void> | null,
    /** Whether something was left out because of a stop. */
    isCancelled: false,
    leave: askBeforeLeaving(),
  };
}
