import { expect, test } from "vitest";
import type { Asset } from "../../shell/assets/library-records.ts";
import { matchSmartRules } from "./smart-rules.ts";

const asset: Asset = { id: "a", name: "a", tags: ["Toys"], source: "web", addedAt: "2026-05-01T00:00:00.000Z" };

const rules = [
  { field: "tag", op: "has", value: "toys", matches: true },
  { field: "tag", op: "eq", value: "toys", matches: true },
  { field: "tag", op: "eq", value: "toy", matches: false },
  { field: "tag", op: "not", value: "toys", matches: false },
  { field: "tag", op: "not", value: "toy", matches: true },
  { field: "rating", op: "lte", value: "0", matches: true },
  { field: "rating", op: "gte", value: "1", matches: false },
  { field: "addedBefore", op: "eq", value: "2026-04-30", matches: false },
  { field: "addedAfter", op: "eq", value: "last week", matches: true },
  { field: "hasFiles", op: "eq", value: "false", matches: true },
  { field: "constructor", op: "eq", value: "x", matches: true },
];
for (const { matches, ...rule } of rules) {
  test(`${rule.field} ${rule.op} ${rule.value} ${matches ? "matches" : "doesn't match"}`, () => {
    expect(matchSmartRules(asset, [rule])).toBe(matches);
  });
}
