import { type FileHandle, open } from "node:fs/promises";
import { pipeline } from "node:stream";
import { crc32, createInflateRaw } from "node:zlib";
import yauzl from "yauzl";
import { whenScanned } from "./held-files.ts";

// What of a ZIP archive is read from the disk, and how: in large pieces, since small ones take twice as long. The file
// is open only while it is read: an open one couldn't be moved or removed on Windows.

const LARGEST_PIECE_BYTES = 1024 * 1024;
/** For files that are smaller, or say so. */
const SMALLEST_PIECE_BYTES = 16 * 1024;

const LOCAL_HEADER_BYTES = 30;
const LOCAL_HEADER_SIGNATURE = 0x04034b50;
const DEFLATED = 8;

/** The code of the error for content that can't be unpacked, or isn't what was packed. */
export const DAMAGED_ENTRY = "ARCHIVE_ENTRY_DAMAGED";

const damagedEntry = ({ fileNameRaw }: yauzl.Entry) =>
  Object.assign(new Error(`Archive entry is damaged: ${fileNameRaw}`), { code: DAMAGED_ENTRY });

/** How much an archive says of its entries; without their content. */
export interface EntryListSize {
  entries: number;
  bytes: number;
}

/** What the archive says of its entries. The check comes before they are read, and can refuse them. */
export async function readEntryList(path: string, checkSize?: (list: EntryListSize) => void): Promise<yauzl.Entry[]> {
  const file = await whenScanned(() => open(path));
  try {
    const { size } = await file.stat();
    const options = { autoClose: false, decodeStrings: false, validateEntrySizes: false };
    const zip = await yauzl.fromRandomAccessReaderPromise(new ReadAhead(file), size, options);
    // The list stands at the end of the archive. (This is a number, whatever its type says.)
    checkSize?.({ entries: zip.entryCount, bytes: size - Number(zip.readEntryCursor) });
    const entries: yauzl.Entry[] = [];
    for await (const entry of zip.eachEntry()) entries.push(entry);
    return entries;
  } finally {
    await file.close();
  }
}

/** The content of an entry piece by piece, however much it is. What is damaged fails, at the latest at its end. */
export async function* unpackEntry(path: string, entry: yauzl.Entry): AsyncGenerator<Buffer> {
  if (!entry.canDecodeFileData()) throw new Error("Archive entry is encrypted or packed in an unknown way.");
  const packed = readPacked(path, entry);
  const content = entry.compressionMethod === DEFLATED ? inflate(packed, entry.uncompressedSize) : packed;
  let checksum = 0;
  try {
    for await (const piece of content) {
      checksum = crc32(piece, checksum);
      yield piece;
    }
  } catch (error) {
    throw (error as NodeJS.ErrnoException).code?.startsWith("Z_") ? damagedEntry(entry) : error;
  }
  if (checksum !== entry.crc32) throw damagedEntry(entry);
}

function inflate(packed: AsyncIterable<Buffer>, expectedBytes: number): AsyncIterable<Buffer> {
  const chunkSize = Math.min(Math.max(expectedBytes + 1, SMALLEST_PIECE_BYTES), LARGEST_PIECE_BYTES);
  return pipeline(packed, createInflateRaw({ chunkSize }), () => {}); // whoever reads it meets the errors
}

async function* readPacked(path: string, entry: yauzl.Entry): AsyncGenerator<Buffer> {
  const file = await whenScanned(() => open(path));
  try {
    const header = await readFrom(file, entry.relativeOffsetOfLocalHeader, LOCAL_HEADER_BYTES);
    if (header.length < LOCAL_HEADER_BYTES || header.readUInt32LE(0) !== LOCAL_HEADER_SIGNATURE)
      throw damagedEntry(entry);
    const [nameBytes, extraBytes] = [header.readUInt16LE(26), header.readUInt16LE(28)];
    let position = entry.relativeOffsetOfLocalHeader + LOCAL_HEADER_BYTES + nameBytes + extraBytes;
    const end = position + entry.compressedSize;
    while (position < end) {
      const piece = await readFrom(file, position, Math.min(end - position, LARGEST_PIECE_BYTES));
      if (piece.length === 0) throw damagedEntry(entry);
      yield piece;
      position += piece.length;
    }
  } finally {
    await file.close();
  }
}

async function readFrom(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position);
  return buffer.subarray(0, bytesRead);
}

/** The list of entries takes two reads for each: nearly all of them are answered from what was read before. */
class ReadAhead extends yauzl.RandomAccessReader {
  readonly #file: FileHandle;
  #piece: Buffer = Buffer.alloc(0);
  #position = 0;

  constructor(file: FileHandle) {
    super();
    this.#file = file;
  }

  override read(
    target: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null) => void,
  ): void {
    const answer = (error: Error | null) => setImmediate(callback, error);
    this.#copy(target, offset, length, position).then(() => answer(null), answer);
  }

  async #copy(target: Buffer, offset: number, length: number, position: number): Promise<void> {
    const isThere = position >= this.#position && position + length <= this.#position + this.#piece.length;
    if (!isThere) {
      this.#piece = await readFrom(this.#file, position, Math.max(length, LARGEST_PIECE_BYTES));
      this.#position = position;
    }
    const start = position - this.#position;
    if (start + length > this.#piece.length) throw new Error("Archive ends too early.");
    this.#piece.copy(target, offset, start, start + length);
  }
}
