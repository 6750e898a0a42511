import { randomUUID } from "node:crypto";
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import type {
  DesktopAnswer,
  PreparedProductPackImport,
  ProductPackImportProgress,
} from "../../common/desktop-records.ts";
import { recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import type { DesktopContext } from "../desktop-context.ts";
import type { PageHandle } from "../toolkit/platform.ts";
import {
  armImportTicketExpiry,
  beginImportTicketExecution,
  clearImportTicketExpiry,
  type ImportTicket,
} from "./import-ticket.ts";
import { packageChanged } from "./local-api.ts";
import { isOperationId, readExecutionContext } from "./local-import-request.ts";
import { safeImportTicketName } from "./staging-name.ts";

/** A package that the server has, and that waits for its import. */
interface ProductPackImportTicket extends ImportTicket {
  ticketId: string;
  serverTicketId: string;
  /** The one that had it sent, and the only one that can use it. */
  page: PageHandle;
  /** Of the import's request. */
  cancellation: AbortController;
}

interface ProductPackFile {
  path: string;
  filename: string;
  size: number;
}

type UploadProgress = Omit<ProductPackImportProgress, "operationId" | "filename">;

interface UploadAnswer extends Omit<PreparedProductPackImport, "ticketId"> {
  serverTicketId: string;
}

const PRODUCTPACK_IMPORT_TICKET_TTL_MS = 15 * 60_000;
const PRODUCTPACK_IMPORT_MAX_BYTES = 2 * 1024 ** 3;
const UNNAMED = "import.productpack";

const failure = (code: string, message: string) => Object.assign(new Error(message), { code });
const notAPackage = () => failure("PRODUCTPACK_EXTENSION_REQUIRED", "Choose a .productpack file.");
const wrongSize = () => failure("PRODUCTPACK_TOO_LARGE", "ProductPack must be between 1 byte and 2 GB.");
const invalidOperation = () =>
  failure("PRODUCTPACK_OPERATION_INVALID", "Invalid ProductPack import operation. Select the file again.");
const permissionExpired = () =>
  failure("PRODUCTPACK_TICKET_EXPIRED", "ProductPack permission expired. Select the file again.");

/**
 * Imports product packages that the user has dropped or picked. The server gets the file and says what an import would
 * do; the page gets a ticket that runs it once.
 */
export function setupProductPackImportIPC({
  messages,
  localApiJson,
  localApiUploadFile,
}: Pick<DesktopContext, "messages" | "localApiJson" | "localApiUploadFile">): void {
  /** By the page's operation. */
  const productPackImportPreparations = new Map<string, { page: PageHandle; cancellation: AbortController }>();
  const productPackImportTickets = new Map<string, ProductPackImportTicket>();

  messages.onRequest("prepare-productpack-import", ({ page }, payload) => prepare(page, recordOrEmpty(payload)));
  messages.onRequest("execute-productpack-import", ({ page }, ticketId, context) =>
    execute(page, String(ticketId), readExecutionContext(context)),
  );
  messages.onRequest("cancel-productpack-import", ({ page }, id) => cancel(page, String(id)));

  async function prepare(page: PageHandle, request: UnknownRecord): Promise<PreparedProductPackImport> {
    const operationId = String(request.operationId || randomUUID());
    if (!isOperationId(operationId) || productPackImportPreparations.has(operationId)) throw invalidOperation();
    const cancellation = new AbortController();
    productPackImportPreparations.set(operationId, { page, cancellation });
    try {
      const pack = await examinePackage(recordOrEmpty(request.file));
      const { serverTicketId, ...answer } = await upload(pack, request.collectionId, {
        signal: cancellation.signal,
        onProgress: (progress) => {
          const whole: ProductPackImportProgress = { operationId, filename: pack.filename, ...progress };
          page.send("productpack-import-progress", whole);
        },
      });
      return { ticketId: issueTicket(page, serverTicketId), ...answer };
    } finally {
      productPackImportPreparations.delete(operationId);
    }
  }

  async function upload(
    { path, filename, size }: ProductPackFile,
    collectionId: unknown,
    { signal, onProgress }: { signal: AbortSignal; onProgress: (progress: UploadProgress) => void },
  ): Promise<UploadAnswer> {
    const query = new URLSearchParams({ filename });
    if (collectionId) query.set("collectionId", String(collectionId));
    const answer = await localApiUploadFile<UploadAnswer>(`/api/product-pack/upload?${query}`, path, size, {
      signal,
      onProgress,
    });
    onProgress({ phase: "ready", bytes: size, totalBytes: size, percent: 100 });
    const { serverTicketId, preflight, package: contents, compatibility = null, targetCollection } = answer;
    return { serverTicketId, preflight, package: contents, compatibility, targetCollection };
  }

  function issueTicket(page: PageHandle, serverTicketId: string): string {
    const ticketId = randomUUID();
    const ticket = armImportTicketExpiry(
      { ticketId, serverTicketId, page, cancellation: new AbortController() },
      { ttlMs: PRODUCTPACK_IMPORT_TICKET_TTL_MS, onExpire: revoke },
    );
    productPackImportTickets.set(ticketId, ticket);
    return ticketId;
  }

  async function execute(page: PageHandle, ticketId: string, context: UnknownRecord): Promise<unknown> {
    const ticket = productPackImportTickets.get(ticketId);
    if (ticket?.page !== page) {
      if (ticket?.state === "prepared") revoke(ticket);
      throw permissionExpired();
    }
    beginImportTicketExecution(ticket);
    try {
      const { serverTicketId, cancellation } = ticket;
      const payload = { serverTicketId, ...context };
      return await localApiJson("POST", "/api/product-pack/import-ticket", payload, {
        signal: cancellation.signal,
        timeoutMs: 0, // the server takes its time over large files, and it can't go away without this process
      });
    } finally {
      productPackImportTickets.delete(ticketId);
    }
  }

  function cancel(page: PageHandle, id: string): DesktopAnswer & { phase?: string } {
    const preparation = productPackImportPreparations.get(id);
    if (preparation?.page === page) {
      preparation.cancellation.abort();
      return { ok: true, phase: "uploading" };
    }
    const ticket = productPackImportTickets.get(id);
    if (ticket?.page !== page) return { ok: false, code: "ticket_missing" };
    revoke(ticket);
    return { ok: true };
  }

  /** What the server doesn't hear of, it removes by itself. An import that has begun goes on, but nobody waits for it. */
  function revoke(ticket: ProductPackImportTicket): void {
    clearImportTicketExpiry(ticket);
    productPackImportTickets.delete(ticket.ticketId);
    ticket.cancellation.abort();
    localApiJson("DELETE", `/api/product-pack/upload/${encodeURIComponent(ticket.serverTicketId)}`).catch(() => {});
  }
}

async function examinePackage({ path, name, size }: UnknownRecord): Promise<ProductPackFile> {
  const filename = safeImportTicketName(String(name || UNNAMED), UNNAMED);
  if (typeof path !== "string" || !path || !/\.productpack$/i.test(filename)) throw notAPackage();
  const found = await stat(path);
  if (!found.isFile() || found.size !== size) throw packageChanged();
  if (found.size === 0 || found.size > PRODUCTPACK_IMPORT_MAX_BYTES) throw wrongSize();
  return { path: resolve(path), filename, size: found.size };
}
