import { basename } from "node:path";
import { containsCredential } from "../../../common/import-contract-values.ts";
import { cutText, shortenName } from "../../files/short-name.ts";

const EAGLE_MEDIA_EXT_RE = /^[a-z0-9]{1,10}$/;
const MAX_TEXT_LENGTH = 240;
const MAX_TAG_LENGTH = 120;
const MAX_TAGS = 60;
const MAX_NOTES_LENGTH = 12_000;
const MAX_FILENAME_LENGTH = 180;
/** File systems take 255, and the asset's id before the name needs 43 of them. */
const MAX_FILENAME_BYTES = 200;
const MAX_LIBRARY_NAME_LENGTH = 160;

const ADDRESS = /^[a-z][a-z0-9+.-]*:\/\//i;
const ASSIGNED_CREDENTIAL =
  /(?:token|cookie|authorization|signature|sig|api[_-]?key)\s*[:=]\s*(?:(?:bearer|basic)\s+)?[^\s,;]+/gi;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
const CONTROL_CHARACTERS = /[\u0000-\u001f]/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
const CONTROL_CHARACTERS_WITHIN_LINES = /[\u0000-\u0008\u000b-\u001f]/g;
/** What some volumes take in no name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are among it
const FORBIDDEN_IN_NAMES = /[\u0000-\u001f<>:"|?*]/g;

/** What somebody has written into Eagle's metadata, as a text. */
export function eagleText(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

/** One line of text. An address, and what holds a credential, gives way to the fallback. */
export function safeEagleText(value: unknown, fallback = "", max = MAX_TEXT_LENGTH): string {
  const line = withoutControlCharacters(eagleText(value)).replace(/\s+/g, " ").trim();
  const text = cutText(line, max);
  return text === "" || containsCredential(text) || ADDRESS.test(text) ? fallback : text;
}

export function safeEagleTags(value: unknown): string[] {
  const tags = new Set<string>();
  for (const given of Array.isArray(value) ? value : []) {
    if (tags.size === MAX_TAGS) break;
    const tag = safeEagleText(given, "", MAX_TAG_LENGTH).toLowerCase();
    if (tag) tags.add(tag);
  }
  return [...tags];
}

/** Notes keep their lines. */
export function safeEagleNotes(value: unknown): string {
  const notes = eagleText(value)
    .replace(/\r\n?/g, "\n")
    .replace(CONTROL_CHARACTERS_WITHIN_LINES, "")
    .replace(ASSIGNED_CREDENTIAL, "[redacted]");
  return cutText(notes.trim(), MAX_NOTES_LENGTH);
}

export function safeEagleFilename(value: unknown, fallback: string): string {
  const name = lastSegment(eagleText(value)).replace(FORBIDDEN_IN_NAMES, "_").replace(/\s+/g, " ").trim();
  return shortenName(name, { maxLength: MAX_FILENAME_LENGTH, maxBytes: MAX_FILENAME_BYTES }) || fallback;
}

/** In small letters and without the dot; null for what is no extension of a media file. */
export function safeEagleExtension(value: unknown): string | null {
  const extension = eagleText(value).replace(/^\./, "").toLowerCase().trim();
  return EAGLE_MEDIA_EXT_RE.test(extension) ? extension : null;
}

export function libraryDisplayName(libraryPath: string): string {
  return safeEagleText(basename(libraryPath).replace(/\.library$/i, ""), "Eagle Library", MAX_LIBRARY_NAME_LENGTH);
}

/** What an item is called: of a path only its end. Null when that is empty or holds a credential. */
export function eagleDisplayName(value: unknown): string | null {
  const leaf = lastSegment(withoutControlCharacters(eagleText(value)).trim()).trim();
  const name = cutText(leaf.replace(FORBIDDEN_IN_NAMES, "_"), MAX_TEXT_LENGTH);
  return name === "" || containsCredential(name) ? null : name;
}

function withoutControlCharacters(text: string): string {
  return text.replace(CONTROL_CHARACTERS, "");
}

/** Some names hold a whole path, in the form of their own platform. */
function lastSegment(text: string): string {
  return text.split(/[/\\]/).at(-1)!;
}
