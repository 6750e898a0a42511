import { decodeUtf8 } from "./utf8-text.ts";

export const END_RECORD_BYTES = 22;

/** What stands in a ZIP archive in front of a member, and again in the archive's directory. */
interface MemberHeader {
  /** Null when it isn't written in UTF-8. */
  name: string | null;
  method: number;
  flags: number;
  compressedBytes: number;
  expandedBytes: number;
  /** False when the sizes are stated behind the content or in wider numbers, which not every reader knows. */
  hasPlainSizes: boolean;
  /** Where the header ends, its name and extra fields included. */
  end: number;
}

interface DirectoryHeader extends MemberHeader {
  /** Where the member begins. */
  start: number;
}

/** A failed test means the same everywhere: the bytes are no archive that we vouch for. */
export function ensure(holds: boolean): asserts holds {
  if (!holds) throw new Error("container_invalid");
}

/** Where an archive's directory lies, and of how many entries. */
interface Directory {
  entries: number;
  start: number;
  end: number;
}

/** Finds the directory. Its end record must be the archive's last bytes, so that nothing hides behind it. */
export function readEndRecord(bytes: Buffer): Directory {
  const record = bytes.length - END_RECORD_BYTES;
  ensure(record >= 0 && bytes.readUInt32LE(record) === 0x06054b50);
  ensure(bytes.readUInt16LE(record + 4) === 0 && bytes.readUInt16LE(record + 6) === 0);
  const entries = bytes.readUInt16LE(record + 8);
  const start = bytes.readUInt32LE(record + 16);
  ensure(entries === bytes.readUInt16LE(record + 10));
  if (start === STATED_ELSEWHERE) return readWideEndRecord(bytes, record);
  ensure(start + bytes.readUInt32LE(record + 12) === record);
  return { entries, start, end: record };
}

export function readDirectoryHeader(bytes: Buffer, offset: number): DirectoryHeader {
  const { header, widen } = readHeader(bytes, offset, { signature: 0x02014b50, flagsAt: 8, length: 46 });
  const start = widen(bytes.readUInt32LE(offset + 42));
  return { ...header, start, end: header.end + bytes.readUInt16LE(offset + 32) };
}

export function readLocalHeader(bytes: Buffer, offset: number): MemberHeader {
  return readHeader(bytes, offset, { signature: 0x04034b50, flagsAt: 6, length: 30 }).header;
}

/** From the flags on, both kinds of header hold the same fields. */
function readHeader(
  bytes: Buffer,
  offset: number,
  { signature, flagsAt, length }: { signature: number; flagsAt: number; length: number },
) {
  ensure(bytes.readUInt32LE(offset) === signature);
  const fields = offset + flagsAt;
  const flags = bytes.readUInt16LE(fields);
  const nameEnd = offset + length + bytes.readUInt16LE(fields + 20);
  const end = nameEnd + bytes.readUInt16LE(fields + 22);
  ensure(end <= bytes.length);
  const widen = wideNumbers(bytes.subarray(nameEnd, end));
  const statedExpanded = bytes.readUInt32LE(fields + 16);
  const statedCompressed = bytes.readUInt32LE(fields + 12);
  const header: MemberHeader = {
    name: decodeUtf8(bytes.subarray(offset + length, nameEnd)),
    method: bytes.readUInt16LE(fields + 2),
    flags,
    expandedBytes: widen(statedExpanded),
    compressedBytes: widen(statedCompressed),
    hasPlainSizes: !hasDataDescriptor(flags) && ![statedExpanded, statedCompressed].includes(STATED_ELSEWHERE),
    end,
  };
  return { header, widen };
}

export function isEncrypted(flags: number): boolean {
  return (flags & 1) !== 0;
}

/** The sizes weren't known yet when the header in front of the member was written. */
export function hasDataDescriptor(flags: number): boolean {
  return (flags & 8) !== 0;
}

/** Stands where a number doesn't fit, and where careful writers leave room from the start. */
const STATED_ELSEWHERE = 0xffffffff;

/** The wide end record and the pointer to it lie between the directory and the ordinary end record. */
function readWideEndRecord(bytes: Buffer, endRecord: number): Directory {
  const pointer = endRecord - 20;
  const record = pointer - 56;
  ensure(record >= 0 && bytes.readUInt32LE(pointer) === 0x07064b50 && bytes.readUInt32LE(record) === 0x06064b50);
  const [entries, length, start] = [32, 40, 48].map((place) => Number(bytes.readBigUInt64LE(record + place)));
  ensure(start! + length! === record);
  return { entries: entries!, start: start!, end: record };
}

const WIDE_NUMBERS_FIELD = 1;

/** Answers a stated number, or the next one of the extra field that holds those stated elsewhere. */
function wideNumbers(extra: Buffer): (stated: number) => number {
  let field = 0;
  while (field + 4 <= extra.length && extra.readUInt16LE(field) !== WIDE_NUMBERS_FIELD) {
    field += 4 + extra.readUInt16LE(field + 2);
  }
  let next = field + 4;
  return (stated) => {
    if (stated !== STATED_ELSEWHERE) return stated;
    next += 8;
    return Number(extra.readBigUInt64LE(next - 8));
  };
}
