import { win32 } from "node:path";
import { shortenName } from "../../server/files/short-name.ts";

const MAX_LENGTH = 140;
/** File systems take 255; the rest is room for a number. */
const MAX_BYTES = 240;

/** The last part of a path as the name of a copy that every volume takes. */
export function safeImportTicketName(value: string, fallback = "asset"): string {
  const name = win32.basename(value || fallback);
  const extension = win32.extname(name);
  const stem = name
    .slice(0, name.length - extension.length)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no volume of Windows takes them
    .replace(/[\u0000-\u001f<>:"/\\|?*]/g, "_")
    .replace(/[. ]+$/, "")
    .trim();
  return shortenName((stem || fallback) + extension, { maxLength: MAX_LENGTH, maxBytes: MAX_BYTES });
}
