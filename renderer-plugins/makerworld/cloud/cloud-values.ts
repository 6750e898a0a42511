import type { CloudRecord } from "../makerworld.ts";

/** The first of these members that holds something. The cloud names one thing differently from answer to answer. */
export function firstOf(record: CloudRecord, ...names: readonly string[]): unknown {
  for (const name of names) if (record[name]) return record[name];
  return undefined;
}

/** As `firstOf`, as a text; empty when there is none, or when it is a record or a list. */
export function firstText(record: CloudRecord, ...names: readonly string[]): string {
  const value = firstOf(record, ...names) ?? "";
  return typeof value === "object" ? "" : String(value);
}
