/*
 * Turns untyped input into the three records of an import: its plan, the state of a run and the
 * final receipt. The normalizers rebuild each record field by field, so a member they don't name
 * is dropped, while fields that contradict each other throw. Run and receipt both bring their plan
 * along in the input and have it normalized first, because the defaults and checks of their counts
 * and item ids derive from it. A run keeps that plan whole, whereas a receipt takes over only its
 * settings.
 */
import { isPlainRecord, type UnknownRecord } from "./exact-record.ts";
import {
  count,
  importContractError,
  memberOf,
  opaqueIdentifier,
  requiredIdentifier,
  safeDiagnostic,
  safeDisplayText,
  sourceReference,
  trimmed,
} from "./import-contract-values.ts";

export const IMPORT_PLAN_CONTRACT = "plivora.import-plan.v1";
export const IMPORT_RUN_CONTRACT = "plivora.import-run.v1";
export const IMPORT_RECEIPT_CONTRACT = "plivora.import-receipt.v1";

/**
 * Checked on the raw list before an item is read. It bounds a receipt as well, whose items must be
 * distinct and belong to its plan.
 */
export const MAX_ITEMS = 10_000;

/**
 * These lists are both what input is checked against and the source of the union types below, so a
 * value added here is accepted and typed at once.
 */
export const IMPORT_ENTRYPOINTS = Object.freeze([
  "file-upload",
  "mixed-local",
  "folder-scan",
  "eagle-library",
  "productpack",
  "remote-plugin",
  "browser-download",
  "platform-grab",
  "makerworld-legacy",
  "migration",
] as const);
export const IMPORT_OPERATIONS = Object.freeze(["create", "attach"] as const);
export const IMPORT_GROUPINGS = Object.freeze(["single", "separate", "bundle", "folder-project", "library"] as const);
export const IMPORT_STORAGE_MODES = Object.freeze(["copy", "index", "managed", "staged-download", "external"] as const);
export const IMPORT_ITEM_SOURCE_KINDS = Object.freeze([
  "local",
  "remote",
  "archive",
  "productpack",
  "library",
  "staged",
  "reference",
] as const);
/**
 * Each outcome is also the name of a counter in `summarizeImportReceiptItems`. One added only here
 * would have no counter to start from, and adding 1 to undefined gives NaN.
 */
export const IMPORT_OUTCOMES = Object.freeze(["imported", "reused", "ignored", "review", "failed"] as const);
export const IMPORT_RUN_STATUSES = Object.freeze([
  "queued",
  "running",
  "paused",
  "completed",
  "cancelled",
  "failed",
] as const);
const ACTOR_TYPES = ["user", "plugin", "agent", "system"] as const;

type ImportEntrypoint = (typeof IMPORT_ENTRYPOINTS)[number];
type ImportOperation = (typeof IMPORT_OPERATIONS)[number];
export type ImportGrouping = (typeof IMPORT_GROUPINGS)[number];
type ImportStorageMode = (typeof IMPORT_STORAGE_MODES)[number];
export type ImportItemSourceKind = (typeof IMPORT_ITEM_SOURCE_KINDS)[number];
export type ImportOutcome = (typeof IMPORT_OUTCOMES)[number];
export type ImportRunStatus = (typeof IMPORT_RUN_STATUSES)[number];

export interface ImportItem {
  key: string;
  displayName: string;
  sourceKind: ImportItemSourceKind;
  sourceRef: string | null;
  fileCount: number;
}

export interface ImportPlan {
  contractVersion: typeof IMPORT_PLAN_CONTRACT;
  planId: string | null;
  entrypoint: ImportEntrypoint;
  actor: { type: (typeof ACTOR_TYPES)[number]; id: string };
  operation: ImportOperation;
  /**
   * Set for "attach" and for no other operation.
   */
  targetAssetId: string | null;
  grouping: ImportGrouping;
  storageMode: ImportStorageMode | null;
  collectionId: string | null;
  items: ImportItem[];
}

export interface ImportRun {
  runVersion: typeof IMPORT_RUN_CONTRACT;
  runId: string;
  planVersion: typeof IMPORT_PLAN_CONTRACT;
  planId: string | null;
  entrypoint: ImportEntrypoint;
  status: ImportRunStatus;
  total: number;
  processed: number;
  /**
   * Always `total` minus `processed`, where `total` is the number of plan items.
   */
  remaining: number;
  /**
   * If set, the key of one of the plan's items.
   */
  currentItemId: string | null;
  /**
   * Null unless the status is "failed"; an error given with another status is dropped.
   */
  error: string | null;
  plan: ImportPlan;
}

export interface ImportReceiptItem {
  itemId: string;
  name: string;
  status: ImportOutcome;
  assetId: string | null;
  existingId: string | null;
  reason: string | null;
  error: string | null;
  files: number;
}

interface ImportOutcomeCounts {
  imported: number;
  reused: number;
  ignored: number;
  review: number;
  failed: number;
  /** The older name of `reused`. */
  skipped: number;
}

export interface ImportReceipt extends ImportOutcomeCounts {
  receiptVersion: typeof IMPORT_RECEIPT_CONTRACT;
  planVersion: typeof IMPORT_PLAN_CONTRACT;
  planId: string | null;
  runId: string | null;
  status: ImportRunStatus;
  /**
   * True exactly when `status` is "cancelled".
   */
  cancelled: boolean;
  cancelReason: string | null;
  entrypoint: ImportEntrypoint;
  operation: ImportOperation;
  grouping: ImportGrouping;
  storageMode: ImportStorageMode | null;
  total: number;
  /**
   * The number of listed items. It is at most `processed`, which in turn is at most `total`.
   */
  receiptTotal: number;
  processed: number;
  remaining: number;
  items: ImportReceiptItem[];
  /** The same list under the name that readers of older receipts look for. */
  files: ImportReceiptItem[];
}

/** What belongs to the execution of an import and never into its records; the first one found is named. */
const FORBIDDEN_ITEM_FIELDS = [
  "data",
  "dataUrl",
  "buffer",
  "filePath",
  "path",
  "url",
  "headers",
  "authorization",
  "token",
  "cookie",
];

/**
 * Looked up before the list of valid words, so these are accepted as input but don't appear in a
 * normalized record.
 */
const RUN_STATUS_ALIASES = new Map<string, ImportRunStatus>([
  ["done", "completed"],
  ["error", "failed"],
]);
const OUTCOME_ALIASES = new Map<string, ImportOutcome>([
  ["duplicate", "reused"],
  ["skipped", "reused"],
]);

export function normalizeImportPlan(input: unknown): ImportPlan {
  const source = requireRecord(input, "plan");
  // Anything but a list counts as an empty one and is then refused with the same message.
  const rawItems = Array.isArray(source.items) ? source.items : [];
  if (rawItems.length === 0) throw importContractError("items must contain at least one import unit.");
  if (rawItems.length > MAX_ITEMS) throw importContractError(`items may contain at most ${MAX_ITEMS} units.`);
  const operation = memberOf(IMPORT_OPERATIONS, source.operation, "operation", "create");
  const targetAssetId = opaqueIdentifier(source.targetAssetId, "targetAssetId");
  // Operation and target must agree in both directions. As the operation falls back to "create", a
  // plan that names a target but no operation is refused by the second check.
  if (operation === "attach" && !targetAssetId) {
    throw importContractError("targetAssetId is required for attach operations.");
  }
  if (operation !== "attach" && targetAssetId) {
    throw importContractError("targetAssetId is only valid for attach operations.");
  }
  const items = rawItems.map(normalizeImportItem);
  // Compares the keys as normalized, not as given. They must be unique because a receipt finds its
  // plan items by key, and a map would keep just the last of two equal ones.
  refuseRepeated(items, (item) => item.key, "items contains duplicate key");
  const planId = opaqueIdentifier(source.planId, "planId");
  const entrypoint = memberOf(IMPORT_ENTRYPOINTS, source.entrypoint, "entrypoint");
  // A missing or malformed actor is no error: it is read as an empty record, which makes it the
  // user "local".
  const rawActor = isPlainRecord(source.actor) ? source.actor : {};
  const actor = {
    type: memberOf(ACTOR_TYPES, rawActor.type, "actor.type", "user"),
    id: requiredIdentifier(rawActor.id ?? "local", "actor.id"),
  };
  const grouping = memberOf(IMPORT_GROUPINGS, source.grouping, "grouping", "single");
  // An empty mode means that none was chosen and gives null. Any other text must be in the list,
  // since no fallback is passed.
  const storageMode = trimmed(source.storageMode)
    ? memberOf(IMPORT_STORAGE_MODES, source.storageMode, "storageMode")
    : null;
  const collectionId = opaqueIdentifier(source.collectionId, "collectionId");
  return {
    contractVersion: IMPORT_PLAN_CONTRACT,
    planId,
    entrypoint,
    actor,
    operation,
    targetAssetId,
    grouping,
    storageMode,
    collectionId,
    items,
  };
}

/** `index` counts from 0 and names the item in messages. */
export function normalizeImportItem(raw: unknown, index: number): ImportItem {
  const label = `items[${index}]`;
  const source = requireRecord(raw, label);
  // Only null and undefined count as absent; an empty text or false is still refused. The order of
  // the list decides which field is named: with both `token` and `url` present, it is `url`.
  const forbidden = FORBIDDEN_ITEM_FIELDS.find((field) => source[field] !== undefined && source[field] !== null);
  if (forbidden) {
    throw importContractError(`${label}.${forbidden} belongs to the execution context, not an ImportPlan.`);
  }
  // The second names, `itemId` and `name`, are read only where the first is null or undefined. The
  // substitute for a display name counts from 1, so `items[0]` becomes "Import item 1".
  return {
    key: requiredIdentifier(source.key ?? source.itemId, `${label}.key`),
    displayName: safeDisplayText(source.displayName ?? source.name, `Import item ${index + 1}`),
    sourceKind: memberOf(IMPORT_ITEM_SOURCE_KINDS, source.sourceKind, `${label}.sourceKind`, "reference"),
    sourceRef: sourceReference(source.sourceRef, `${label}.sourceRef`),
    fileCount: count(source.fileCount, `${label}.fileCount`, 0),
  };
}

export function normalizeImportRun(input: unknown): ImportRun {
  const source = requireRecord(input, "run");
  const plan = normalizeImportPlan(source.plan);
  const runId = requiredIdentifier(source.runId, "runId");
  const status = runStatus(source.status, "queued");
  // May be left out, but a total that is given has to match the plan: it can't announce more or
  // fewer items than are there.
  const total = count(source.total, "run.total", plan.items.length);
  if (total !== plan.items.length) throw importContractError("run.total must equal the number of plan items.");
  const processed = count(source.processed, "run.processed", 0);
  if (processed > total) throw importContractError("run.processed cannot exceed run.total.");
  const remaining = remainingCount(source.remaining, "run", total, processed);
  // A completed run has to say how much it processed. Left out, `processed` is 0, so a plan of 3
  // items leaves 3 remaining and is refused.
  if (status === "completed" && remaining > 0) {
    throw importContractError("a completed run cannot have remaining items.");
  }
  // "queued" is also the fallback, so a run with processed items must state its status.
  if (status === "queued" && processed > 0) {
    throw importContractError("a queued run cannot contain processed items.");
  }
  const currentItemId = opaqueIdentifier(source.currentItemId, "currentItemId");
  if (currentItemId && !plan.items.some((item) => item.key === currentItemId)) {
    throw importContractError("currentItemId does not belong to the plan.");
  }
  return {
    runVersion: IMPORT_RUN_CONTRACT,
    runId,
    planVersion: plan.contractVersion,
    planId: plan.planId,
    entrypoint: plan.entrypoint,
    status,
    total,
    processed,
    remaining,
    currentItemId,
    error: status === "failed" ? safeDiagnostic(source.error, "Import run failed.") : null,
    plan,
  };
}

export function normalizeImportReceipt(input: unknown): ImportReceipt {
  const source = requireRecord(input, "receipt");
  const plan = normalizeImportPlan(source.plan);
  // Loses no item, because the plan has already refused repeated keys.
  const planItems = new Map(plan.items.map((item) => [item.key, item]));
  const rawItems = Array.isArray(source.items) ? source.items : [];
  const items = rawItems.map((raw, index) => normalizeReceiptItem(raw, `receipt.items[${index}]`, planItems));
  refuseRepeated(items, (item) => item.itemId, "receipt contains duplicate itemId");

  // For a plan of 3 items, a receipt that lists 2 and states no status or counts gets total 3,
  // processed 2 and remaining 1. It is then refused, as it falls back to "completed".
  const requestedStatus = runStatus(source.status, "completed");
  // Either sign is enough, and the flag overrides the status: "done" with `cancelled: true`
  // becomes "cancelled", which may have remaining items.
  const cancelled = requestedStatus === "cancelled" || source.cancelled === true;
  const status = cancelled ? "cancelled" : requestedStatus;
  const total = count(source.total, "receipt.total", plan.items.length);
  const processed = count(source.processed, "receipt.processed", items.length);
  if (total < items.length) throw importContractError("receipt.total cannot be smaller than receipt.items.length.");
  // More may be processed than is listed: with 4 items and a total of 10, a `processed` of 6 is
  // accepted and leaves 4 remaining.
  if (processed < items.length || processed > total) {
    throw importContractError("receipt.processed must include every receipt item and cannot exceed receipt.total.");
  }
  const remaining = remainingCount(source.remaining, "receipt", total, processed);
  if (status === "completed" && remaining > 0) {
    throw importContractError("a completed receipt cannot have remaining items.");
  }
  // The outcome counters cover the listed items, so the five outcomes add up to `receiptTotal`,
  // not to `processed`.
  return {
    receiptVersion: IMPORT_RECEIPT_CONTRACT,
    planVersion: plan.contractVersion,
    planId: plan.planId,
    runId: opaqueIdentifier(source.runId, "runId"),
    status,
    cancelled,
    cancelReason: cancelled ? safeDiagnostic(source.cancelReason, "cancelled") : null,
    entrypoint: plan.entrypoint,
    operation: plan.operation,
    grouping: plan.grouping,
    storageMode: plan.storageMode,
    ...summarizeImportReceiptItems(items),
    total,
    receiptTotal: items.length,
    processed,
    remaining,
    items,
    files: items,
  };
}

/** The outcome in today's words; older roads say "duplicate" or "skipped" for a reused asset. */
export function canonicalImportOutcome(value: unknown): ImportOutcome {
  const outcome = trimmed(value);
  // Unlike the status of a run or receipt, that of an item has no fallback.
  return OUTCOME_ALIASES.get(outcome) ?? memberOf(IMPORT_OUTCOMES, outcome, "item status");
}

export function summarizeImportReceiptItems(items: unknown): ImportOutcomeCounts {
  if (!Array.isArray(items)) throw importContractError("receipt items must be an array.");
  const counts = { imported: 0, reused: 0, ignored: 0, review: 0, failed: 0 };
  // Raw items can be counted too, since their status is translated here: "imported", "duplicate"
  // and "skipped" give 1 imported and 2 reused. As `skipped` repeats `reused`, adding up all six
  // counters would count those twice.
  for (const item of items) counts[canonicalImportOutcome(item?.status)] += 1;
  return { ...counts, skipped: counts.reused };
}

function normalizeReceiptItem(raw: unknown, label: string, planItems: Map<string, ImportItem>): ImportReceiptItem {
  const source = requireRecord(raw, label);
  const itemId = requiredIdentifier(source.itemId ?? source.key, `${label}.itemId`);
  const planItem = planItems.get(itemId);
  // Must come before the return below, which takes the name and the number of files from the plan
  // item where the receipt gives none.
  if (!planItem) throw importContractError(`${label}.itemId does not belong to the plan.`);
  const status = canonicalImportOutcome(source.status);
  return {
    itemId,
    name: safeDisplayText(source.name, planItem.displayName),
    status,
    assetId: opaqueIdentifier(source.assetId ?? source.id, `${label}.assetId`),
    existingId: opaqueIdentifier(source.existingId ?? source.existingAssetId, `${label}.existingId`),
    reason: safeDiagnostic(source.reason),
    error: safeDiagnostic(source.error, status === "failed" ? "Import item failed." : null),
    files: count(source.files, `${label}.files`, planItem.fileCount),
  };
}

function requireRecord(value: unknown, label: string): UnknownRecord {
  if (!isPlainRecord(value)) throw importContractError(`${label} must be an object.`);
  return value;
}

function refuseRepeated<Item>(items: readonly Item[], keyOf: (item: Item) => string, complaint: string): void {
  const seen = new Set<string>();
  // Complains about the first key that turns up a second time.
  for (const key of items.map(keyOf)) {
    if (seen.has(key)) throw importContractError(`${complaint} "${key}".`);
    seen.add(key);
  }
}

function runStatus(value: unknown, fallback: ImportRunStatus): ImportRunStatus {
  const status = trimmed(value);
  return RUN_STATUS_ALIASES.get(status) ?? memberOf(IMPORT_RUN_STATUSES, status, "status", fallback);
}

function remainingCount(value: unknown, label: "run" | "receipt", total: number, processed: number): number {
  // The caller must have made sure that `processed` doesn't exceed `total`; otherwise the fallback
  // would be negative.
  const remaining = count(value, `${label}.remaining`, total - processed);
  if (remaining !== total - processed) {
    throw importContractError(`${label}.remaining must equal ${label}.total minus ${label}.processed.`);
  }
  return remaining;
}
