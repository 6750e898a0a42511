import { RefusedValue } from "../../../common/exact-record.ts";

const MAX_VALUES = 20_000;
const MAX_DEPTH = 64;

/** A string, which is a name where a colon follows; a bracket or comma; a number or word. Blanks may stand before it. */
const TOKENS = /\s*(?:("[^"\\]*(?:\\.[^"\\]*)*")(\s*:)?|([{}[\],])|[^\s"{}[\],:]+)/gy;

/**
 * Like `JSON.parse`, which would keep the last of two members with one name: here such an object is refused. So is a text
 * of more values than anybody sends, before it costs any time.
 */
export function parseStrictJson(text: string): unknown {
  checkTokens(text);
  return JSON.parse(text);
}

/** Stops at what is no token, since no JSON can hold it. */
function checkTokens(text: string): void {
  const namesOfOpen: Set<string>[] = [];
  let values = 0;
  for (const [, string, colon, sign] of text.matchAll(TOKENS)) {
    if (colon) addName(namesOfOpen.at(-1), JSON.parse(string!));
    else if (sign === "}" || sign === "]") namesOfOpen.pop();
    else if (sign !== ",") values++;
    if (sign === "{" || sign === "[") namesOfOpen.push(new Set());
    if (values > MAX_VALUES || namesOfOpen.length > MAX_DEPTH) throw new RefusedValue();
  }
}

function addName(names: Set<string> | undefined, name: string): void {
  if (!names || names.has(name)) throw new RefusedValue();
  names.add(name);
}
