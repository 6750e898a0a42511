import { createHash, randomBytes } from "node:crypto";

const TICKET_VALID_MS = 30_000;
const SESSION_VALID_MS = 8 * 3_600_000;
const MAX_TICKETS = 32;
const MAX_SESSIONS = 16;
const SECRET = /^[0-9a-f]{64}$/;

/**
 * One-time tickets, and the sessions that browsers get for them. They live in memory alone, and only as digests: who
 * reads the process's memory or a crash dump finds nothing to log in with.
 */
export function createBrowserPairing(now: () => number) {
  /** When each expires, by digest; the oldest come first. */
  const tickets = new Map<string, number>();
  const sessions = new Map<string, number>();
  return { mintTicket, exchangeTicket, hasSession, endSession, endAll };

  /** Nothing while too many tickets wait. */
  function mintTicket(): string | undefined {
    prune();
    return tickets.size < MAX_TICKETS ? issue(tickets, TICKET_VALID_MS) : undefined;
  }

  /** The secret of a new session, for a ticket that is live; the ticket is spent either way. */
  function exchangeTicket(ticket: unknown): string | undefined {
    prune();
    if (!isSecret(ticket) || !tickets.delete(digest(ticket))) return undefined;
    const [oldest] = sessions.keys();
    if (sessions.size >= MAX_SESSIONS) sessions.delete(oldest!);
    return issue(sessions, SESSION_VALID_MS);
  }

  function hasSession(secret: unknown): boolean {
    prune();
    return isSecret(secret) && sessions.has(digest(secret));
  }

  function endSession(secret: string) {
    sessions.delete(digest(secret));
  }

  function endAll() {
    tickets.clear();
    sessions.clear();
  }

  function issue(table: Map<string, number>, validMs: number): string {
    const secret = randomBytes(32).toString("hex");
    table.set(digest(secret), now() + validMs);
    return secret;
  }

  function prune() {
    for (const table of [tickets, sessions]) {
      for (const [key, expiresAt] of table) {
        if (expiresAt <= now()) table.delete(key);
      }
    }
  }
}

function isSecret(value: unknown): value is string {
  return typeof value === "string" && SECRET.test(value);
}

function digest(secret: string): string {
  return createHash("sha256").update(secret).digest("hex");
}
