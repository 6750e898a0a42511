import { expect, test } from "vitest";
import { createProductPackExpansionBudget } from "./expansion-budget.ts";

type Budget = ReturnType<typeof createProductPackExpansionBudget>;

const GIB = 1024 ** 3;
const MIB = 1024 ** 2;

const cases: [what: string, pass: (budget: Budget) => void, exceed: (budget: Budget) => void, code: string][] = [
  [
    "100,000 entries",
    (b) => b.assertEntryCount(1e5),
    (b) => b.assertEntryCount(1e5 + 1),
    "PRODUCTPACK_TOO_MANY_ENTRIES",
  ],
  [
    "2 GiB in an entry",
    (b) => b.assertEntry("a", 2 * GIB, GIB),
    (b) => b.assertEntry("a", 2 * GIB + 1, GIB),
    "PRODUCTPACK_ENTRY_SIZE_LIMIT",
  ],
  [
    "4 GiB in all",
    (b) => ["a", "b"].map((name) => b.assertEntry(name, 2 * GIB, GIB)),
    (b) => b.assertEntry("c", 1, 1),
    "PRODUCTPACK_EXPANDED_SIZE_LIMIT",
  ],
  [
    "1000 bytes for each that is packed",
    (b) => [10 * MIB, 16 * MIB].map((bytes) => b.assertEntry("a", bytes, bytes === 16 * MIB ? 0 : 1)),
    (b) => b.assertEntry("a", 20 * MIB, 10 * 1024),
    "PRODUCTPACK_COMPRESSION_RATIO_LIMIT",
  ],
  [
    "2 GiB that come out of an entry",
    (b) => b.consume("a", 2 * GIB, GIB),
    (b) => b.consume("a", 1, GIB),
    "PRODUCTPACK_ENTRY_SIZE_LIMIT",
  ],
  [
    "4 GiB that come out of all",
    (b) => ["a", "b"].map((name) => b.consume(name, 2 * GIB, GIB)),
    (b) => b.consume("c", 1, 1),
    "PRODUCTPACK_EXPANDED_SIZE_LIMIT",
  ],
];
for (const [what, pass, exceed, code] of cases) {
  test(`a package may have ${what}, and no more`, () => {
    const budget = createProductPackExpansionBudget();
    pass(budget);
    expect(() => exceed(budget)).toThrow(expect.objectContaining({ code }));
  });
}

test("a package that is half unpacked doesn't begin anew", () => {
  const budget = createProductPackExpansionBudget(4 * GIB);
  expect(() => budget.consume("a", 1, 1)).toThrow(expect.objectContaining({ code: "PRODUCTPACK_EXPANDED_SIZE_LIMIT" }));
});
