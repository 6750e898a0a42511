import { randomUUID } from "node:crypto";
import type {
  DesktopAnswer,
  LocalFileImportProgress,
  LocalFileImportResult,
  PreparedLocalFileImport,
} from "../../common/desktop-records.ts";
import type { UnknownRecord } from "../../common/exact-record.ts";
import type { StartedFolderImport } from "../../server/imports/folder/folder-import-start.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { PageHandle } from "../toolkit/platform.ts";
import { examineChosenFiles } from "./chosen-files.ts";
import { importJobPath, waitForImportJob } from "./import-job.ts";
import {
  armImportTicketExpiry,
  beginImportTicketExecution,
  clearImportTicketExpiry,
  type ImportTicket,
} from "./import-ticket.ts";
import {
  invalidOperation,
  type LocalImportRequest,
  readExecutionContext,
  readLocalImportRequest,
} from "./local-import-request.ts";
import { type LocalImportResult, PENDING_RESULT, toLocalImportResult } from "./local-import-result.ts";
import { preparationCancelled } from "./staged-copy.ts";
import { stageChosenFiles } from "./staged-files.ts";
import { createStaging, removeStaging } from "./staging-folder.ts";

/** Copies that wait for their import. */
interface LocalImportTicket extends ImportTicket {
  ticketId: string;
  /** The one that had them made, and the only one that can use them. */
  page: PageHandle;
  request: LocalImportRequest;
  /** Goes with the ticket. */
  staging: string;
  importFolder: string;
  /** Null until the server has begun. */
  jobId: string | null;
  isCancelled: boolean;
}

const LOCAL_IMPORT_TICKET_TTL_MS = 15 * 60_000;
const EXECUTION = { timeoutMs: 20 * 60_000, pollMs: 150 };
const RETENTION = { timeoutMs: 24 * 60 * 60_000, pollMs: 5000 };
/** The server takes its time over large files, and it can't go away without this process. */
const UNTIL_ANSWERED = { timeoutMs: 0 };
/** Its changes don't count as the user's work when the import is undone. */
const IMPORT_DIALOG_ACTOR = "import-dialog";

const permissionExpired = () => new Error("Import permission expired. Select the files again.");

/**
 * Imports files that the user has dropped or picked. They are copied aside, the page learns what an import would do, and
 * gets a ticket that runs it once. The user's own files are only read.
 */
export function setupLocalFileImportIPC({
  folders,
  messages,
  localApiJson,
}: Pick<DesktopContext, "folders" | "messages" | "localApiJson">): void {
  /** By the page's operation. */
  const preparations = new Map<string, { page: PageHandle; cancellation: AbortController }>();
  const tickets = new Map<string, LocalImportTicket>();

  messages.onRequest("prepare-local-file-import", ({ page }, payload) =>
    prepare(page, readLocalImportRequest(payload)),
  );
  messages.onRequest("execute-local-file-import", ({ page }, ticketId, context) =>
    execute(page, String(ticketId), readExecutionContext(context)),
  );
  messages.onRequest("cancel-local-file-import", ({ page }, id) => cancel(page, String(id)));

  async function prepare(page: PageHandle, request: LocalImportRequest): Promise<PreparedLocalFileImport> {
    const { operationId } = request;
    if (preparations.has(operationId)) throw invalidOperation();
    const cancellation = new AbortController();
    preparations.set(operationId, { page, cancellation });
    try {
      return await prepareTicket(page, request, cancellation.signal);
    } finally {
      preparations.delete(operationId);
    }
  }

  async function prepareTicket(
    page: PageHandle,
    request: LocalImportRequest,
    signal: AbortSignal,
  ): Promise<PreparedLocalFileImport> {
    const { operationId, collectionId } = request;
    const files = await examineChosenFiles(request.files, request);
    const totalFiles = files.length;
    const totalBytes = files.reduce((sum, { size }) => sum + size, 0);

    const staging = await createStaging("localFiles", totalBytes, folders);
    try {
      const importFolder = await stageChosenFiles(staging, files, request, {
        signal,
        onProgress: (progress) => tellProgress({ phase: "copying", ...progress }),
      });
      const plan = { folderPath: importFolder, mode: "full", storageMode: "copy", collectionId };
      const { preflight } = await localApiJson<{ preflight: unknown }>(
        "POST",
        "/api/scan-preview",
        plan,
        UNTIL_ANSWERED,
      );
      if (signal.aborted) throw preparationCancelled();
      const ticketId = issueTicket({ page, request, staging, importFolder });
      tellProgress({ phase: "ready", filename: "", bytes: totalBytes, files: totalFiles, percent: 100 });
      return { ticketId, preflight, sourceCount: totalFiles };
    } catch (error) {
      await removeStaging(staging);
      throw error;
    }

    function tellProgress(progress: Omit<LocalFileImportProgress, "operationId" | "totalBytes" | "totalFiles">): void {
      const whole: LocalFileImportProgress = { operationId, totalBytes, totalFiles, ...progress };
      page.send("local-file-import-progress", whole);
    }
  }

  function issueTicket(content: Pick<LocalImportTicket, "page" | "request" | "staging" | "importFolder">): string {
    const ticketId = randomUUID();
    const ticket = armImportTicketExpiry(
      { ...content, ticketId, jobId: null, isCancelled: false },
      { ttlMs: LOCAL_IMPORT_TICKET_TTL_MS, onExpire: discard },
    );
    tickets.set(ticketId, ticket);
    return ticketId;
  }

  async function execute(page: PageHandle, ticketId: string, context: UnknownRecord): Promise<LocalFileImportResult> {
    const ticket = tickets.get(ticketId);
    if (ticket?.page !== page) {
      if (ticket?.state === "prepared") await discard(ticket);
      throw permissionExpired();
    }
    beginImportTicketExecution(ticket);
    try {
      return await run(ticket, context);
    } finally {
      if (ticket.state !== "detached") await discard(ticket);
    }
  }

  async function run(ticket: LocalImportTicket, context: UnknownRecord): Promise<LocalFileImportResult> {
    const { jobId, taskId } = await startJob(ticket, context);
    ticket.jobId = jobId;
    if (ticket.isCancelled) await cancelJob(jobId); // the user didn't wait for the server's answer
    const outcome = await waitForImportJob({ localApiJson }, jobId, EXECUTION);
    if (!outcome.terminal) {
      ticket.state = "detached";
      void retainActiveLocalImportSource(ticket, jobId);
      return { ...PENDING_RESULT, jobId, taskId };
    }
    ticket.state = "terminal";
    const result = toLocalImportResult(outcome.job);
    await describeAsset(result, ticket.request);
    return { ...result, jobId, taskId };
  }

  function startJob({ importFolder, request }: LocalImportTicket, context: UnknownRecord) {
    const { collectionId } = request;
    const plan = { folderPath: importFolder, mode: "full", storageMode: "copy", confirmed: true, collectionId };
    return localApiJson<StartedFolderImport>("POST", "/api/scan-and-import", { ...plan, ...context }, UNTIL_ANSWERED);
  }

  /** An import knows an asset by its files only. */
  async function describeAsset({ firstId }: LocalImportResult, { mode, name, tags }: LocalImportRequest) {
    if (mode !== "attach" || !firstId || (!name && tags.length === 0)) return;
    const description = { ...(name && { name }), ...(tags.length > 0 && { tags }) };
    const path = `/api/models/${encodeURIComponent(firstId)}`;
    await localApiJson("PATCH", path, description, { actorId: IMPORT_DIALOG_ACTOR });
  }

  async function cancel(page: PageHandle, id: string): Promise<DesktopAnswer & { phase?: string }> {
    const preparation = preparations.get(id);
    if (preparation?.page === page) {
      preparation.cancellation.abort();
      return { ok: true, phase: "preparing" };
    }
    const ticket = tickets.get(id);
    if (ticket?.page !== page) return { ok: false, code: "ticket_missing" };
    ticket.isCancelled = true;
    if (ticket.state === "prepared") await discard(ticket);
    else if (ticket.jobId) await cancelJob(ticket.jobId);
    return { ok: true };
  }

  /** A job that can't be cancelled has ended already. */
  async function cancelJob(jobId: string): Promise<void> {
    await localApiJson("POST", `${importJobPath(jobId)}/cancel`, {}).catch(() => {});
  }

  /** Copies that stay too long do less harm than an import that loses its files. */
  async function retainActiveLocalImportSource(ticket: LocalImportTicket, jobId: string): Promise<void> {
    const outcome = await waitForImportJob({ localApiJson }, jobId, RETENTION);
    if (outcome.terminal) return discard(ticket);
    const reason = outcome.lastError?.message ?? "the import is still running";
    console.warn("[LocalImport] Active source retained after monitor ended:", reason);
  }

  async function discard(ticket: LocalImportTicket): Promise<void> {
    clearImportTicketExpiry(ticket);
    tickets.delete(ticket.ticketId);
    await removeStaging(ticket.staging);
  }
}
