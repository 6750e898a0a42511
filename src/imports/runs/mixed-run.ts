import type { ImportExecutionContext } from "../../../common/desktop-records.ts";
import { apiClient } from "../../shell/api.ts";
import { delay } from "../../shell/delay.ts";
import { failureReason } from "../../shell/failure-reason.ts";
import { translate } from "../../shell/i18n.ts";
import { isProductPackFile } from "../chosen-files.ts";
import { executeLocalImport, runProductPackTicket } from "../desktop-tickets.ts";
import { dialogState } from "../dialog/dialog-state.ts";
import { chosenFolders, showFolderProgress } from "../dialog/folder-pane.ts";
import { cancelTickets, type Ticket, takeTickets, useTicket } from "../dialog/held-tickets.ts";
import { encodeFiles } from "../file-contents.ts";
import { library } from "../library-access.ts";
import type { DuplicateDecisions } from "../local-import.ts";
import { decisionsForFile, forgetKept } from "../plan/duplicate-decisions.ts";
import { followImportJob } from "./import-job.ts";
import { showImportReceipt } from "./import-receipt.ts";
import { askBeforeLeaving } from "./leaving-page.ts";
import { allowStop, beginRun, endRun, refuseSecondRun, reportFailedRun, stopRun } from "./one-run.ts";
import { type ReceiptItem, receiptOfItems } from "./receipt-tally.ts";
import { untilAnswered } from "./until-answered.ts";

interface MixedStart {
  runId?: string;
  sources?: MixedSource[];
}

interface MixedSource {
  kind: "folder" | "file" | "productpack";
  /** Its place among the folders, or among the files. */
  index: number;
  sourceRef?: string;
}

interface ImportRun {
  runId: string;
  status?: string;
  cancelRequested?: boolean;
  items?: ReceiptItem[];
}

/** All that the run needs of the dialog, which may be closed meanwhile. */
interface MixedImport {
  files: File[];
  folders: string[];
  collectionId: string | null;
  decisions: DuplicateDecisions;
  tickets: Ticket[];
  isStopping: boolean;
}

const READY_INTERVAL_MS = 150;

/** Imports files and folders as one task of the server. The page hands over one source after another. */
export async function runMixedImport(): Promise<void> {
  if (refuseSecondRun()) return;
  const work: MixedImport = {
    files: dialogState.mixedFiles,
    folders: chosenFolders(),
    collectionId: dialogState.target?.id ?? null,
    decisions: dialogState.duplicateDecisions,
    tickets: takeTickets(),
    isStopping: false,
  };
  const leave = askBeforeLeaving();
  beginRun();
  showFolderProgress(translate("importUi.mixedStarting"));
  try {
    const { runId, sources = [] } = await startRun(work);
    allowStop(() => stopRun(work, () => untilAnswered(() => apiClient.post(`/api/import-runs/${runId}/cancel`))));
    await importSources(runId, sources, work);
    const finished = await untilAnswered(() => apiClient.post<ImportRun>(`/api/mixed-import/${runId}/finish`, {}));
    const receipt = receiptOfItems(finished.items ?? []);
    showImportReceipt(receipt, { status: finished.status ?? "completed", runId, asksAgain: true });
    if (receipt.counts.review === 0) dialogState.mixedFiles = []; // else they are looked at again together
    forgetKept();
    await library.fetchModels();
  } catch (error) {
    reportFailedRun(error);
  } finally {
    cancelTickets(work.tickets);
    leave();
    endRun();
  }
}

/** Waits while the run is paused, or the server can't be reached. */
async function waitForCompositeRunReady(runId: string): Promise<"ready" | "cancelled"> {
  for (;;) {
    const { status = "", cancelRequested } = await untilAnswered(() =>
      apiClient.get<ImportRun>(`/api/import-runs/${runId}`),
    );
    if (cancelRequested || ["cancelled", "failed", "completed"].includes(status)) return "cancelled";
    if (status === "running") return "ready";
    if (status !== "paused" && status !== "queued") throw new Error(translate("settings.importFailed"));
    await delay(READY_INTERVAL_MS);
  }
}

async function startRun({ files, folders, collectionId }: MixedImport): Promise<MixedStart & { runId: string }> {
  const listed = files.map((file) => ({
    name: file.name,
    size: file.size,
    kind: isProductPackFile(file) ? "productpack" : "file",
  }));
  const request = { files: listed, folderPaths: folders, collectionId };
  const { runId, sources } = await apiClient.post<MixedStart>("/api/mixed-import/start", request);
  if (!runId) throw new Error(translate("settings.importFailed"));
  return { runId, sources };
}

async function importSources(runId: string, sources: readonly MixedSource[], work: MixedImport): Promise<void> {
  for (const [position, source] of sources.entries()) {
    if ((await waitForCompositeRunReady(runId)) === "cancelled") return;
    const { sourceRef } = source;
    if (!sourceRef) continue;
    const composite = { compositeRunId: runId, compositeSourceRef: sourceRef };
    const tell = (done: number, name = "") => {
      if (!work.isStopping) showFolderProgress(translate("importUi.mixedProgress", done, sources.length, name));
    };
    try {
      if (source.kind === "folder") {
        await importFolder(work.folders[source.index], composite, work, (name) => tell(position + 1, name));
      } else {
        await importFile(work.files[source.index], source.index, composite, work);
      }
    } catch (error) {
      await reportMixedSourceFailed(runId, sourceRef, error);
    }
    tell(position + 1);
  }
}

type Composite = Record<"compositeRunId" | "compositeSourceRef", string>;

async function importFolder(
  folderPath: string | undefined,
  composite: Composite,
  { decisions, collectionId }: MixedImport,
  onProgress: (name?: string) => void,
): Promise<void> {
  if (!folderPath) throw new Error(translate("settings.importFailed"));
  const { jobId } = await apiClient.post<{ jobId?: string }>("/api/scan-and-import", {
    folderPath,
    mode: "full",
    storageMode: "copy",
    confirmed: true,
    duplicateDecisions: decisions,
    collectionId,
    ...composite,
  });
  if (jobId) await followImportJob(jobId, ({ name }) => onProgress(name));
}

async function importFile(
  file: File | undefined,
  position: number,
  composite: Composite,
  { decisions, collectionId, tickets }: MixedImport,
): Promise<void> {
  if (!file) throw new Error(translate("settings.importFailed"));
  const duplicateDecisions = decisionsForFile(decisions, position);
  const ticket = useTicket(tickets, file);
  const isProductPack = isProductPackFile(file);
  if (ticket) {
    const context = { duplicateDecisions, ...composite };
    if (isProductPack) await runProductPackTicket(ticket.id, context);
    else await executeToTheEnd(ticket.id, context);
    return;
  }
  const files = await encodeFiles([file]);
  const request = { collectionId, duplicateDecisions, ...composite };
  if (isProductPack) await apiClient.post("/api/product-pack/import", { ...files[0], ...request });
  else await apiClient.post("/api/assets/import", { mode: "separate", source: "local", files, ...request });
}

/** The desktop stops waiting after a while, as for a paused import. The run can't end before its sources have. */
async function executeToTheEnd(ticketId: string, context: ImportExecutionContext): Promise<void> {
  const { pending, jobId } = await executeLocalImport(ticketId, context);
  if (pending) await followImportJob(jobId);
}

/** The run's items that wait for this source get its error; they would keep the run from ending. */
async function reportMixedSourceFailed(runId: string, sourceRef: string, error: unknown): Promise<void> {
  const report = { sourceRef, error: failureReason(error) };
  try {
    await untilAnswered(() => apiClient.post(`/api/mixed-import/${runId}/source-failed`, report));
  } catch {
    // All of its items have their outcome already.
  }
}
