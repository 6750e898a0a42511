import { readFileSync } from "node:fs";
import type { Readable } from "node:stream";
import { crc32 } from "node:zlib";
import AdmZip from "adm-zip";
import yauzl from "yauzl";

/** An opened ZIP archive. Opening it reads the list of entries and inflates nothing. */
export interface Archive<Content = Buffer> {
  /** In the archive's own order, folders included. */
  entries: readonly ArchiveEntry<Content>[];
  /** The entry of exactly this name. */
  find(name: string): ArchiveEntry<Content> | undefined;
}

export interface ArchiveEntry<Content = Buffer> {
  /** As stored: it may lead out of any folder. */
  name: string;
  isDirectory: boolean;
  /** What the archive says of itself. */
  expandedBytes: number;
  compressedBytes: number;
  /** The whole content; refused when it is larger than `maxBytes` or than the archive says. */
  read(maxBytes: number): Content;
}

/** Opens an archive that fits into memory, from its path or its bytes. */
export function openArchive(source: string | Uint8Array): Archive {
  const bytes = typeof source === "string" ? readFileSync(source) : asBuffer(source);
  const zip = new AdmZip(bytes, { noSort: true, ...NAME_DECODER });
  return toArchive(
    zip.getEntries().map((entry) => {
      const facts = describe(entry.entryName, entry.header.size, entry.header.compressedSize);
      return { ...facts, read };

      function read(maxBytes: number): Buffer {
        requireDeclaredSize(facts, maxBytes);
        try {
          return requireRealSize(facts, entry.getData());
        } catch (error) {
          // The reader stops inflating at the size that the archive declares.
          if ((error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") throw tooMuchInflated(facts);
          throw error;
        }
      }
    }),
  );
}

/** Opens an archive of any size and reads from the disk only what is asked for. */
export async function openLargeArchive(path: string): Promise<Archive<Promise<Buffer>>> {
  return toArchive(
    await withZipFile(path, async (zip) => {
      const entries: ArchiveEntry<Promise<Buffer>>[] = [];
      for await (const entry of zip.eachEntry()) {
        const facts = describe(decodeName(entry.fileNameRaw), entry.uncompressedSize, entry.compressedSize);
        entries.push({ ...facts, read: (maxBytes) => readFromDisk(path, entry, facts, maxBytes) });
      }
      return entries;
    }),
  );
}

type EntryFacts = Omit<ArchiveEntry, "read">;

/** Refuses an entry that is too large by its own account. */
export function requireDeclaredSize(entry: Pick<EntryFacts, "name" | "expandedBytes">, maxBytes: number): void {
  if (entry.expandedBytes <= maxBytes) return;
  throw archiveError("ARCHIVE_ENTRY_SIZE_LIMIT", "Archive entry exceeds the size limit.", {
    entryName: entry.name,
    bytes: entry.expandedBytes,
    maxBytes,
  });
}

/** A refusal of an archive; it has no HTTP status, since only the caller knows what was asked of it. */
export function archiveError(code: string, message: string, detail: Record<string, unknown>): Error {
  return Object.assign(new Error(message), { code, detail });
}

const tooMuchInflated = ({ name, expandedBytes }: EntryFacts, bytes = expandedBytes + 1) =>
  archiveError("ARCHIVE_ENTRY_SIZE_LIMIT", "Archive entry exceeded its extraction limit.", {
    entryName: name,
    bytes,
    maxBytes: expandedBytes,
  });

function requireRealSize(facts: EntryFacts, content: Buffer): Buffer {
  if (content.length > facts.expandedBytes) throw tooMuchInflated(facts, content.length);
  return content;
}

async function readFromDisk(path: string, entry: yauzl.Entry, facts: EntryFacts, maxBytes: number): Promise<Buffer> {
  requireDeclaredSize(facts, maxBytes);
  if (facts.isDirectory) return Buffer.alloc(0);
  const content = await withZipFile(path, async (zip) => collect(await zip.openReadStreamPromise(entry), facts));
  if (crc32(content) !== entry.crc32) throw new Error(`Archive entry is damaged: ${facts.name}`);
  return content;
}

async function collect(stream: Readable, facts: EntryFacts): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let bytes = 0;
  for await (const piece of stream) {
    bytes += piece.length;
    if (bytes > facts.expandedBytes) throw tooMuchInflated(facts, bytes);
    pieces.push(piece);
  }
  return Buffer.concat(pieces, bytes);
}

/** The file is open only while it is read: an open one couldn't be moved or removed on Windows. */
async function withZipFile<Result>(path: string, use: (zip: yauzl.ZipFile) => Promise<Result>): Promise<Result> {
  const options = { lazyEntries: true, autoClose: false, decodeStrings: false, validateEntrySizes: false };
  const zip = await yauzl.openPromise(path, options);
  try {
    return await use(zip);
  } finally {
    zip.close();
  }
}

function toArchive<Content>(entries: ArchiveEntry<Content>[]): Archive<Content> {
  const byName = new Map(entries.map((entry) => [entry.name, entry]));
  return { entries, find: (name) => byName.get(name) };
}

function describe(name: string, expandedBytes: number, compressedBytes: number): EntryFacts {
  return { name, isDirectory: /[/\\]$/.test(name), expandedBytes, compressedBytes };
}

const NAME_DECODER = { decoder: { efs: true, encode: (name: string) => Buffer.from(name), decode: decodeName } };

/** Older Windows tools store names in the system's code page and don't say so; of these, the Chinese one is read. */
function decodeName(stored: Uint8Array): string {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(stored);
  } catch {
    return new TextDecoder("gb18030").decode(stored);
  }
}

function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
