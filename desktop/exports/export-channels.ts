import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { DesktopAnswer, ExportDirectory, ExportReceipt, FailedExport } from "../../common/desktop-records.ts";
import { recordOrEmpty } from "../../common/exact-record.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { PageHandle } from "../toolkit/platform.ts";
import { describeExportFailure, type PublicError } from "./export-failures.ts";
import { EXPORT_CONTRACT, prepareExport } from "./export-preflight.ts";
import { type ExportJob, performExport } from "./export-run.ts";
import { checkProductPack, performProductPackExport } from "./package-export.ts";
import { createPathStore } from "./path-store.ts";
import { settleOnDisk } from "./settled-export.ts";

type Context = Pick<
  DesktopContext,
  | "platform"
  | "messages"
  | "folders"
  | "mainWindow"
  | "isTrustedAppRenderer"
  | "mt"
  | "localApiJson"
  | "localApiDownloadFile"
>;

const EXPORT_CAPABILITY_TTL_MS = 5 * 60_000;
const EXPORT_RECEIPT_TTL_MS = 60 * 60_000;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

const INVALID_RUN_ID = { errorCode: "invalid_run_id", error: "Invalid export run ID" };
const DESTINATION_EXPIRED = { errorCode: "destination_expired", error: "Export destination permission expired" };
const RUN_EXISTS = { errorCode: "run_exists", error: "Export run already exists" };
const EXPORT_IN_PROGRESS = { errorCode: "export_in_progress", error: "Another export is already running" };

/**
 * Exports files and product packages to folders of the user's. The page never names one: it gets a permission for the
 * folder that the user has chosen, which is good for one export.
 */
export function setupExportIPC(context: Context, settle = settleOnDisk): void {
  const { platform, messages, folders, mainWindow, isTrustedAppRenderer, mt } = context;
  const exportDestinationCapabilities = createPathStore(EXPORT_CAPABILITY_TTL_MS);
  const completedExports = createPathStore(EXPORT_RECEIPT_TTL_MS);
  const exportJobs = new Map<string, { page: PageHandle; cancellation: AbortController }>();

  messages.onRequest("choose-export-directory", async (from): Promise<ExportDirectory | null> => {
    const title = mt("dialogChooseExportFolder");
    const [chosen] = await platform.dialogs.open(mainWindow(), { title, pick: "folder" });
    if (!chosen || !isTrustedAppRenderer(from)) return null; // the page may have been left meanwhile
    const capabilityId = randomUUID();
    exportDestinationCapabilities.keep(capabilityId, from.page, chosen);
    return { capabilityId, displayName: basename(chosen) || chosen };
  });
  messages.onRequest("preflight-export-to-computer", ({ page }, payload) => check(page, recordOrEmpty(payload)));
  messages.onRequest("start-export-to-computer", ({ page }, payload) => start(page, recordOrEmpty(payload)));
  messages.onRequest("cancel-export-to-computer", ({ page }, runId): DesktopAnswer => {
    const job = exportJobs.get(String(runId));
    if (job?.page !== page) return { ok: false, code: "run_not_found" };
    job.cancellation.abort();
    return { ok: true };
  });
  messages.onRequest("show-export-in-folder", async ({ page }, runId): Promise<DesktopAnswer> => {
    const path = completedExports.find(String(runId), page);
    if (!path) return { ok: false, code: "receipt_expired" };
    try {
      await platform.shell.reveal(path);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  });

  async function check(page: PageHandle, { capabilityId, request }: Record<string, unknown>): Promise<unknown> {
    const destination = exportDestinationCapabilities.find(String(capabilityId), page);
    if (!destination) return refusedPreflight(DESTINATION_EXPIRED);
    try {
      const productId = productOf(request);
      if (productId) return await checkProductPack(productId, { destination, folders }, context);
      return (await prepareExport(request, { destination, folders })).preflight;
    } catch (error) {
      const fallback = { errorCode: "preflight_failed", error: "Export preflight failed" };
      return refusedPreflight(describeExportFailure(error, fallback));
    }
  }

  async function start(page: PageHandle, payload: Record<string, unknown>): Promise<ExportReceipt | FailedExport> {
    const runId = String(payload.runId);
    if (!UUID.test(runId)) return failedExport(null, INVALID_RUN_ID);
    const destination = exportDestinationCapabilities.take(String(payload.capabilityId), page);
    if (!destination) return failedExport(runId, DESTINATION_EXPIRED);
    if (exportJobs.has(runId)) return failedExport(runId, RUN_EXISTS);
    if ([...exportJobs.values()].some((job) => job.page === page)) return failedExport(runId, EXPORT_IN_PROGRESS);

    const cancellation = new AbortController();
    exportJobs.set(runId, { page, cancellation });
    const tellProgress = (record: ExportReceipt | FailedExport) => page.send("export-to-computer-progress", record);
    try {
      const { signal } = cancellation;
      const job = { runId, destination, folders, signal, settle, onProgress: tellProgress };
      const receipt = await run(payload.request, job);
      if (receipt.destination) completedExports.keep(runId, page, receipt.destination);
      return receipt;
    } catch (error) {
      const fallback = { errorCode: "export_failed", error: "Export failed" };
      const failure = failedExport(runId, describeExportFailure(error, fallback));
      tellProgress(failure);
      return failure;
    } finally {
      exportJobs.delete(runId);
    }
  }

  function run(request: unknown, job: ExportJob): Promise<ExportReceipt> {
    const productId = productOf(request);
    return productId ? performProductPackExport(productId, job, context) : performExport(request, job);
  }
}

/** The product that is to leave as a package, or null when files are to be copied. */
function productOf(request: unknown): string | null {
  const { format, productId } = recordOrEmpty(request);
  return format === "productpack" ? String(productId) : null;
}

function refusedPreflight(reason: PublicError) {
  return { contract: EXPORT_CONTRACT, ready: false, ...reason };
}

function failedExport(runId: string | null, reason: PublicError): FailedExport {
  return { contract: EXPORT_CONTRACT, runId, status: "failed", ...reason };
}
