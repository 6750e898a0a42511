import { existsSync } from "node:fs";
import { archiveOf, readArchiveAddress } from "../../../common/archive-address.ts";
import { isPlainRecord } from "../../../common/exact-record.ts";
import { parseArr } from "../../db/asset-record.ts";
import { type FileEntry, findFileToRead } from "../../files/asset-files.ts";
import { haveSameContent } from "../../files/same-content.ts";
import type { CatalogRecord } from "../import-dedup-policy.ts";
import { extensionOf } from "./folder-inventory.ts";

/** `originalArchive` marks the copy of the archive whose members the other entries are. */
type StoredEntry = FileEntry & { originalArchive?: boolean; size?: number | null };

/** The first of the records whose stored file has exactly the bytes of a unit's only file. */
export async function findVerifiedContentMatch(
  dirs: { downloads: string },
  unit: { filePath: string; isSingleZip: boolean },
  candidates: readonly CatalogRecord[],
): Promise<CatalogRecord | null> {
  for (const record of candidates) {
    const storedPath = canVerifySingleSource(record, unit.isSingleZip) ? storedPrimaryPath(dirs, record) : null;
    if (storedPath && (await haveSameContent(unit.filePath, storedPath))) return record;
  }
  return null;
}

/** An asset of several files is never proven to be the same by its first one. */
function canVerifySingleSource(record: CatalogRecord, isSingleZip: boolean): boolean {
  if (record.previewSourcePath) return record.previewFileCount === 1 && record.previewIsZip === isSingleZip;
  const entries = recordFiles(record);
  if (!isSingleZip) return entries.length === 1 && archivePathFromRecord(entries) === null;
  const [first] = entries;
  if (entries.length === 1 && extensionOf(first!.name || first!.localName || "") === "zip") return true;
  return isPureArchiveRecord(first?.originalArchive ? entries.slice(1) : entries);
}

/** Whether all files of an asset are members of one archive. */
function isPureArchiveRecord(entries: readonly StoredEntry[]): boolean {
  const archivePath = archivePathFromRecord(entries);
  return Boolean(archivePath) && entries.every((entry) => !entry.localName && isMemberOf(archivePath!, entry));
}

function isMemberOf(archivePath: string, entry: StoredEntry): boolean {
  return typeof entry.archivePath === "string" && readArchiveAddress(entry.archivePath)?.archivePath === archivePath;
}

/** The archive of the first member among the entries. */
function archivePathFromRecord(entries: readonly StoredEntry[]): string | null {
  const member = entries.find((entry) => entry.archivePath);
  return typeof member?.archivePath === "string" ? archiveOf(member.archivePath) : null;
}

/** Where the bytes lie that tell whether an asset is the same; null when they are gone. */
function storedPrimaryPath(dirs: { downloads: string }, record: CatalogRecord): string | null {
  const entries = recordFiles(record);
  const outside = [record.previewSourcePath, archivePathFromRecord(entries)];
  const [first] = entries;
  return outside.find((path) => path && existsSync(path)) ?? (first ? findFileToRead(dirs, record, first) : null);
}

export function recordFiles({ files }: Pick<CatalogRecord, "files">): StoredEntry[] {
  return parseArr(files).filter(isPlainRecord);
}
