import { isProductPackFile } from "../chosen-files.ts";
import {
  cancelLocalImport,
  cancelPendingLocalImports,
  cancelPendingProductPackImports,
  cancelProductPackTicket,
} from "../desktop-tickets.ts";

/** The desktop's permission to import files as they were previewed, once. */
export interface Ticket {
  id: string;
  files: readonly File[];
}

/** Those of the plan that is shown. */
let held: Ticket[] = [];

export function holdTickets(tickets: Ticket[]): void {
  held = tickets;
}

/** Hands all tickets to an import, which cancels what it leaves over. */
export function takeTickets(): Ticket[] {
  const taken = held;
  held = [];
  return taken;
}

/** Takes the ticket that a file belongs to out of the list. */
export function useTicket(tickets: Ticket[], file: File): Ticket | null {
  const position = tickets.findIndex(({ files }) => files.includes(file));
  return position < 0 ? null : tickets.splice(position, 1)[0]!;
}

export function cancelTickets(tickets: readonly Ticket[]): void {
  for (const { id, files } of tickets) {
    void (files.some(isProductPackFile) ? cancelProductPackTicket(id) : cancelLocalImport(id));
  }
}

/** Calls off what is prepared or still being prepared: its plan isn't wanted any more. */
export function dropPreparedImports(): void {
  cancelPendingLocalImports();
  cancelPendingProductPackImports();
  cancelTickets(takeTickets());
}
