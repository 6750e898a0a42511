import { createHash } from "node:crypto";
import type { UnknownRecord } from "../../../common/exact-record.ts";
import { pathHoldsCredential } from "../../../common/import-contract-values.ts";
import {
  type ImportItem,
  type ImportPlan,
  type ImportReceipt,
  normalizeImportPlan,
  normalizeImportReceipt,
} from "../../../common/import-contracts.ts";
import type { EagleEntry } from "./eagle-library-reader.ts";
import { eagleDisplayName, eagleText } from "./eagle-texts.ts";

/** As much of an item as tells who it is. */
type EagleItem = Pick<EagleEntry, "entryId" | "metadata">;

type EagleFailureCode = keyof typeof FAILURES;

/** What became of one item. */
export type EagleOutcome =
  | { status: "imported"; assetId: string }
  | { status: "reused"; existingId: string }
  | { status: "review"; existingId: string; reason: "same_source_changed" | "same_name_different_content" }
  | { status: "failed"; code: EagleFailureCode };

export type EagleItemResult = { itemId: string } & EagleOutcome;

/** All that records tell of a failure: what the system says of it may name a path. */
const FAILURES = {
  EAGLE_LIBRARY_INVALID: "Eagle library is invalid.",
  EAGLE_METADATA_INVALID: "Eagle item metadata is invalid.",
  EAGLE_MEDIA_MISSING: "Eagle item media is unavailable.",
  EAGLE_COPY_FAILED: "Eagle item could not be copied into the library.",
};

/**
 * The plan of an import holds neither a path nor an address, nor the library's name: items and their sources are named
 * by digests.
 */
export function createEagleImportPlan({
  planId,
  actor,
  collectionId,
  entries,
}: {
  planId: string;
  actor: { type: string; id: string };
  collectionId: string;
  entries: readonly EagleItem[];
}): ImportPlan {
  return normalizeImportPlan({
    planId,
    entrypoint: "eagle-library",
    actor,
    operation: "create",
    grouping: "library",
    storageMode: "managed",
    collectionId,
    items: withUniqueKeys(entries.map(toPlanItem)),
  });
}

/** The receipt lists its items as the plan does. It is "completed" once there is a result for each. */
export function createEagleImportReceipt(plan: ImportPlan, results: readonly EagleItemResult[]): ImportReceipt {
  const resultOf = new Map(results.map((result) => [result.itemId, result]));
  const items = plan.items.flatMap(({ key }) => {
    const result = resultOf.get(key);
    return result ? [toReceiptItem(result)] : [];
  });
  const status = items.length === plan.items.length ? "completed" : "running";
  return normalizeImportReceipt({ plan, runId: plan.planId, status, items });
}

export function toReceiptItem(result: EagleItemResult) {
  const { itemId, status } = result;
  if (result.status === "failed") {
    const { code } = result;
    return { itemId, status, reason: code.toLowerCase(), error: FAILURES[code], files: 0 };
  }
  if (result.status === "imported") return { itemId, status, assetId: result.assetId, files: 1 };
  const { existingId } = result;
  return result.status === "reused"
    ? { itemId, status, assetId: existingId, existingId, files: 1 }
    : { itemId, status, existingId, reason: result.reason, files: 1 };
}

/** By this an item is recognised when it comes again: several pictures may have been saved from one page. */
export function eagleSourceHash({ entryId, metadata }: EagleItem): string {
  return sha256(identifyEntry({ entryId, metadata }));
}

/** The page that an item was saved from, without what may let somebody in. Null when that leaves no address. */
export function normalizeEagleSourceUrl(metadata: UnknownRecord): string | null {
  const address = eagleText(metadata.sourceUrl ?? metadata.url ?? metadata.source).trim();
  if (!URL.canParse(address)) return null;
  const { protocol, host, pathname } = new URL(address);
  if ((protocol !== "http:" && protocol !== "https:") || pathHoldsCredential(pathname)) return null;
  return `${protocol}//${host}${pathname}`;
}

/** Null for an item without a name that may be shown: the plan makes one up. */
export function nameOfItem({ name, title }: UnknownRecord): string | null {
  return eagleDisplayName(name ?? title);
}

function toPlanItem(entry: EagleItem, index: number): ImportItem {
  const { fileCount, mediaCount } = entry.metadata;
  const files = fileCount ?? mediaCount;
  return {
    key: `eagle-library:item:${sha256(identifyEntry(entry))}`,
    displayName: nameOfItem(entry.metadata) ?? `Eagle item ${index + 1}`,
    sourceKind: "library",
    sourceRef: `eagle-source:${eagleSourceHash(entry)}`,
    fileCount: typeof files === "number" && Number.isInteger(files) && files >= 0 ? files : 1,
  };
}

/** Eagle's own id; where the metadata have none, the page, and last the name of the item's folder. */
function identifyEntry({ entryId, metadata }: EagleItem): string {
  const id = eagleText(metadata.eagleId ?? metadata.id ?? metadata.itemId).trim();
  if (id) return `id:${id}`;
  const sourceUrl = normalizeEagleSourceUrl(metadata);
  return sourceUrl ? `url:${sourceUrl}` : `folder:${entryId}`;
}

/** Items that share an identity stay two: the second gets ":2" behind its key. */
function withUniqueKeys(items: readonly ImportItem[]): ImportItem[] {
  const counts = new Map<string, number>();
  return items.map((item) => {
    const count = (counts.get(item.key) ?? 0) + 1;
    counts.set(item.key, count);
    return count === 1 ? item : { ...item, key: `${item.key}:${count}` };
  });
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}
