import { mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { isPlainRecord, recordOrEmpty, type UnknownRecord } from "../../common/exact-record.ts";
import { whenScannedSync } from "../files/held-files.ts";
import { readJsonFile, writeJsonFile } from "../files/json-file.ts";

/** Those that nobody could read, even after a wait. To wait again each time would hold up every request. */
const refused = new Set<string>();

/**
 * The record in a JSON file: undefined without a file, null when it can't be read as one. Reading never moves the file,
 * however broken it looks: an editor may be in the middle of saving it.
 */
export function readRecordFile(path: string): UnknownRecord | null | undefined {
  const read = () => readFileSync(path, "utf8");
  let text: string;
  try {
    text = refused.has(path) ? read() : whenScannedSync(read);
    refused.delete(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    refused.add(path);
    return null;
  }
  try {
    const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ""));
    return isPlainRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** Only the user can read the file: settings can hold a password too, such as a proxy's. */
export function replaceRecordFile(path: string, record: UnknownRecord): void {
  mkdirSync(dirname(path), { recursive: true });
  readJsonFile(path); // sets aside a file that can't be read: the user may want to save something from it
  writeJsonFile(path, record, { mode: 0o600 });
}

/** Changes a part of the record. Should the file be out of reach just now, the change fails and the rest isn't lost. */
export function changeRecordFile(path: string, change: (record: UnknownRecord) => UnknownRecord): void {
  mkdirSync(dirname(path), { recursive: true });
  writeJsonFile(path, change(recordOrEmpty(readJsonFile(path))), { mode: 0o600 });
}
