/*
 * Checks the preflight on a plan of two units: a table of cases for status, totals, space and
 * risks, and one test of what is dropped from observations. The table matches partly, so a case
 * names only the fields it is about.
 */
import { expect, test } from "vitest";
import { createImportPreflight, type ImportObservation } from "./import-preflight.ts";

const GIBIBYTE = 1_073_741_824;

function preflight(
  observations: ImportObservation[],
  { storageMode = "copy", availableBytes }: { storageMode?: string; availableBytes?: number } = {},
) {
  // Unit `a` brings 2 files and `b` names no count; the first case expects 2 files in all, so `b`
  // adds none.
  const plan = { entrypoint: "folder-scan", storageMode, items: [{ key: "a", fileCount: 2 }, { key: "b" }] };
  return createImportPreflight(plan, observations, { availableBytes });
}

/**
 * Each row holds a name, the arguments of `preflight` and the expected part of the result.
 */
const cases: [string, Parameters<typeof preflight>, object][] = [
  ["nothing observed", [[]], { status: "ready", totals: { create: 2, files: 2 }, storage: { enoughSpace: null } }],
  ["an unknown decision", [[{ key: "a", decision: "skip" }]], { status: "review", risks: ["review_required"] }],
  ["one failed unit", [[{ key: "a", decision: "failed" }]], { status: "blocked", risks: ["failed_items"] }],
  [
    "just enough space, also for what the user may keep",
    [
      [
        { key: "a", bytes: 6 },
        { key: "b", size: 4, decision: "review" },
      ],
      { availableBytes: 10 },
    ],
    { status: "review", storage: { requiredBytes: 10, enoughSpace: true } },
  ],
  [
    "a byte too much",
    [
      [
        { key: "a", bytes: 11 },
        { key: "b", bytes: 50, decision: "reused" },
      ],
      { availableBytes: 10 },
    ],
    { status: "blocked", risks: ["insufficient_space"] },
  ],
  [
    "large files that stay where they are",
    [[{ key: "a", bytes: 5 * GIBIBYTE }], { storageMode: "index", availableBytes: 0 }],
    { status: "ready", risks: [], totals: { bytes: 5 * GIBIBYTE }, storage: { requiredBytes: 0 } },
  ],
  ["large files to copy", [[{ key: "a", bytes: GIBIBYTE }]], { status: "ready", risks: ["large_import"] }],
];
for (const [name, input, expected] of cases) {
  test(`preflight of an import with ${name}`, () => {
    expect(preflight(...input)).toMatchObject(expected);
  });
}

test("a road's working record leaves nothing private behind, and the first one of a unit holds", () => {
  // `path` is a field that the preflight doesn't read; `reason` and `existingId` are read, but
  // look like a path and a credential and so become null.
  const observed = { itemId: "a", path: "/srv/part.stl", reason: "/srv/part.stl", existingId: "token=1" };
  const { items } = preflight([observed, { itemId: "a", reason: "too_late" }, { itemId: "b", reason: "same_name" }]);
  expect(items).toEqual([
    expect.objectContaining({ itemId: "a", reason: null, existingAssetId: null }),
    expect.objectContaining({ itemId: "b", reason: "same_name" }),
  ]);
  expect(JSON.stringify(items)).not.toContain("srv");
});
