import { isUtf8 } from "node:buffer";

/** The text without its byte-order mark, or null when the bytes aren't UTF-8 throughout. */
export function decodeUtf8(bytes: Buffer): string | null {
  if (!isUtf8(bytes)) return null;
  const text = bytes.toString("utf8");
  return text.startsWith("\uFEFF") ? text.slice(1) : text;
}
