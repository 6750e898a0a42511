/** The right to run one prepared import, once. It runs out when nobody uses it. */
export interface ImportTicket {
  /** Detached: its job goes on although nobody waits for it any more. */
  state: "prepared" | "executing" | "detached" | "terminal";
  expiresAt: number;
  expiryTimer: NodeJS.Timeout | null;
}

/** Between the last moment to start and the removal. */
const REMOVAL_DELAY_MS = 1000;

const failure = (code: string, message: string) => Object.assign(new Error(message), { code });
const isRunning = () => failure("IMPORT_TICKET_ALREADY_USED", "Import is already running.");
const wasUsed = () =>
  failure("IMPORT_TICKET_ALREADY_USED", "Import permission was already used. Select the source again.");
const hasExpired = () => failure("IMPORT_TICKET_EXPIRED", "Import permission expired. Select the source again.");

/** Makes a ticket of what an import has to remember. `onExpire` is for one that was never used. */
export function armImportTicketExpiry<Content extends object>(
  content: Content,
  { ttlMs, onExpire }: { ttlMs: number; onExpire: (ticket: Content & ImportTicket) => void },
): Content & ImportTicket {
  const expiryTimer = setTimeout(() => {
    ticket.expiryTimer = null;
    if (ticket.state === "prepared") onExpire(ticket);
  }, ttlMs + REMOVAL_DELAY_MS).unref();
  const ticket: Content & ImportTicket = Object.assign(content, {
    state: "prepared" as const,
    expiresAt: Date.now() + ttlMs,
    expiryTimer,
  });
  return ticket;
}

/** The only way to use a ticket. From here on it doesn't expire: a running import may still read what it stands for. */
export function beginImportTicketExecution(ticket: ImportTicket): void {
  if (ticket.state === "executing" || ticket.state === "detached") throw isRunning();
  if (ticket.state === "terminal") throw wasUsed();
  if (ticket.expiresAt < Date.now()) throw hasExpired();
  clearImportTicketExpiry(ticket);
  ticket.state = "executing";
}

export function clearImportTicketExpiry(ticket: ImportTicket): void {
  if (ticket.expiryTimer) clearTimeout(ticket.expiryTimer);
  ticket.expiryTimer = null;
}
