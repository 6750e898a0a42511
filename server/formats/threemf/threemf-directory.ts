import {
  END_RECORD_BYTES,
  ensure,
  hasDataDescriptor,
  isEncrypted,
  readDirectoryHeader,
  readEndRecord,
  readLocalHeader,
} from "../zip-records.ts";

export const MIN_3MF_BYTES = END_RECORD_BYTES;
export const MAX_3MF_BYTES = 64 * 1024 * 1024;
const MAX_3MF_ENTRIES = 1024;

export const STORED = 0;
export const DEFLATED = 8;

/** What a 3MF package says of one of its members. */
export interface PackageMember {
  name: string;
  /** One of the two above, or a rarer way of compression. */
  method: number;
  compressedBytes: number;
  expandedBytes: number;
  hasPlainSizes: boolean;
  /** Where its header begins and its content ends. */
  start: number;
  end: number;
}

/**
 * Walks the directory of a whole 3MF package and compares it with the members' own headers; no member is read.
 * Throws when the bytes are no sound 3MF package.
 */
export function readPackageDirectory(bytes: Buffer, { maxDirectoryBytes }: { maxDirectoryBytes: number }) {
  const directory = readEndRecord(bytes);
  ensure(directory.entries > 0 && directory.entries <= MAX_3MF_ENTRIES);
  ensure(directory.end - directory.start <= maxDirectoryBytes);
  const members: PackageMember[] = [];
  const names = new Set<string>();
  let offset = directory.start;
  for (let entry = 0; entry < directory.entries; entry++) {
    const { member, next } = readMember(bytes, offset, directory);
    const name = member.name.toLowerCase();
    ensure(!names.has(name));
    names.add(name);
    members.push(member);
    offset = next;
  }
  const modelParts = members.filter(({ name }) => /^3d\/[^/]+\.model$/i.test(name)).length;
  ensure(offset === directory.end && names.has("[content_types].xml") && modelParts > 0);
  return { members, modelParts };
}

function readMember(bytes: Buffer, offset: number, directory: { start: number; end: number }) {
  const listed = readDirectoryHeader(bytes, offset);
  const { name, flags, method, compressedBytes, expandedBytes, start } = listed;
  ensure(listed.end <= directory.end && !isEncrypted(flags) && name !== null && isSafeName(name));
  const own = readLocalHeader(bytes, start);
  ensure(own.name === name && own.flags === flags && own.method === method);
  const sizesAgree = own.compressedBytes === compressedBytes && own.expandedBytes === expandedBytes;
  ensure(sizesAgree || hasDataDescriptor(flags));
  const end = own.end + compressedBytes;
  ensure(end <= directory.start);
  const hasPlainSizes = listed.hasPlainSizes && own.hasPlainSizes;
  return { member: { name, method, compressedBytes, expandedBytes, hasPlainSizes, start, end }, next: listed.end };
}

/** A name that stays within the folder it is unpacked to; folders have no entry of their own in a package. */
function isSafeName(name: string): boolean {
  return !name.includes("\\") && !name.split("/").some((segment) => ["", ".", ".."].includes(segment));
}
