import { expect, test } from "vitest";
import { nameIsOneOf } from "./exact-record.ts";
import { type CopyRules, createPlainCopier } from "./plain-copy.ts";

test("a copy is frozen throughout and shares nothing with what was given", () => {
  const given = JSON.parse('{ "b": [1, null, { "c": true }], "a": "x", "__proto__": { "d": 1 } }');
  const copy = createPlainCopier({ maxDepth: 3 })(given) as typeof given;
  expect(copy).toStrictEqual(given);
  expect(Object.keys(copy)).toEqual(["b", "a", "__proto__"]);
  expect([copy, copy.b, copy.b[2]].every(Object.isFrozen)).toBe(true);
  given.b[2].c = false;
  expect(copy.b[2].c).toBe(true);
});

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
    const copier = () => createPlainCopier({ maxDepth: 9, [name]: rule });
    expect(copier()(fits)).toEqual(fits);
    const reason = name === "isForbidden" ? "forbidden" : "invalid";
    expect(() => copier()(tooMuch)).toThrow(expect.objectContaining({ reason }));
  });
}

for (const value of [Number.NaN, undefined, () => {}, 1n, new Date(), new Map()]) {
  test(`${Object.prototype.toString.call(value)} is no plain data`, () => {
    expect(() => createPlainCopier({ maxDepth: 9 })([value])).toThrow("invalid");
  });
}

test("copies of one copier are counted together and share no part; others may still be kept apart", () => {
  const part = {};
  const copy = createPlainCopier({ maxDepth: 9, maxValues: 3 });
  copy([1]);
  expect(() => copy([1])).toThrow();

  const met = new Set<object>();
  createPlainCopier({ maxDepth: 9 }, met)([part]);
  expect(() => createPlainCopier({ maxDepth: 9 }, met)(part)).toThrow();
});

test("where parts may repeat, a record that holds itself is still refused", () => {
  const part = { a: 1 };
  const endless: unknown[] = [];
  endless.push(endless);
  const copy = createPlainCopier({ maxDepth: 9, allowsRepeats: true });
  expect(copy([part, part])).toEqual([part, part]);
  expect(() => copy(endless)).toThrow();
});
