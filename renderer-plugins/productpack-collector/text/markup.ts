import { isPlainRecord } from "../../../common/exact-record.ts";
import { decodeEntities } from "./entities.ts";

/**
 * Reads markup as text, without building a document of it. A page can hold millions of characters that somebody has
 * chosen: whatever stands there, each function goes through it once and never back.
 */

interface MarkupElement {
  /** The opening tag with its attributes, from "<" to ">". */
  openingTag: string;
  /** What stands before the next closing tag: elements within elements aren't told apart. */
  content: string;
  start: number;
  end: number;
}

interface ElementSearch {
  /** An element with more content than this isn't one. */
  longestContent?: number;
  /** Decides by the opening tag whether this is an element that is looked for. */
  accepts?: (openingTag: string) => boolean;
}

/** Every element with one of these names, or with any, one after the other and never one within another. */
export function* elements(
  markup: string,
  names: readonly string[] = [],
  { longestContent = Number.POSITIVE_INFINITY, accepts = () => true }: ElementSearch = {},
): Generator<MarkupElement> {
  const nextOpening = searchTags(markup, "<", names);
  const nextClosing = searchTags(markup, "</", names);
  let position = 0;
  for (;;) {
    const opening = nextOpening(position);
    const closing = opening && nextClosing(opening.end);
    if (!closing) return;
    position = opening.end;
    if (closing.start - opening.end > longestContent) continue;
    const openingTag = markup.slice(opening.start, opening.end);
    if (!accepts(openingTag)) continue;
    yield {
      openingTag,
      content: markup.slice(opening.end, closing.start),
      start: opening.start,
      end: closing.end,
    };
    position = closing.end;
  }
}

/** Every opening tag with one of these names, or with any, from "<" to ">". */
export function* openingTags(markup: string, ...names: string[]): Generator<string> {
  const next = searchTags(markup, "<", names);
  for (let tag = next(0); tag; tag = next(tag.end)) yield markup.slice(tag.start, tag.end);
}

/** The attributes of a tag that have a value, by their names in small letters. */
export function getAttrs(tag: string): Record<string, string> {
  const pairs = Array.from(tag.matchAll(ATTRIBUTE), ([, name = "", double, single, bare]) => [
    name.toLowerCase(),
    decodeEntities(double ?? single ?? bare ?? ""),
  ]);
  return Object.fromEntries(pairs);
}

// Only the beginning of a name may begin a match, else a long name without a value is read anew from each letter.
const ATTRIBUTE = /(?<![\w:.@-])([\w:.@-]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/g;

/** What stands in each script whose opening tag has this attribute with this value. */
export function* scriptContents(markup: string, attribute: string, value: string): Generator<string> {
  for (const { openingTag, content } of elements(markup, ["script"])) {
    if (getAttrs(openingTag)[attribute]?.toLowerCase() === value.toLowerCase()) yield content;
  }
}

/** The text in the first element of this name. */
export function getTagContent(markup: string, name: string): string {
  const [first] = elements(markup, [name]);
  return cleanText(first?.content);
}

/** What the first filled <meta> with one of these names says. The page's order decides, not that of the names. */
export function getMetaContent(markup: string, names: readonly string[]): string {
  const wanted = names.map((name) => name.toLowerCase());
  for (const tag of openingTags(markup, "meta")) {
    const { property, name, content } = getAttrs(tag);
    if (content && wanted.includes((property || name || "").toLowerCase())) return cleanText(content);
  }
  return "";
}

/** A value as one line of text, without the markup that it may contain. */
export function cleanText(value: unknown): string {
  const text = decodeEntities(textOf(value));
  return withoutMarkup(text)
    .replace(/\s{2,}|[^\S ]/g, " ")
    .trim();
}

/** A value of any kind as text: the elements of a list one after the other, but for the records among them. */
export function textOf(value: unknown): string {
  if (typeof value === "string") return value;
  const texts: string[] = [];
  const waiting = [value];
  while (waiting.length > 0) {
    const next = waiting.pop();
    if (Array.isArray(next) && next.length > 0) for (const element of next.toReversed()) waiting.push(element);
    else if (!isPlainRecord(next)) texts.push(String(next ?? ""));
  }
  return texts.join(",");
}

/** The markup with a blank in the place of each of these elements of it. */
export function without(markup: string, unwanted: Iterable<MarkupElement>): string {
  const kept: string[] = [];
  let position = 0;
  for (const { start, end } of unwanted) {
    kept.push(markup.slice(position, start));
    position = end;
  }
  return [...kept, markup.slice(position)].join(" ");
}

function withoutMarkup(text: string): string {
  if (!text.includes("<")) return text;
  const withoutScripts = without(text, elements(text, ["script"]));
  return withoutTags(without(withoutScripts, elements(withoutScripts, ["style"])));
}

function withoutTags(text: string): string {
  // No tag ends behind the last ">": there, each "<" would be followed to the end of the text in vain.
  const end = text.lastIndexOf(">") + 1;
  return text.slice(0, end).replace(/<[^>]+>/g, " ") + text.slice(end);
}

/**
 * Finds the next tag from a position on. The positions asked for must grow: what was found is kept until they have
 * passed it, and where nothing was found, nothing is looked for again.
 */
function searchTags(markup: string, bracket: "<" | "</", names: readonly string[]) {
  const beginning = new RegExp(
    names.length > 0 ? `${bracket}(?:${names.join("|")})(?![\\w:-])` : `${bracket}[a-z]`,
    "gi",
  );
  let found: { start: number; end: number } | undefined = { start: -1, end: 0 };
  return (from: number) => {
    if (!found || found.start >= from) return found;
    beginning.lastIndex = from;
    const start = beginning.exec(markup)?.index ?? -1;
    const end = start < 0 ? 0 : markup.indexOf(">", start) + 1;
    found = end > 0 ? { start, end } : undefined;
    return found;
  };
}
