import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { type Archive, type ArchiveEntry, archiveError, requireDeclaredSize } from "./archive-reader.ts";
import { isWithin } from "./contained-path.ts";

export interface ArchiveLimits {
  /** Files and folders together. */
  maxEntries: number;
  maxEntryBytes: number;
  maxTotalBytes: number;
  /** The highest allowed ratio of expanded to compressed bytes, tested only from `ratioCheckMinBytes` on. */
  maxCompressionRatio: number;
  ratioCheckMinBytes: number;
}

const MIB = 1024 * 1024;

export const ARCHIVE_SAFETY_DEFAULTS: Readonly<ArchiveLimits> = Object.freeze({
  maxEntries: 100_000,
  maxEntryBytes: 2048 * MIB,
  maxTotalBytes: 4096 * MIB,
  maxCompressionRatio: 1000,
  ratioCheckMinBytes: 16 * MIB,
});

export interface ValidatedZipEntry<Entry = ArchiveEntry> {
  entry: Entry;
  /** With forward slashes, without "./" at its beginning and slashes at its end. */
  name: string;
  expandedBytes: number;
  compressedBytes: number;
  directory: boolean;
}

/** What an archive says of an entry. */
type DescribedEntry = Omit<ArchiveEntry, "read">;

/** Checks all entries of an archive from outside by what it says of itself; inflates nothing. */
export function validateZipArchive<Entry extends DescribedEntry>(
  archive: { entries: readonly Entry[] },
  options: Partial<ArchiveLimits> = {},
) {
  const limits: ArchiveLimits = { ...ARCHIVE_SAFETY_DEFAULTS, ...options };
  requireEntryCount(archive.entries.length, limits);
  const entries: ValidatedZipEntry<Entry>[] = [];
  let totalBytes = 0;
  for (const entry of archive.entries) {
    const metrics = entryMetrics(entry);
    if (!metrics.directory) {
      requireDeclaredSize(metrics, limits.maxEntryBytes);
      totalBytes += metrics.expandedBytes;
      requireTotal(totalBytes, limits, "Archive expands beyond the total size limit.");
      checkRatio(metrics, metrics.expandedBytes, limits);
    }
    entries.push(metrics);
  }
  return { entries, totalBytes, limits };
}

/** The content of one entry, within the limits. */
export function readSafeZipEntry(entry: ArchiveEntry, options: Partial<ArchiveLimits> = {}): Buffer {
  const limits: ArchiveLimits = { ...ARCHIVE_SAFETY_DEFAULTS, ...options };
  const metrics = entryMetrics(entry);
  if (metrics.directory) return Buffer.alloc(0);
  requireDeclaredSize(metrics, limits.maxEntryBytes);
  checkRatio(metrics, metrics.expandedBytes, limits);
  const content = entry.read(limits.maxEntryBytes);
  checkRatio(metrics, content.length, limits);
  return content;
}

/** Writes all entries below a folder. What was written before a failure stays. */
export function extractZipSafely(
  archive: Pick<Archive, "entries">,
  destination: string,
  { overwrite = false, ...options }: Partial<ArchiveLimits> & { overwrite?: boolean } = {},
): { files: number; bytes: number } {
  const { entries, limits } = validateZipArchive(archive, options);
  const root = resolve(destination);
  mkdirSync(root, { recursive: true });
  let files = 0;
  let bytes = 0;
  for (const { entry, name, directory } of entries) {
    const path = resolve(root, ...name.split("/"));
    if (!isWithin(root, path)) throw unsafePath("Archive entry escapes the destination.", name);
    if (directory) {
      mkdirSync(path, { recursive: true });
      continue;
    }
    const content = readSafeZipEntry(entry, limits);
    bytes += content.length;
    requireTotal(bytes, limits, "Archive exceeded the total extraction limit.");
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content, { flag: overwrite ? "w" : "wx" });
    files++;
  }
  return { files, bytes };
}

const unsafePath = (message: string, entryName: string) => archiveError("ARCHIVE_UNSAFE_PATH", message, { entryName });

function requireEntryCount(entries: number, { maxEntries }: ArchiveLimits): void {
  if (entries <= maxEntries) return;
  throw archiveError("ARCHIVE_ENTRY_LIMIT", "Archive contains too many entries.", { entries, maxEntries });
}

function requireTotal(bytes: number, { maxTotalBytes }: ArchiveLimits, message: string): void {
  if (bytes > maxTotalBytes)
    throw archiveError("ARCHIVE_TOTAL_SIZE_LIMIT", message, { bytes, maxBytes: maxTotalBytes });
}

function checkRatio(
  { name, compressedBytes }: Omit<ValidatedZipEntry, "entry">,
  bytes: number,
  limits: ArchiveLimits,
): void {
  if (bytes < limits.ratioCheckMinBytes || compressedBytes === 0) return;
  const ratio = bytes / compressedBytes;
  if (ratio <= limits.maxCompressionRatio) return;
  throw archiveError("ARCHIVE_COMPRESSION_RATIO_LIMIT", "Archive entry has an unsafe compression ratio.", {
    entryName: name,
    ratio,
    maxRatio: limits.maxCompressionRatio,
  });
}

function entryMetrics<Entry extends DescribedEntry>(entry: Entry): ValidatedZipEntry<Entry> {
  const { expandedBytes, compressedBytes, isDirectory: directory } = entry;
  return { entry, name: safeName(entry.name), expandedBytes, compressedBytes, directory };
}

function safeName(storedName: string): string {
  const slashed = storedName.replaceAll("\\", "/");
  const name = withoutSlashesAtEnd(slashed.replace(/^\.\//, ""));
  const leadsOut = name.split("/").some((part) => part === "" || part === "..");
  if (leadsOut || slashed.startsWith("/") || /^[a-z]:\//i.test(slashed)) {
    throw unsafePath("Archive contains an unsafe entry path.", slashed);
  }
  return name;
}

/** A pattern for them would begin anew at each of the thousands that a hostile name can hold. */
function withoutSlashesAtEnd(name: string): string {
  let end = name.length;
  while (name[end - 1] === "/") end--;
  return name.slice(0, end);
}
