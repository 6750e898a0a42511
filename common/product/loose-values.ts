import { isPlainRecord } from "../exact-record.ts";

// How a product's values are read. They come from shops, packages and people: what can't be read as wanted is absent.

/** Trimmed, and empty when there is nothing to read. Lists and maps become their JSON. */
export function textOf(value: unknown): string {
  if (value === undefined || value === null) return "";
  return (typeof value === "object" ? JSON.stringify(value) : String(value)).trim();
}

/** The first of several values that says anything. */
export function firstText(...values: unknown[]): string | undefined {
  for (const value of values) {
    const text = textOf(value);
    if (text) return text;
  }
  return undefined;
}

export function numberOf(value: unknown): number | undefined {
  if (value === undefined || value === null || value === "" || typeof value === "object") return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Each text once. A single text holds several when it has commas, semicolons or line feeds. */
export function normalizeStringArray(value: unknown): string[] {
  const items = Array.isArray(value) ? value : textOf(value).split(/[,，;\n]/);
  return [...new Set(items.map(textOf).filter(Boolean))];
}

/** Without the keys that hold nothing, also those of maps inside; the items of a list stay as they are. */
export function compact<Compacted extends object>(record: Compacted): Compacted {
  const kept = Object.entries(record)
    .map(([key, value]) => [key, isPlainRecord(value) ? compact(value) : value] as const)
    .filter(([, value]) => !isEmpty(value));
  // Not by assignment: a key may be "__proto__".
  return Object.fromEntries(kept) as Compacted;
}

/** True for what a record doesn't keep. */
export function isEmpty(value: unknown): boolean {
  if (value === undefined || value === null || value === "") return true;
  if (Array.isArray(value)) return value.length === 0;
  return isPlainRecord(value) && Object.keys(value).length === 0;
}
