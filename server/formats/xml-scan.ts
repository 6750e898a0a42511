/**
 * Mesh files hold millions of tags: they are scanned as text, without building a document.
 * The attributes of a tag may hold ">" in quotes, never "<".
 */
const OUTSIDE_QUOTES = `[^<>"']*`;
const QUOTED = `(?:"[^"<]*"|'[^'<]*')`;
const ATTRIBUTES = `${OUTSIDE_QUOTES}(?:${QUOTED}${OUTSIDE_QUOTES})*`;

/** A tag of exactly this name, its attributes as the first group. A self-closing one ends in "/" there. */
export function tagPattern(name: string): RegExp {
  return new RegExp(`<${name}(?![\\w:.-])(${ATTRIBUTES})>`, "g");
}

const attributePatterns = new Map<string, RegExp>();

/** The value of an attribute of that name, with or without a namespace prefix. Only double quotes count. */
export function getAttr(tag: string, name: string): string | undefined {
  let pattern = attributePatterns.get(name);
  if (!pattern) {
    pattern = new RegExp(String.raw`(?:^|\s)(?:[\w:]+:)?${name}="([^"]*)"`);
    attributePatterns.set(name, pattern);
  }
  return pattern.exec(tag)?.[1];
}

/** A value as its writer meant it: "&amp;" stands for "&". */
export function unescapeXml(value: string): string {
  return value.replace(/&(?:#(\d+)|#x([\da-f]+)|(amp|lt|gt|quot|apos));/gi, (written, decimal, hex, name) => {
    if (name) return NAMED_CHARACTERS[name.toLowerCase() as keyof typeof NAMED_CHARACTERS];
    const code = decimal ? Number.parseInt(decimal, 10) : Number.parseInt(hex, 16);
    return code <= 0x10ffff ? String.fromCodePoint(code) : written;
  });
}

/** One character that XML knows no way to write would make the whole document unreadable. */
export function escapeXml(text: string): string {
  return text.replace(/[\p{Cc}\uFFFE\uFFFF]/gu, "").replace(/[&<>"']/g, (character) => ESCAPED[character]!);
}

const NAMED_CHARACTERS = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };
const ESCAPED: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&apos;",
};
