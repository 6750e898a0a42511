import { isPlainRecord } from "../../../../common/exact-record.ts";
import { type DataRecord, parseLooseJson } from "../../text/decoded-data.ts";

type Quote = '"' | "'";

/** The data that one of the page's scripts holds under this key. */
export function readScriptData(markup: string, key: string, quotes: readonly Quote[] = ['"', "'"]): unknown {
  for (const quote of quotes) {
    const text = extractJsonAfter(markup, `${quote}${key}${quote}:`);
    if (text) return parseLooseJson(text);
  }
  return undefined;
}

export function readScriptRecord(markup: string, key: string, quotes?: readonly Quote[]): DataRecord {
  const data = readScriptData(markup, key, quotes);
  return isPlainRecord(data) ? data : {};
}

/** From the first bracket behind the key to the one that closes it; empty when none does. */
function extractJsonAfter(markup: string, key: string): string {
  const keyStart = markup.indexOf(key);
  if (keyStart < 0) return "";
  const opening = /[{[]/g;
  opening.lastIndex = keyStart + key.length;
  const start = opening.exec(markup)?.index;
  return start === undefined ? "" : markup.slice(start, endOfData(markup, start));
}

/** Behind the closing bracket; the start when there is none. Brackets within texts don't count. */
function endOfData(text: string, start: number): number {
  const open = text[start];
  const close = open === "{" ? "}" : "]";
  let depth = 0;
  let quote = "";
  for (let index = start; index < text.length; index += 1) {
    const character = text[index]!;
    if (quote) {
      if (character === "\\") index += 1;
      else if (character === quote) quote = "";
    } else if (character === '"' || character === "'") quote = character;
    else if (character === open) depth += 1;
    else if (character === close) depth -= 1;
    if (depth === 0) return index + 1;
  }
  return start;
}
