/*
 * Follows an upload from its normalized request to plan units, and from results to the receipt.
 * The bundle cases feed several results for one unit through the ranking, which must leave a
 * single outcome whatever else was reported.
 */
import { expect, test } from "vitest";
import { type AssetImportResult, createAssetImportPlan, createAssetImportReceipt } from "./asset-import-records.ts";
import { normalizeAssetImportRequest } from "./asset-import-request.ts";

/**
 * The ignored file comes first to show that kept and ignored files are numbered separately:
 * `a.stl` is still file 1.
 */
const BODY = {
  files: [{ filename: "._a" }, { filename: "a.stl", data: "YQ==" }, { filename: "b.png", data: "YQ==" }],
};

/**
 * `worker` is no known actor type and has no id, so the plan falls back to `user` and `local`.
 */
function planOf(body: object) {
  return createAssetImportPlan(normalizeAssetImportRequest({ ...BODY, ...body }), { type: "worker" }, "plan");
}

test("a plan has one unit for a bundle, else one for each file, and one for each file left out", () => {
  const unitsOf = (body: object) =>
    planOf(body).items.map(({ key, displayName, fileCount }) => [key, displayName, fileCount]);
  const ignored = ["local-upload:ignored:1", "._a", 1];
  expect(unitsOf({})).toEqual([["local-upload:file:1", "a.stl", 1], ["local-upload:file:2", "b.png", 1], ignored]);
  expect(unitsOf({ mode: "attach" })).toEqual([["local-upload:bundle", "a.stl", 2], ignored]);
  // With only an ignored file left there is nothing to bundle, hence no bundle unit.
  expect(unitsOf({ mode: "attach", files: BODY.files.slice(0, 1) })).toEqual([ignored]);
  expect(planOf({}).actor).toEqual({ type: "user", id: "local" });
});

const duplicateOf = (dupeOfId: string) => ({ status: "duplicate", dupeOfId });
/**
 * Imported (5) outranks duplicate (4), and review (3) outranks failed (1). Duplicates of `a` and
 * `b` tie, but two distinct ids turn the unit into a review. An empty result counts as failed,
 * with another message than a unit that got no result.
 */
const outcomes: [what: string, results: AssetImportResult[], item: object][] = [
  [
    "the new asset, whatever was left out of it",
    [{ status: "imported", id: "new" }, duplicateOf("a")],
    { status: "imported", assetId: "new" },
  ],
  [
    "that the new asset lacks a file, which looks like another one",
    [{ status: "imported", id: "new" }, { status: "review" }],
    { status: "imported", assetId: "new", reason: "lookalikes_left_out" },
  ],
  ["the one asset that holds all files", [duplicateOf("a"), duplicateOf("a")], { status: "reused", existingId: "a" }],
  [
    "a question when several assets hold the files",
    [duplicateOf("a"), duplicateOf("b")],
    { status: "review", existingId: null, reason: "multiple_existing_assets" },
  ],
  ["a question rather than a failure", [{ status: "review" }, { status: "failed" }], { status: "review" }],
  ["a failure when nothing tells more", [{}], { status: "failed", error: "Import item failed." }],
  [
    "a failure when there is no result",
    [],
    { status: "failed", error: "Import did not finish for this item.", files: 2 },
  ],
];
for (const [what, results, item] of outcomes) {
  test(`the receipt of a bundle names ${what}`, () => {
    const rows = results.map((result) => ({ itemId: "local-upload:bundle", ...result }));
    // `other` is no unit of the plan, so its result must not reach the receipt.
    const receipt = createAssetImportReceipt(planOf({ mode: "attach" }), [
      { itemId: "other", status: "imported" },
      ...rows,
    ]);
    expect(receipt.items[0]).toMatchObject({ itemId: "local-upload:bundle", ...item });
    // The bundle and the ignored file: a unit without a result is counted too.
    expect(receipt.total).toBe(2);
  });
}
