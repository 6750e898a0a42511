/*
 * Checks that `copyPlain` gives a frozen, independent copy and refuses what breaks a rule, one
 * rule at a time, and then how copies share a count.
 */
import { expect, test } from "vitest";
import { nameIsOneOf } from "./exact-record.ts";
import { type CopyRules, copyPlain, newCount } from "./plain-copy.ts";

test("a copy is frozen throughout and shares nothing with what was given", () => {
  // Parsed from JSON because there "__proto__" becomes an ordinary member; in an object literal it
  // would set the prototype.
  const given = JSON.parse('{ "b": [1, null, { "c": true }], "a": "x", "__proto__": { "d": 1 } }');
  const copy = copyPlain(given, { maxDepth: 3 }) as typeof given;
  expect(copy).toStrictEqual(given);
  expect(Object.keys(copy)).toEqual(["b", "a", "__proto__"]);
  expect([copy, copy.b, copy.b[2]].every(Object.isFrozen)).toBe(true);
  given.b[2].c = false;
  expect(copy.b[2].c).toBe(true);
});

/**
 * The pairs lie on either side of a limit. For `maxValues`, the record, its list and two numbers
 * make 4, and `b` is the fifth. `longName` shows that names of members don't count as text.
 */
const LIMITS: { [Rule in keyof CopyRules]: [rule: CopyRules[Rule], fits: unknown, tooMuch: unknown] } = {
  maxDepth: [2, [[[]]], [[[1]]]],
  maxValues: [4, { a: [1, 2] }, { a: [1, 2], b: 3 }],
  maxMembers: [2, { a: { a: 1, b: 2 } }, { a: 1, b: 2, c: 3 }],
  maxItems: [2, [[1, 2], [3]], [1, 2, 3]],
  maxTextBytes: [3, ["abc", "中"], ["中a"]],
  maxAllTextBytes: [4, { longName: ["中", "a"] }, ["中", "ab"]],
  isForbidden: [nameIsOneOf("tenantid"), { tenants: "tenantid" }, [{ Tenant_Id: 1 }]],
};
for (const [name, [rule, fits, tooMuch]] of Object.entries(LIMITS)) {
  test(`${name} is kept`, () => {
    // The rule comes last so that the row for `maxDepth` replaces the 9.
    const rules = { maxDepth: 9, [name]: rule };
    expect(copyPlain(fits, rules)).toEqual(fits);
    const reason = name === "isForbidden" ? "forbidden" : "invalid";
    expect(() => copyPlain(tooMuch, rules)).toThrow(expect.objectContaining({ reason }));
  });
}

for (const value of [Number.NaN, undefined, () => {}, 1n, new Date(), new Map()]) {
  test(`${Object.prototype.toString.call(value)} is no plain data`, () => {
    expect(() => copyPlain([value], { maxDepth: 9 })).toThrow("invalid");
  });
}

test("copies of one count are counted together and share no part; others may still be kept apart", () => {
  const part = {};
  const rules = { maxDepth: 9, maxValues: 3 };
  const count = newCount();
  copyPlain([1], rules, count);
  // Each copy counts 2 values, the list and its number, so the second one reaches 4.
  expect(() => copyPlain([1], rules, count)).toThrow();

  const met = new Set<object>();
  copyPlain([part], rules, newCount(met));
  // The values are counted afresh here; only the shared `met` refuses the part.
  expect(() => copyPlain(part, rules, newCount(met))).toThrow();
});

test("where parts may repeat, a record that holds itself is still refused", () => {
  const part = { a: 1 };
  const endless: unknown[] = [];
  endless.push(endless);
  const rules = { maxDepth: 9, allowsRepeats: true };
  expect(copyPlain([part, part], rules)).toEqual([part, part]);
  // With repeats allowed, it is the depth limit that ends the recursion, at depth 10.
  expect(() => copyPlain(endless, rules)).toThrow();
});
