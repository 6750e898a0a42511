import { tryParse } from "../asset-record.ts";

/** The JSON list in a column of `models`: empty for another JSON value, undefined for a text that can't be read. */
export function readList(text: string | null): unknown[] | undefined {
  const value = tryParse<unknown>(text, undefined);
  if (value === undefined) return undefined;
  return Array.isArray(value) ? value : [];
}

/** An entry of a file list; builds of every age wrote them, so nothing about its values is certain. */
export type FileEntry = Readonly<Record<string, unknown>>;

export function isFileEntry(entry: unknown): entry is FileEntry {
  return typeof entry === "object" && entry !== null;
}

export function isDownloaded(entry: unknown): boolean {
  if (!isFileEntry(entry)) return false;
  const { downloaded } = entry;
  return downloaded === true || (typeof downloaded === "number" && downloaded !== 0);
}
