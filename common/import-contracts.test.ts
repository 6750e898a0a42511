/*
 * Runs plans, receipts and runs through their normalizers and compares the answers, or the
 * messages of the errors. Two small builders give a valid item and a valid plan of two items, and
 * the cases override what they are about. Receipts and runs embed such a plan, so their totals and
 * remainders are counted against its items "a" and "b".
 */
import { expect, test } from "vitest";
import { normalizeImportPlan, normalizeImportReceipt, normalizeImportRun } from "./import-contracts.ts";

/**
 * `more` is spread last, so a case can replace `displayName` or `fileCount` as well as add
 * members.
 */
const item = (key: string, more = {}) => ({ key, displayName: key, fileCount: 1, ...more });
const plan = (more = {}) => ({ entrypoint: "folder-scan", items: [item("a"), item("b")], ...more });

/**
 * The 10001 nulls are no valid items, yet the expected message is about their number, so the
 * length has to be checked before the items. " a " and "a" clash because identifiers are trimmed
 * before they are compared.
 */
const refusedPlans = [
  { plan: plan({ items: [] }), detail: "items must contain at least one import unit." },
  {
    plan: plan({ items: Array.from({ length: 10_001 }, () => null) }),
    detail: "items may contain at most 10000 units.",
  },
  { plan: plan({ operation: "attach" }), detail: "targetAssetId is required for attach operations." },
  { plan: plan({ targetAssetId: "x" }), detail: "targetAssetId is only valid for attach operations." },
  {
    plan: plan({ items: [item("a", { path: "/x" })] }),
    detail: "items[0].path belongs to the execution context, not an ImportPlan.",
  },
  { plan: plan({ items: [item(" a "), item("a")] }), detail: 'items contains duplicate key "a".' },
  {
    plan: plan({ items: [item("/home/me/x")] }),
    detail: "items[0].key must be an opaque, non-sensitive identifier.",
  },
  {
    plan: plan({ items: [item("a", { sourceRef: "https://example.com/x" })] }),
    detail: "items[0].sourceRef must be an opaque, non-sensitive reference.",
  },
  {
    plan: plan({ items: [item("a", { sourceRef: "scan:1?sig=abc" })] }),
    detail: "items[0].sourceRef must not contain credentials.",
  },
  {
    plan: plan({ items: [item("a", { fileCount: 1.5 })] }),
    detail: "items[0].fileCount must be a non-negative integer.",
  },
  { plan: plan({ grouping: "constructor" }), detail: /^Invalid import contract: grouping must be one of: single, / },
];
for (const { plan, detail } of refusedPlans) {
  test(`a plan is refused with: ${detail}`, () => {
    // A text has to occur in the message in full, prefix included; the pattern fixes only the
    // beginning, so the list of groupings may grow.
    const message = typeof detail === "string" ? `Invalid import contract: ${detail}` : detail;
    expect(() => normalizeImportPlan(plan)).toThrow(message);
  });
}

test("names that would give away a path or a credential are replaced, everything unknown is dropped", () => {
  // The "://" behind a scheme marks the first name as an address, so the item's position names it
  // instead. A `path` of null does not count as given.
  const items = [item("a", { displayName: "see file:///home/me/a.stl", secret: 1 }), item("b", { path: null })];
  expect(normalizeImportPlan(plan({ items, cookies: "x" }))).toEqual({
    contractVersion: "plivora.import-plan.v1",
    planId: null,
    entrypoint: "folder-scan",
    actor: { type: "user", id: "local" },
    operation: "create",
    targetAssetId: null,
    grouping: "single",
    storageMode: null,
    collectionId: null,
    items: [
      { key: "a", displayName: "Import item 1", sourceKind: "reference", sourceRef: null, fileCount: 1 },
      { key: "b", displayName: "b", sourceKind: "reference", sourceRef: null, fileCount: 1 },
    ],
  });
});

test("a receipt counts its items by outcome and knows the older words", () => {
  const items = [
    { itemId: "a", status: "duplicate", existingId: "old" },
    { itemId: "b", status: "failed", error: "token=abc" },
  ];
  const receipt = normalizeImportReceipt({ plan: plan(), runId: "r", items });
  // The duplicate counts both as reused and as skipped, so these three figures add up to 3 while
  // the total stays 2.
  expect(receipt).toMatchObject({ status: "completed", reused: 1, skipped: 1, failed: 1, total: 2, remaining: 0 });
  expect(receipt.items[1]).toMatchObject({ status: "failed", error: "Import item failed.", files: 1 });
  expect(receipt.files).toBe(receipt.items);
});

test("only a cancelled receipt may leave items behind", () => {
  const items = [{ itemId: "a", status: "imported" }];
  // Without `cancelled` the receipt is taken as completed, but item "b" of the plan has no outcome
  // in it.
  expect(() => normalizeImportReceipt({ plan: plan(), items })).toThrow("a completed receipt cannot have remaining");
  const receipt = normalizeImportReceipt({ plan: plan(), items, cancelled: true });
  expect(receipt).toMatchObject({ status: "cancelled", cancelReason: "cancelled", remaining: 1 });
});

test("a run's figures must agree with its plan", () => {
  const run = (more = {}) => normalizeImportRun({ runId: "r", plan: plan(), ...more });
  expect(run()).toMatchObject({ status: "queued", total: 2, processed: 0, remaining: 2, error: null });
  expect(run({ status: "error" }).error).toBe("Import run failed.");
  expect(() => run({ total: 3 })).toThrow("run.total must equal the number of plan items.");
  // One of two items is processed, which leaves one.
  expect(() => run({ status: "done", processed: 1 })).toThrow("a completed run cannot have remaining items.");
  expect(() => run({ status: "running", currentItemId: "z" })).toThrow("currentItemId does not belong to the plan.");
});
