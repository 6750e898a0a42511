type Level = "info" | "warn" | "error";

interface LogEntry {
  level: Level;
  message: string;
  details: unknown;
  at: string;
}

/** What the collector has done. No login gets into it. */
export class CollectorLogger {
  readonly prefix: string;
  readonly entries: LogEntry[] = [];

  constructor(prefix = "ProductPackCollector") {
    this.prefix = prefix;
  }

  info(message: string, details: object = {}): void {
    this.#add("info", message, details);
  }

  warn(message: string, details: object = {}): void {
    this.#add("warn", message, details);
  }

  error(message: string, details: object = {}): void {
    this.#add("error", message, details);
  }

  #add(level: Level, message = "", details: object): void {
    const entry = { level, message, details: sanitizeLogDetails(details), at: new Date().toISOString() };
    this.entries.push(entry);
    console[level === "info" ? "log" : level](`[${this.prefix}] ${message}`, entry.details);
  }
}

const SECRET_KEY = /cookie|token|authorization|password|session|secret/i;

/** A copy in which the values of keys that sound like a login are covered, at every depth. */
export function sanitizeLogDetails(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sanitizeLogDetails);
  if (typeof value !== "object" || value === null) return value;
  const members = Object.entries(value).map(([key, member]) => [
    key,
    SECRET_KEY.test(key) ? "[redacted]" : sanitizeLogDetails(member),
  ]);
  return Object.fromEntries(members);
}
