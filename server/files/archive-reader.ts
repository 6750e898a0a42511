import { readFileSync } from "node:fs";
import AdmZip from "adm-zip";
import yauzl from "yauzl";
import { readFormerName, readNames, type StoredName } from "./archive-names.ts";
import { type EntryListSize, readEntryList, unpackEntry } from "./archive-on-disk.ts";
import { whenScannedSync } from "./held-files.ts";

/** An opened ZIP archive. Opening it reads the list of entries and inflates nothing. */
export interface Archive<Content = Buffer, Entry = ArchiveEntry<Content>> {
  /** In the archive's own order, folders included. */
  entries: readonly Entry[];
  /** The entry of exactly this name, or of one that former releases have read in its place. */
  find(name: string): Entry | undefined;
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

/** An entry of an archive that is read from the disk. */
export interface StreamedEntry extends ArchiveEntry<Promise<Buffer>> {
  /** The kind of file that it was where the archive was made, as Unix has it: a link, for one. 0 when that isn't said. */
  unixFileType: number;
  /** The content piece by piece, however much it is: the archive may say less. It fails when it is damaged. */
  stream(): AsyncIterable<Buffer>;
  /** The same, for who relies on the size that the archive says. The last piece only comes when all is well. */
  streamAsDeclared(): AsyncIterable<Buffer>;
}

/** Opens an archive that fits into memory, from its path or its bytes. */
export function openArchive(source: string | Uint8Array): Archive {
  const bytes = typeof source === "string" ? whenScannedSync(() => readFileSync(source)) : asBuffer(source);
  const entries = new AdmZip(bytes, { noSort: true, ...NAME_DECODER }).getEntries();
  const storedNames = entries.map(({ rawEntryName, header, extra }) => ({
    bytes: rawEntryName,
    flags: header.flags,
    extraFields: readExtraFields(extra),
  }));
  const names = readNames(storedNames);
  return toArchive(
    entries.map((entry, index) => {
      const facts = describe(names[index]!, entry.header.size, entry.header.compressedSize);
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
    storedNames,
  );
}

/** Opens an archive of any size and reads from the disk only what is asked for. */
export async function openLargeArchive(
  path: string,
  checkListSize?: (list: EntryListSize) => void,
): Promise<Archive<Promise<Buffer>, StreamedEntry>> {
  const entries = await readEntryList(path, checkListSize);
  const storedNames = entries.map(({ fileNameRaw, generalPurposeBitFlag, extraFields }) => ({
    bytes: fileNameRaw,
    flags: generalPurposeBitFlag,
    extraFields,
  }));
  const names = readNames(storedNames);
  return toArchive(
    entries.map((entry, index) => {
      const facts = describe(names[index]!, entry.uncompressedSize, entry.compressedSize);
      const unixFileType = (entry.externalFileAttributes >>> 16) & 0xf000;
      return { ...facts, unixFileType, stream, streamAsDeclared: () => checkSize(stream(), facts), read };

      function stream(): AsyncIterable<Buffer> {
        return unpackEntry(path, entry);
      }

      async function read(maxBytes: number): Promise<Buffer> {
        requireDeclaredSize(facts, maxBytes);
        return facts.isDirectory ? Buffer.alloc(0) : collect(stream(), facts);
      }
    }),
    storedNames,
  );
}

/** The code of the error for an entry that is larger than it may be, or than it says. */
export const ENTRY_TOO_LARGE = "ARCHIVE_ENTRY_SIZE_LIMIT";

type EntryFacts = Omit<ArchiveEntry, "read">;

/** Refuses an entry that is too large by its own account. */
export function requireDeclaredSize(entry: Pick<EntryFacts, "name" | "expandedBytes">, maxBytes: number): void {
  if (entry.expandedBytes <= maxBytes) return;
  throw archiveError(ENTRY_TOO_LARGE, "Archive entry exceeds the size limit.", {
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
  archiveError(ENTRY_TOO_LARGE, "Archive entry exceeded its extraction limit.", {
    entryName: name,
    bytes,
    maxBytes: expandedBytes,
  });

function requireRealSize(facts: EntryFacts, content: Buffer): Buffer {
  if (content.length > facts.expandedBytes) throw tooMuchInflated(facts, content.length);
  return content;
}

async function* checkSize(content: AsyncIterable<Buffer>, facts: EntryFacts): AsyncGenerator<Buffer> {
  let bytes = 0;
  let last: Buffer | undefined;
  for await (const piece of content) {
    bytes += piece.length;
    if (bytes > facts.expandedBytes) throw tooMuchInflated(facts, bytes);
    if (last) yield last;
    last = piece;
  }
  if (bytes < facts.expandedBytes) throw new Error("Archive entry is smaller than the archive says.");
  if (last) yield last;
}

async function collect(content: AsyncIterable<Buffer>, facts: EntryFacts): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let bytes = 0;
  for await (const piece of content) {
    bytes += piece.length;
    if (bytes > facts.expandedBytes) throw tooMuchInflated(facts, bytes);
    pieces.push(piece);
  }
  return Buffer.concat(pieces, bytes);
}

function toArchive<Entry extends { name: string }>(entries: readonly Entry[], storedNames: readonly StoredName[]) {
  const byName = new Map(entries.map((entry) => [entry.name, entry]));
  let byFormerName: typeof byName | undefined; // rarely asked for
  return { entries, find: (name: string) => byName.get(name) ?? findFormer(name) };

  function findFormer(name: string): Entry | undefined {
    byFormerName ??= new Map(entries.map((entry, index) => [readFormerName(storedNames[index]!), entry]));
    return byFormerName.get(name);
  }
}

function describe(name: string, expandedBytes: number, compressedBytes: number): EntryFacts {
  return { name, isDirectory: /[/\\]$/.test(name), expandedBytes, compressedBytes };
}

/**
 * The reader only has to keep the names apart. In names with slashes it would look for folders, which takes gigabytes when
 * a single one has thousands of them.
 */
const NAME_DECODER = {
  decoder: {
    efs: true,
    encode: (name: string) => Buffer.from(name),
    decode: (name: Uint8Array) => asBuffer(name).toString("hex"),
  },
};

/** None when they are damaged: no content needs them. */
function readExtraFields(bytes: Buffer): StoredName["extraFields"] {
  try {
    return yauzl.parseExtraFields(bytes);
  } catch {
    return [];
  }
}

function asBuffer(bytes: Uint8Array): Buffer {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}
