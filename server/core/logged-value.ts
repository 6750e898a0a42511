/** How much of a value a log keeps. */
interface Limits {
  /** Of the whole JSON text. */
  maxBytes: number;
  /** What is kept of a longer one, in characters. */
  previewLength: number;
}

const MAX_TEXT_LENGTH = 1_000;
const MAX_DEPTH = 5;
const MAX_ITEMS = 50;
const MAX_KEYS = 80;
const SENSITIVE_KEY = /token|secret|password|api[-_]?key|authorization|cookie|credential/i;

/** The JSON text of a value that others made, without secrets and of bounded size. Never throws. */
export function loggedJson(value: unknown, { maxBytes, previewLength }: Limits): string {
  try {
    const json = JSON.stringify(withoutSecrets(value ?? null));
    if (Buffer.byteLength(json) <= maxBytes) return json;
    return JSON.stringify({ truncated: true, preview: json.slice(0, previewLength) });
  } catch {
    return JSON.stringify({ unavailable: true });
  }
}

/** A copy that leaves out what secrets are named after, and of long texts, lists and records the rest. */
export function withoutSecrets(value: unknown): unknown {
  return redact(value, []);
}

/** `parents` are the records and lists that the value lies in. */
function redact(value: unknown, parents: readonly object[]): unknown {
  if (value === null || value === undefined || typeof value === "boolean" || typeof value === "number") return value;
  if (typeof value === "string") {
    return value.length > MAX_TEXT_LENGTH ? `${value.slice(0, MAX_TEXT_LENGTH)}…` : value;
  }
  if (parents.length >= MAX_DEPTH) return "[depth-limited]";
  if (typeof value !== "object") return String(value);
  if (parents.includes(value)) return "[circular]";
  return Array.isArray(value) ? redactList(value, [...parents, value]) : redactRecord(value, [...parents, value]);
}

function redactList(list: unknown[], parents: readonly object[]): unknown[] {
  const kept = list.slice(0, MAX_ITEMS).map((item) => redact(item, parents));
  return list.length > MAX_ITEMS ? [...kept, `[${list.length - MAX_ITEMS} more items]`] : kept;
}

function redactRecord(record: object, parents: readonly object[]): object {
  const entries = Object.entries(record);
  const kept = entries
    .slice(0, MAX_KEYS)
    .map(([key, value]) => [key, SENSITIVE_KEY.test(key) ? "[redacted]" : redact(value, parents)]);
  if (entries.length > MAX_KEYS) kept.push(["__truncated", true]);
  return Object.fromEntries(kept);
}
