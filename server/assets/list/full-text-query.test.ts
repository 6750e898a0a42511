import { expect, test } from "vitest";
import { sanitizeFts } from "./full-text-query.ts";

const QUERIES = [
  ["dragon AND castle", '"dragon castle"'],
  ["android near-by: x", '"android by x"'],
  ['"quoted" (a*b)\\c', '"quoted a b c"'],
  ["龙\u200b城", '"龙 城"'],
  ["AND", ""],
  ["()", ""],
  [" \t", ""],
  [undefined, ""],
] as const;

for (const [query, phrase] of QUERIES) {
  test(`${JSON.stringify(query)} searches for ${phrase || "nothing"}`, () => {
    expect(sanitizeFts(query)).toBe(phrase);
  });
}
