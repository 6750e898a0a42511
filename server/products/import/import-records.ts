import { recordOrEmpty } from "../../../common/exact-record.ts";
import { containsCredential } from "../../../common/import-contract-values.ts";
import {
  type ImportPlan,
  type ImportReceipt,
  type ImportReceiptItem,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";
import { firstText, textOf } from "../../../common/product/loose-values.ts";
import { shortenName } from "../../files/short-name.ts";
import { importActorOf } from "../../imports/request-run.ts";
import type { TargetCollection } from "../../imports/target-collection.ts";
import type { ProductPackContents } from "../package/package-contents.ts";

/** A package is one unit, under the same name in every import. */
export const PRODUCTPACK_IMPORT_ITEM_KEY = "productpack:package";

export interface ProductPackImportRequest {
  /** What the user calls the package. */
  filename: string;
  targetCollection: TargetCollection | null;
}

const MAX_NAME_LENGTH = 240;

/** What is recorded of a package that failed: its own texts may tell of the user's folders. */
const FAILURES: Readonly<Record<string, Pick<ImportReceiptItem, "reason" | "error">>> = {
  PRODUCTPACK_INVALID: { reason: "productpack_invalid", error: "Product package is invalid." },
  CHECKSUM_MISMATCH: { reason: "checksum_mismatch", error: "Product package integrity check failed." },
};
const OTHER_FAILURE = { reason: "productpack_import_failed", error: "Product package import failed." };

/** The name of a package's file for records and answers: without its folders, and without what lets somebody in. */
export function productPackDisplayName(filename: unknown): string {
  const name = textOf(filename).split(/[/\\]/).at(-1)!;
  if (containsCredential(name)) return "Product package";
  const safe = name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they belong in no name
    .replace(/[\u0000-\u001f]/g, "")
    .replace(/[<>:"|?*]/g, "_")
    .trim();
  return shortenName(safe, { maxLength: MAX_NAME_LENGTH }) || "import.productpack";
}

/** What the package calls its product. */
export function titleOf({ product, manifest }: ProductPackContents): string | undefined {
  return firstText(product.title, recordOrEmpty(manifest.package).title);
}

export function createProductPackImportPlan(
  { filename, targetCollection }: ProductPackImportRequest,
  actor: { type?: string; id?: string } | undefined,
  planId: string,
): ImportPlan {
  return normalizeImportPlan({
    planId,
    entrypoint: "productpack",
    actor: importActorOf(actor),
    operation: "create",
    grouping: "single",
    storageMode: "managed",
    collectionId: targetCollection?.id,
    items: [
      {
        key: PRODUCTPACK_IMPORT_ITEM_KEY,
        displayName: filename,
        sourceKind: "productpack",
        sourceRef: `productpack:upload:${planId}`,
        fileCount: 1,
      },
    ],
  });
}

export function createProductPackImportReceipt(plan: ImportPlan, outcome: Partial<ImportReceiptItem>): ImportReceipt {
  return normalizeImportReceipt({
    plan,
    runId: plan.planId,
    status: outcome.status === "failed" ? "failed" : "completed",
    items: [{ ...outcome, itemId: PRODUCTPACK_IMPORT_ITEM_KEY }],
  });
}

export function failedOutcomeFor(code?: string | null): Partial<ImportReceiptItem> {
  return { status: "failed", ...(FAILURES[code ?? ""] ?? OTHER_FAILURE) };
}
