import { cleanText, elements, getAttrs, openingTags } from "../../text/markup.ts";

/**
 * How an element is known: by an attribute that contains this text. The beginning of the attribute's name is left open, so
 * "id" is also "data-testid". Marks hold only letters, digits, "-" and "_".
 */
export type Mark = readonly [attribute: string, text: string];

/** What the first of these marks says that says anything. */
export function firstMarkedText(markup: string, marks: readonly Mark[]): string {
  for (const mark of marks) {
    const [text] = markedTexts(markup, mark);
    if (text) return text;
  }
  return "";
}

/** What each element with this mark says, up to the first closing tag within it. */
export function* markedTexts(markup: string, [attribute, text]: Mark): Generator<string> {
  const mark = new RegExp(text, "i");
  if (!mark.test(markup)) return;
  const isMarked = (tag: string) =>
    mark.test(tag) &&
    Object.entries(getAttrs(tag)).some(([name, value]) => name.endsWith(attribute) && mark.test(value));
  for (const { content } of elements(markup, [], { accepts: isMarked })) yield cleanText(content);
}

/** What the first tag says about itself of which this attribute has exactly this value. */
export function contentByAttr(markup: string, attribute: string, value: string): string {
  const mark = new RegExp(value, "i");
  if (!mark.test(markup)) return "";
  for (const tag of openingTags(markup)) {
    if (!mark.test(tag)) continue;
    const { [attribute]: found = "", content } = getAttrs(tag);
    if (content && found.toLowerCase() === value.toLowerCase()) return cleanText(content);
  }
  return "";
}
