import { expect, test } from "vitest";
import { canonicalAssetName, createLocalImportCatalog, decideLocalImport } from "./import-dedup-policy.ts";

const catalog = createLocalImportCatalog([
  { id: "1", name: "Dragon_Head (2)", fileHash: "f1", sourceHash: "s1" },
  { id: "2", name: "Cup", fileHash: "f1" },
  { id: "3", name: "Vase", sourceHash: "s3" },
  { id: null, name: "No id", fileHash: "f9" },
]);

const decisions = [
  {
    given: { fingerprint: "f1", verifiedContentMatch: { id: "2" } },
    kind: "reused",
    reason: "content_match",
    ids: ["2"],
  },
  {
    given: { fingerprint: "f1", name: "Vase" },
    kind: "review",
    reason: "primary_fingerprint_conflict",
    ids: ["1", "2"],
  },
  {
    given: { fingerprint: "f1", verifiedContentMatch: { id: "3" } },
    kind: "review",
    reason: "primary_fingerprint_conflict",
    ids: ["1", "2"],
  },
  {
    given: { fingerprint: "new", name: "dragon-head", sourceHash: "s3" },
    kind: "review",
    reason: "same_name_different_content",
    ids: ["1"],
  },
  { given: { name: "New", sourceHash: "s3" }, kind: "review", reason: "same_source_changed", ids: ["3"] },
  { given: { fingerprint: "f9", name: "", sourceHash: null }, kind: "create", reason: null, ids: [] },
];
for (const { given, kind, reason, ids } of decisions) {
  test(`${JSON.stringify(given)} is ${kind}: ${reason}`, () => {
    const decision = decideLocalImport({ catalog, ...given });
    expect(decision).toMatchObject({ kind, reason });
    expect(decision.conflicts.map(({ id }) => id)).toEqual(ids);
  });
}

test("without a catalog everything is new", () => {
  expect(decideLocalImport({ fingerprint: "f1", name: "Cup" }).kind).toBe("create");
});

const names = { "Dragon_Head (2)": "dragon head", "A (1) (2)": "a (1)", "  Ｃup--x ( 3 )": "cup x ( 3 )", "(2)": "" };
for (const [name, canonical] of Object.entries(names)) {
  test(`"${name}" counts as "${canonical}"`, () => {
    expect(canonicalAssetName(name)).toBe(canonical);
  });
}
