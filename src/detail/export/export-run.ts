import { type DesktopBridge, desktopBridge } from "../../shell/desktop-bridge.ts";
import { byId } from "../../shell/element.ts";
import { onLanguageChanged, translate } from "../../shell/i18n.ts";
import { showToast } from "../../shell/toast.ts";
import { drawExportProgress, type ExportProgress, showExportPanel, toastExportReceipt } from "./export-progress.ts";
import { exportErrorMessage } from "./export-resolution.ts";

/** The export that the desktop is working on: it does one at a time. */
let activeExportRunId: string | null = null;
let lastShown: ExportProgress | null = null;
let stopFollowing: (() => void) | undefined;

/** Binds the panel that shows the export until it is dismissed, and follows what the desktop says of it. */
export function followExportRuns(): void {
  stopFollowing?.();
  stopFollowing = desktopBridge()?.onExportToComputerProgress?.(showExportProgress);
  onLanguageChanged(() => {
    if (lastShown && !byId("export-progress-panel")?.hidden) drawExportProgress(lastShown);
  });
  byId<HTMLButtonElement>("export-cancel-btn")?.addEventListener("click", ({ currentTarget }) => {
    if (!lastShown?.runId) return; // the page may have been loaded anew since the export began
    (currentTarget as HTMLButtonElement).disabled = true;
    void desktopBridge()?.cancelExportToComputer(lastShown.runId);
  });
  byId("export-open-btn")?.addEventListener("click", () => void showInFolder(lastShown?.runId));
  byId("export-dismiss-btn")?.addEventListener("click", () => showExportPanel(false));
}

async function showInFolder(runId: string | null | undefined): Promise<void> {
  const answer = runId ? await desktopBridge()?.showExportInFolder(runId) : undefined;
  if (answer?.ok === false) showToast(answer.error ?? translate("export.placeForgotten"), "error");
}

/** The desktop, when it can begin an export now; the user is told why it can't. */
export function desktopForExport(): DesktopBridge | null {
  const bridge = desktopBridge();
  if (!bridge?.chooseExportDirectory) {
    showToast(translate("export.desktopRequired"), "error");
    return null;
  }
  return isAnotherRunning() ? null : bridge;
}

/** Lets the desktop export, and shows and answers what became of it. */
export async function runExport(
  bridge: DesktopBridge,
  payload: { capabilityId: string; request: unknown },
  totalFiles: number,
): Promise<ExportProgress | null> {
  if (isAnotherRunning()) return null; // it was started while this one still asked its questions
  const runId = crypto.randomUUID();
  activeExportRunId = runId;
  showExportProgress({ runId, status: "running", totalFiles, exportedFiles: 0, failedFiles: 0, copiedBytes: 0 });
  const receipt = await startExport(bridge, { runId, ...payload });
  showExportProgress(receipt);
  toastExportReceipt(receipt);
  activeExportRunId = null;
  return receipt;
}

async function startExport(
  bridge: DesktopBridge,
  payload: Parameters<DesktopBridge["startExportToComputer"]>[0],
): Promise<ExportProgress> {
  try {
    return await bridge.startExportToComputer(payload);
  } catch (error) {
    return { runId: payload.runId, status: "failed", error: exportErrorMessage(error) };
  }
}

/** What is said of other exports doesn't count while one is running. */
function showExportProgress(record: ExportProgress): void {
  if (!record || (activeExportRunId && record.runId !== activeExportRunId)) return;
  lastShown = record;
  drawExportProgress(record);
}

function isAnotherRunning(): boolean {
  if (!activeExportRunId) return false;
  showToast(translate("export.alreadyRunning"), "warning");
  showExportPanel(true);
  return true;
}
