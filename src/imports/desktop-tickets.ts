import type { ImportExecutionContext, LocalFileImportOptions } from "../../common/desktop-records.ts";
import { desktopBridge } from "../shell/desktop-bridge.ts";
import { translate } from "../shell/i18n.ts";

/**
 * The desktop copies chosen files aside, looks what an import would do, and gives a ticket that runs it once. Without a
 * desktop there is no ticket: `prepareLocalImport` and `requestProductPackTicket` then answer null. Nor is there one for
 * what lies on no disk, such as a pasted picture: the page has to send that itself.
 */
export type LocalImportOptions = Omit<LocalFileImportOptions, "operationId">;

const localOperations = createOperations("import", cancelLocalImport);
const productPackOperations = createOperations("productpack", cancelProductPackTicket);

// ---------- plain files ----------

export async function prepareLocalImport(files: readonly File[], options: LocalImportOptions) {
  const bridge = desktopBridge();
  if (!bridge?.prepareLocalFileImport || bridge.getPathsForFiles(files).includes("")) return null;
  return localOperations.track((operationId) => bridge.prepareLocalFileImport(files, { ...options, operationId }));
}

export async function executeLocalImport(ticketId: string, context: ImportExecutionContext) {
  const bridge = desktopBridge();
  if (!bridge?.executeLocalFileImport) throw new Error(translate("importUi.localPermissionExpired"));
  return bridge.executeLocalFileImport(ticketId, context);
}

/** Takes the id of an operation that still prepares, or of a ticket. */
export async function cancelLocalImport(id: string): Promise<void> {
  await quietly(() => desktopBridge()?.cancelLocalFileImport?.(id));
}

export function cancelPendingLocalImports(): void {
  localOperations.cancelAll();
}

// ---------- ProductPacks ----------

export async function requestProductPackTicket(file: File, options: { collectionId?: string | null }) {
  const bridge = desktopBridge();
  if (!bridge?.prepareProductPackImport) return null;
  return productPackOperations.track((operationId) =>
    bridge.prepareProductPackImport(file, { ...options, operationId }),
  );
}

export async function runProductPackTicket(ticketId: string, context: ImportExecutionContext): Promise<unknown> {
  const bridge = desktopBridge();
  if (!bridge?.executeProductPackImport) throw new Error(translate("importUi.localPermissionExpired"));
  return bridge.executeProductPackImport(ticketId, context);
}

export async function cancelProductPackTicket(id: string): Promise<void> {
  await quietly(() => desktopBridge()?.cancelProductPackImport?.(id));
}

export function cancelPendingProductPackImports(): void {
  productPackOperations.cancelAll();
}

// ---------- what prepares at the moment ----------

let isFollowing = false;

/** Calls back with how much of what is being prepared has been copied. The desktop is asked once for the page's life. */
export function followPreparations(onProgress: (percent: number) => void): void {
  if (isFollowing) return;
  isFollowing = true;
  const tellOf = (operations: typeof localOperations) => (progress: { operationId: string; percent?: number }) => {
    if (operations.has(progress.operationId)) onProgress(Math.min(100, Math.max(0, progress.percent ?? 0)));
  };
  desktopBridge()?.onLocalFileImportProgress?.(tellOf(localOperations));
  desktopBridge()?.onProductPackImportProgress?.(tellOf(productPackOperations));
}

/** Remembers operations until the desktop has answered, so that a copy that is still running can be called off. */
function createOperations(name: string, cancel: (id: string) => Promise<void>) {
  const pending = new Set<string>();
  return {
    has: (id: string) => pending.has(id),
    async track<Answer>(prepare: (operationId: string) => Promise<Answer>): Promise<Answer> {
      const id = newOperationId(name);
      pending.add(id);
      try {
        return await prepare(id);
      } finally {
        pending.delete(id);
      }
    },
    cancelAll() {
      for (const id of pending) void cancel(id);
    },
  };
}

function newOperationId(name: string): string {
  return crypto.randomUUID?.() ?? `${name}-${Date.now()}-${Math.random().toString(36).slice(2)}`;
}

/** What can't be cancelled has ended already, or ends by itself. */
async function quietly(ask: () => Promise<unknown> | undefined): Promise<void> {
  try {
    await ask();
  } catch {
    // see above
  }
}
