import type { ProductPackImportRequest } from "./import-records.ts";
import type { StagedPackage } from "./package-staging.ts";

/** A checked package that waits for the user's word. */
export interface ProductPackUploadTicket {
  pack: StagedPackage;
  request: ProductPackImportRequest;
}

const PRODUCTPACK_UPLOAD_TTL_MS = 15 * 60_000;

/** Keeps uploaded packages for a quarter of an hour. Each can be imported once. */
export function createUploadTickets() {
  const productPackUploadTickets = new Map<string, ProductPackUploadTicket & { timer: NodeJS.Timeout }>();
  return { add, take, discard };

  function add(ticket: ProductPackUploadTicket): void {
    const { id } = ticket.pack;
    const timer = setTimeout(() => void discard(id), PRODUCTPACK_UPLOAD_TTL_MS).unref();
    productPackUploadTickets.set(id, { ...ticket, timer });
  }

  /** Hands the package over: whoever takes it removes it. */
  function take(id: string): ProductPackUploadTicket | null {
    const ticket = productPackUploadTickets.get(id);
    if (!ticket) return null;
    clearTimeout(ticket.timer);
    productPackUploadTickets.delete(id);
    return ticket;
  }

  /** Answers whether the package was still there. */
  async function discard(id: string): Promise<boolean> {
    const ticket = take(id);
    await ticket?.pack.remove();
    return ticket !== null;
  }
}
