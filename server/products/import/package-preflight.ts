import type { Database } from "better-sqlite3";
import type { ImportPlan } from "../../../common/import-contracts.ts";
import { measureFreeSpace } from "../../files/free-space.ts";
import { createImportPreflight, type ImportPreflight } from "../../imports/import-preflight.ts";
import type { inspectProductPackFile } from "../package/package-reader.ts";
import { PRODUCTPACK_IMPORT_ITEM_KEY, type ProductPackImportRequest, titleOf } from "./import-records.ts";
import { findProductPackDuplicate } from "./package-duplicate.ts";

const MAX_TITLE_LENGTH = 240;

const REASONS = { exact: "matching_product_identity", candidate: "matching_product_changed" };

/** Tells what the import of a checked package would do. */
export async function previewProductPack(
  { db, DIRS }: { db: Database; DIRS: { downloads: string } },
  { filename, targetCollection }: ProductPackImportRequest,
  plan: ImportPlan,
  pack: Awaited<ReturnType<typeof inspectProductPackFile>>,
) {
  const duplicate = findProductPackDuplicate(db, pack);
  const { length: files } = pack.assets;
  const observation = {
    itemId: PRODUCTPACK_IMPORT_ITEM_KEY,
    fileCount: files,
    bytes: pack.totalBytes,
    decision: duplicate ? "review" : "create",
    reason: duplicate && REASONS[duplicate.matchType],
    existingId: duplicate?.id,
  };
  const availableBytes = await measureFreeSpace(DIRS.downloads);
  return {
    preflight: createImportPreflight(plan, [observation], { availableBytes }),
    duplicateComparison: duplicate && {
      matchType: duplicate.matchType,
      matchedBy: duplicate.matchedBy,
      differences: duplicate.differences,
    },
    targetCollection,
    package: { title: (titleOf(pack) ?? filename).slice(0, MAX_TITLE_LENGTH), files, bytes: pack.totalBytes },
    compatibility: pack.compatibility,
  };
}

/** The preflight of a package that can't be imported. */
export function previewRefusedPack(plan: ImportPlan, code: string): ImportPreflight {
  const reason = code === "CHECKSUM_MISMATCH" ? "checksum_mismatch" : "productpack_invalid";
  const observation = { itemId: PRODUCTPACK_IMPORT_ITEM_KEY, fileCount: 0, bytes: 0, decision: "failed", reason };
  return createImportPreflight(plan, [observation]);
}
