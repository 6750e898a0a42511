/** Each key with its English and its Chinese wording: two texts, or two functions of the same arguments. */
export type Texts = Readonly<Record<string, readonly [en: string, zh: string] | readonly [en: Sentence, zh: Sentence]>>;

/** Builds a text around the values that a caller passes in. */
type Sentence = (...values: never[]) => string;

/** A number, or a text that stands in for one that isn't known yet, such as "?". */
export type Count = number | string;

// English and Chinese group digits alike, so one format serves both.
const digitGroups = new Intl.NumberFormat("en");

/** 1284 → "1,284" */
export function grouped(count: Count): string {
  return typeof count === "number" ? digitGroups.format(count) : count;
}

/** "1 file", "1,284 files"; a word whose plural needs more than an "s" names both forms. */
export function counted(count: Count, one: string, many = `${one}s`): string {
  return `${grouped(count)} ${Number(count) === 1 ? one : many}`;
}

/** What stands behind the name of an action's target: the count, but only when several assets were meant. */
export function ifSeveral(count: number): string {
  return count > 1 ? ` (${grouped(count)})` : "";
}

/** An optional part with what leads to it: ": disk full", or nothing when there is no text. */
export function ifGiven(lead: string, text: string, end = ""): string {
  return text ? `${lead}${text}${end}` : "";
}
