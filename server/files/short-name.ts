import { extname } from "node:path";

const MAX_EXTENSION_LENGTH = 24;

/** Shortens the stem of a name that is too long. The extension stays: it tells what the file is. */
export function shortenName(
  name: string,
  { maxLength, maxBytes = Number.POSITIVE_INFINITY }: { maxLength: number; maxBytes?: number },
): string {
  if (name.length <= maxLength && Buffer.byteLength(name) <= maxBytes) return name;
  const extension = cutText(extname(name), MAX_EXTENSION_LENGTH);
  let stem = cutText(name, maxLength - extension.length);
  while (Buffer.byteLength(stem + extension) > maxBytes) stem = cutText(stem, stem.length - 1);
  return stem + extension;
}

/** Never leaves half of a character at the end. */
export function cutText(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}
