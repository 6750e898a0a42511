import { expect, test } from "vitest";
import {
  createFolderImportPlan,
  createFolderImportReceipt,
  type FolderUnitResult,
  folderImportItemKey,
} from "./folder-import-adapter.ts";

const plan = createFolderImportPlan({
  planId: "p",
  storageMode: "managed",
  grouping: "single",
  items: [{ name: "A", fileCount: 1.5 }, { itemId: "b", sourceKind: "archive", fileCount: 3 }, { fileCount: -1 }],
});

test("a plan names its units by their place and nothing else", () => {
  expect(plan).toMatchObject({
    entrypoint: "folder-scan",
    actor: { type: "user", id: "local" },
    storageMode: "copy",
    grouping: "folder-project",
    collectionId: null,
    items: [
      { key: "folder-scan:unit:1", displayName: "A", sourceKind: "local", sourceRef: "scan:p:1", fileCount: 0 },
      { key: "b", displayName: "Folder item 2", sourceKind: "archive", sourceRef: "scan:p:2", fileCount: 3 },
      { key: "folder-scan:unit:3", displayName: "Folder item 3", sourceRef: "scan:p:3", fileCount: 0 },
    ],
  });
  expect([folderImportItemKey("scan-root"), folderImportItemKey("other", 4)]).toEqual([
    "folder-scan:scan-root:1",
    "folder-scan:unit:5",
  ]);
});

test("a receipt keeps the last result of each unit, in the plan's order", () => {
  const results: FolderUnitResult[] = [
    { itemId: "b", status: "failed", name: "B", error: "Disk full" },
    { itemId: "folder-scan:unit:1", status: "imported", name: "A", id: "asset", files: 1 },
    { itemId: "b", status: "reused", name: "B", dupeOfId: "old" },
    { status: "failed", name: "Folder", error: "The job failed" },
  ];
  const receipt = createFolderImportReceipt(plan, results, { status: "cancelled", cancelReason: "user_requested" });
  expect(receipt).toMatchObject({ runId: "p", cancelled: true, total: 3, processed: 2, remaining: 1 });
  expect(receipt.items).toMatchObject([
    { itemId: "folder-scan:unit:1", assetId: "asset", files: 1 },
    { itemId: "b", status: "reused", existingId: "old", files: 3 },
  ]);
  expect(() => createFolderImportReceipt(plan, results)).toThrow("a completed receipt cannot have remaining items");
  const foreign: FolderUnitResult = { itemId: "other", status: "imported", name: "Other" };
  expect(() => createFolderImportReceipt(plan, [foreign], { status: "failed" })).toThrow("does not belong to the plan");
});
