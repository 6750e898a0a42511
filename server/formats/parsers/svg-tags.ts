export interface SvgTag {
  /** In lower case. */
  name: string;
  /** What stands between the name and the closing bracket. */
  attributeText: string;
  isClosing: boolean;
  isSelfClosing: boolean;
  start: number;
  end: number;
}

/** Up to that many tags of a markup text, in order. Every character is looked at a fixed number of times at most. */
export function readTags(text: string, maxTags: number): SvgTag[] {
  const tags: SvgTag[] = [];
  let start = text.indexOf("<");
  while (start !== -1 && tags.length < maxTags) {
    const skipped = NO_TAGS.find(({ opening }) => text.startsWith(opening, start));
    const name = skipped ? null : nameAt(text, start);
    let end = start + 1;
    if (skipped || name) {
      const closing = skipped?.closing ?? ">";
      const found = text.indexOf(closing, start + 1);
      if (found === -1) break; // whatever follows is inside of this one
      end = found + closing.length;
    }
    if (name) tags.push(toTag(text, start, end, name));
    start = text.indexOf("<", end);
  }
  return tags;
}

/** The quoted attributes of a tag, names in lower case. A name counts only from its beginning, not from within. */
export function readAttributes({ attributeText }: SvgTag): { name: string; value: string }[] {
  const found = attributeText.matchAll(/(?<![\w:.-])([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g);
  return Array.from(found, ([, name, double, single]) => ({
    name: name!.toLowerCase(),
    value: double ?? single ?? "",
  }));
}

const NO_TAGS = [
  { opening: "<!--", closing: "-->" },
  { opening: "<![CDATA[", closing: "]]>" },
  { opening: "<?", closing: "?>" },
];

const TAG_BEGINNING = /<(\/?)([a-z][\w:.-]*)/iy;

function nameAt(text: string, start: number): RegExpExecArray | null {
  TAG_BEGINNING.lastIndex = start;
  return TAG_BEGINNING.exec(text);
}

function toTag(text: string, start: number, end: number, [beginning, slash, name]: RegExpExecArray): SvgTag {
  const attributeText = text.slice(start + beginning.length, end - 1);
  const isSelfClosing = attributeText.trimEnd().endsWith("/");
  return { name: name!.toLowerCase(), attributeText, isClosing: slash === "/", isSelfClosing, start, end };
}
