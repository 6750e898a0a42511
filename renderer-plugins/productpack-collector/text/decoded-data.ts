import { isPlainRecord } from "../../../common/exact-record.ts";
export type DataRecord = Record<string, unknown>;

/** The first value that says something: zero, false and empty texts don't, empty lists and records do. */
export function firstSet(...values: unknown[]): unknown {
  return values.find(Boolean);
}

/** The first item of each key. Items with an empty key are left out. */
export function uniqueBy<Item>(items: readonly Item[], keyOf: (item: Item) => string | undefined): Item[] {
  const seen = new Set<string | undefined>(["", undefined]);
  return items.filter((item) => {
    const key = keyOf(item);
    return !seen.has(key) && seen.add(key);
  });
}

/**
 * Every record within a value, each before its members. The data may be nested deeper than functions can call
 * themselves, so what is left to do waits in a list.
 */
export function* flattenObject(root: unknown): Generator<DataRecord> {
  const waiting = [root];
  while (waiting.length > 0) {
    const value = waiting.pop();
    if (typeof value !== "object" || value === null) continue;
    if (isPlainRecord(value)) yield value;
    for (const member of Object.values(value).reverse()) if (typeof member === "object") waiting.push(member);
  }
}

/** Whether a value holds records or lists within each other on more than so many levels. */
export function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== "object" || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeperThan(levels - 1, member));
}

/** Reads data that was written as a script writes it: keys without quotes, texts in single ones. It never runs. */
export function parseLooseJson(text: string): unknown {
  const written = text.trim();
  return parseJson(written) ?? parseJson(withDoubleQuotes(written.replace(BARE_KEY, '$1"$2"$3')));
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const BARE_KEY = /([{,]\s*)([A-Za-z_$][\w$]*)(\s*:)/g;

/** Turns 'texts' into "texts". One that never ends stays, with all that follows it. */
function withDoubleQuotes(text: string): string {
  let rewritten = "";
  let position = 0;
  for (;;) {
    const start = text.indexOf("'", position);
    const end = start < 0 ? -1 : endOfQuote(text, start);
    if (end < 0) return rewritten + text.slice(position);
    const content = text.slice(start + 1, end).replaceAll("\\'", "'");
    rewritten += text.slice(position, start) + JSON.stringify(content);
    position = end + 1;
  }
}

function endOfQuote(text: string, start: number): number {
  for (let index = start + 1; index < text.length; index += 1) {
    if (text[index] === "'") return index;
    if (text[index] === "\\") index += 1;
  }
  return -1;
}
