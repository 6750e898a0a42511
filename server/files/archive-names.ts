import { isAscii, isUtf8 } from "node:buffer";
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
/** Real files have no longer names. To judge these would hold up everybody, when a hostile archive is full of them. */
const LONGEST_PATH_BYTES = 4096;

/** What tools on a Western Windows mean by the bytes from 0x80 on. */
const WESTERN_LETTERS =
  "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0";
const chinese = new TextDecoder("gb18030");
/** The letters beyond English ones by that code page, and the bytes that can't be part of one. */
const CHINESE_LETTERS = /(?:[\x81-\xfe]\d){2}|[\x81-\xfe][@-~\x80-\xfe]|[\x80-\xff]/g;
/** Those in daily use. */
const IS_USUAL_CHINESE = /^(?:[\0-\x7f]*[\xa1-\xf7][\xa1-\xfe])+[\0-\x7f]*$/;
/** Western letters that no word has side by side, or half a letter that looks like a sign: a separator, even. */
const NOT_WESTERN = /[\xa1-\xa3\xb0-\xf7][\xa1-\xfe]|[\x80-\xff][\\|]/;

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
  const isClear = isAscii(bytes) || (flags & SAYS_UTF8 && isUtf8(bytes)) || bytes.length > LONGEST_PATH_BYTES;
  return isClear ? bytes.toString() : undefined;
}

/** A tool that doesn't say how it writes names writes them all alike, and a short one alone can be read in several ways. */
function chooseDecoder(names: readonly Buffer[]): (name: Buffer) => string {
  const unclear = names.filter((name) => !isClearlyUtf8(name));
  const others = unclear.filter((name) => !isUtf8(name));
  const isUtf8Likely = unclear.length < names.length || unclear.some((name) => hasWords(name.toString()));
  const isChinese = others.length > 0 ? !areWestern(others) : !isUtf8Likely;
  // Somebody may have added files by another tool.
  if (isChinese) return (name) => (isClearlyUtf8(name) ? name.toString() : decodeChinese(name));
  return (name) => (isUtf8(name) ? name.toString() : decodeWestern(name));
}

/** Some letters have two bytes there, as Chinese ones in their own code page: "头" could be an old Greek letter. */
function isClearlyUtf8(name: Buffer): boolean {
  return isUtf8(name) && (/[\u0800-\uffff]/.test(name.toString()) || !IS_USUAL_CHINESE.test(name.toString("latin1")));
}

function areWestern(names: readonly Buffer[]): boolean {
  if (names.some((name) => NOT_WESTERN.test(name.toString("latin1")))) return false;
  return names.some((name) => hasWords(decodeWestern(name)));
}

/** Whether it looks like a name in a European or Near Eastern language, and not like one misread. */
function hasWords(name: string): boolean {
  const parts = name.replace(/\.\w+$/, "").split(/[/\\]/);
  return parts.some(
    (part) =>
      // An English letter or a digit has to be beside the others: "ê¾ v4" is "報 v4" misread.
      /^(?=.*([a-z\d][^ -~]|[^ -~][a-z]))[ -~\u00a0-\u017fƠơƯư\p{M}]+$/iu.test(part) ||
      /\p{sc=Greek}{2}|\p{sc=Cyrillic}{2}|\p{sc=Hebrew}{2}|\p{sc=Arabic}{2}/u.test(part),
  );
}

/** What can't be read stays apart, so that no two names become one. */
function decodeChinese(name: Buffer): string {
  const readLetter = (bytes: string) =>
    bytes.length === 1 ? readWesternLetter(bytes) : chinese.decode(Buffer.from(bytes, "latin1"));
  return name.toString("latin1").replace(CHINESE_LETTERS, readLetter);
}

function decodeWestern(name: Buffer): string {
  return name.toString("latin1").replace(/[\x80-\xff]/g, readWesternLetter);
}

function readWesternLetter(byte: string): string {
  return WESTERN_LETTERS[byte.charCodeAt(0) - 0x80]!;
}
