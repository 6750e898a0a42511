/** The tags in a typed text. A comma parts them, a Chinese one too: the server can't look for a tag that holds one. */
export function readTags(text: string): string[] {
  return text
    .split(/[,，]/)
    .map((piece) => piece.trim())
    .filter(Boolean);
}
