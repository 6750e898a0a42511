import { isUtf8 } from "node:buffer";
import { crc32 } from "node:zlib";

/** What an archive says of an entry's name. */
export interface StoredName {
  bytes: Buffer;
  /** The entry's general flags: one of them says that the name is UTF-8. */
  flags: number;
  extraFields: readonly { id: number; data: Buffer }[];
}

const SAYS_UTF8 = 0x800;
const UNICODE_PATH = 0x7075;

/** What Western Windows tools write for the bytes from 0x80 on, and "ß" for 0xe1. Chinese names need others, too. */
const WESTERN_LETTERS = "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑ";
const NOT_WESTERN = /[\xa6-\xe0\xe2-\xff]/;
/** Chinese letters take three bytes there. Two could as well be one letter of their own code page. */
const IS_LONG_IN_UTF8 = /[\u0800-\uffff]/;

const chinese = new TextDecoder("gb18030");

/** The names of all entries of an archive, each as it says, or as the tool writes that made the archive. */
export function readNames(stored: readonly StoredName[]): string[] {
  const said = stored.map(readSaidName);
  const decode = chooseDecoder(stored.filter((_, index) => said[index] === undefined).map(({ bytes }) => bytes));
  return stored.map(({ bytes }, index) => said[index] ?? decode(bytes));
}

/** As former releases read a name: what they have stored may still lead to it. */
export function readFormerName({ bytes }: StoredName): string {
  return isUtf8(bytes) ? bytes.toString() : chinese.decode(bytes);
}

function readSaidName({ bytes, flags, extraFields }: StoredName): string | undefined {
  const field = extraFields.find(({ id }) => id === UNICODE_PATH)?.data;
  // It has the checksum of the name beside it: who renames a file may leave the field as it was.
  if (field && field.length > 5 && field[0] === 1 && field.readUInt32LE(1) === crc32(bytes))
    return field.toString("utf8", 5);
  return flags & SAYS_UTF8 && isUtf8(bytes) ? bytes.toString() : undefined;
}

/** A tool that doesn't say how it writes names writes them all alike: "头.stl" alone could also be UTF-8. */
function chooseDecoder(names: readonly Buffer[]): (name: Buffer) => string {
  const isWestern = names.every((name) => isUtf8(name) || !NOT_WESTERN.test(name.toString("latin1")));
  if (isWestern) return (name) => (isUtf8(name) ? name.toString() : decodeWestern(name));
  // Somebody may have added files by another tool.
  return (name) => (isUtf8(name) && IS_LONG_IN_UTF8.test(name.toString()) ? name.toString() : chinese.decode(name));
}

function decodeWestern(name: Buffer): string {
  const readLetter = (byte: string) => WESTERN_LETTERS[byte.charCodeAt(0) - 0x80] ?? "ß";
  return name.toString("latin1").replace(/[\x80-\xff]/g, readLetter);
}
