/*
 * Works out what an import would do from its plan and from what was observed of its units. The
 * plan is normalized first; observations are then indexed by unit id and merged into the plan's
 * units, so the plan decides which units there are and in what order. The merged units give the
 * totals and the bytes to copy, the latter are compared with the free space, and status and risks
 * follow from both. Doubtful values in an observation fall back to a default, null or "review".
 */
import {
  type ImportItem,
  type ImportOutcome,
  type ImportPlan,
  normalizeImportPlan,
} from "../../common/import-contracts.ts";

export const IMPORT_PREFLIGHT_CONTRACT = "plivora.import-preflight.v1";

const DECISIONS = ["create", "reused", "ignored", "review", "failed"] as const;

/** What would become of a unit. A receipt later says "imported" where this says "create". */
type ImportPreflightDecision = Exclude<ImportOutcome, "imported"> | "create";

/**
 * What a road saw of one unit. It may hand in its whole working record, paths and addresses included: nothing but these
 * fields is read, and what looks like a path, an address or a credential is dropped.
 */
export interface ImportObservation {
  /**
   * `key` is read when `itemId` is null or absent; `size` and `existingId` stand in for `bytes`
   * and `existingAssetId` in the same way.
   */
  itemId?: unknown;
  key?: unknown;
  fileCount?: unknown;
  bytes?: unknown;
  size?: unknown;
  decision?: unknown;
  reason?: unknown;
  existingAssetId?: unknown;
  existingId?: unknown;
}

interface ImportPreflightItem {
  itemId: string;
  displayName: string;
  sourceKind: ImportItem["sourceKind"];
  fileCount: number;
  bytes: number;
  decision: ImportPreflightDecision;
  reason: string | null;
  existingAssetId: string | null;
}

export interface ImportPreflight
  extends Pick<ImportPlan, "planId" | "entrypoint" | "operation" | "grouping" | "storageMode" | "collectionId"> {
  preflightVersion: typeof IMPORT_PREFLIGHT_CONTRACT;
  readOnly: true;
  planVersion: ImportPlan["contractVersion"];
  status: "blocked" | "review" | "ready";
  totals: { items: number; files: number; bytes: number } & Record<ImportPreflightDecision, number>;
  storage: {
    requiredBytes: number;
    /** Null when nobody could measure it. */
    availableBytes: number | null;
    enoughSpace: boolean | null;
  };
  risks: ("review_required" | "failed_items" | "insufficient_space" | "large_import")[];
  items: ImportPreflightItem[];
}

const LARGE_IMPORT_BYTES = 1_073_741_824;
const MAX_IDENTIFIER_LENGTH = 160;
const PATH_OR_ADDRESS = /^(?:[a-z]:[\\/]|\\\\|\/|[a-z][a-z0-9+.-]*:\/\/)/i;
/**
 * Matches anywhere in the text, but needs a colon or equals sign after the word: `token=1` is
 * dropped, `token_expired` is kept.
 */
const CREDENTIAL = /(?:token|cookie|authorization|signature|api[_-]?key)\s*[:=]/i;

/** Sums up what an import would do, before the user confirms it. Only the plan can be refused. */
export function createImportPreflight(
  planInput: unknown,
  observations: readonly ImportObservation[] = [],
  { availableBytes = null, requiredBytes }: { availableBytes?: number | null; requiredBytes?: number } = {},
): ImportPreflight {
  const plan = normalizeImportPlan(planInput);
  const observed = indexByItem(observations);
  // A unit without an observation gets an empty one, and so counts as `create` with the plan's
  // number of files and 0 bytes. Observations of units outside the plan are never looked up.
  const items = plan.items.map((item) => toPreflightItem(item, observed.get(item.key) ?? {}));
  const totals = countItems(items);
  // A usable figure from the caller wins, even 0, and also in `index` mode; otherwise the units
  // are summed.
  const storage = compareSpace(wholeNumber(requiredBytes) ?? bytesToCopy(plan, items), availableBytes);
  return {
    preflightVersion: IMPORT_PREFLIGHT_CONTRACT,
    readOnly: true,
    planVersion: plan.contractVersion,
    planId: plan.planId,
    entrypoint: plan.entrypoint,
    operation: plan.operation,
    grouping: plan.grouping,
    storageMode: plan.storageMode,
    collectionId: plan.collectionId,
    status: decideStatus(totals, storage),
    totals,
    storage,
    risks: listRisks(totals, storage),
    items,
  };
}

/** The first observation of a unit holds. */
function indexByItem(observations: readonly ImportObservation[]): Map<string, ImportObservation> {
  const observed = new Map<string, ImportObservation>();
  for (const observation of observations) {
    const id = safeIdentifier(observation.itemId ?? observation.key);
    if (id && !observed.has(id)) observed.set(id, observation);
  }
  return observed;
}

function toPreflightItem(item: ImportItem, observation: ImportObservation): ImportPreflightItem {
  return {
    itemId: item.key,
    displayName: item.displayName,
    sourceKind: item.sourceKind,
    fileCount: wholeNumber(observation.fileCount) ?? item.fileCount,
    bytes: wholeNumber(observation.bytes ?? observation.size) ?? 0,
    decision: toDecision(observation.decision),
    reason: safeIdentifier(observation.reason),
    existingAssetId: safeIdentifier(observation.existingAssetId ?? observation.existingId),
  };
}

function toDecision(value: unknown): ImportPreflightDecision {
  // An absent decision means `create`, but an unknown one such as `skip` goes to `review`, so that
  // the user is asked. A receipt's `imported` is unknown here too.
  const text = String(value ?? "create").trim();
  return DECISIONS.find((decision) => decision === text) ?? "review";
}

function countItems(items: readonly ImportPreflightItem[]): ImportPreflight["totals"] {
  const totals = { items: items.length, files: 0, bytes: 0, create: 0, reused: 0, ignored: 0, review: 0, failed: 0 };
  for (const item of items) {
    totals.files += item.fileCount;
    // Bytes count whatever the decision. With 11 to create and 50 reused, `totals.bytes` is 61
    // while `bytesToCopy` gives 11.
    totals.bytes += item.bytes;
    totals[item.decision] += 1;
  }
  return totals;
}

/** Units under review count too: the user may still keep them beside what is there. */
function bytesToCopy({ storageMode }: ImportPlan, items: readonly ImportPreflightItem[]): number {
  if (storageMode === "index") return 0;
  return items
    .filter(({ decision }) => decision === "create" || decision === "review")
    .reduce((sum, { bytes }) => sum + bytes, 0);
}

function compareSpace(requiredBytes: number, measuredBytes: number | null): ImportPreflight["storage"] {
  if (measuredBytes === null) return { requiredBytes, availableBytes: null, enoughSpace: null };
  // A measured value that is no whole number counts as 0 free bytes, which blocks an import that
  // needs space.
  const availableBytes = wholeNumber(measuredBytes) ?? 0;
  return { requiredBytes, availableBytes, enoughSpace: availableBytes >= requiredBytes };
}

function decideStatus(
  totals: ImportPreflight["totals"],
  { enoughSpace }: ImportPreflight["storage"],
): ImportPreflight["status"] {
  // Failure and lack of space outrank review. The comparison with `false` matters: null means not
  // measured and must not block.
  if (totals.failed > 0 || enoughSpace === false) return "blocked";
  return totals.review > 0 ? "review" : "ready";
}

function listRisks(
  totals: ImportPreflight["totals"],
  { requiredBytes, enoughSpace }: ImportPreflight["storage"],
): ImportPreflight["risks"] {
  // The tests are independent, so several risks can stand together, in this order. The size risk
  // goes by the bytes to copy and not by `totals.bytes`, and the limit itself already counts.
  const risks: ImportPreflight["risks"] = [];
  if (totals.review > 0) risks.push("review_required");
  if (totals.failed > 0) risks.push("failed_items");
  if (enoughSpace === false) risks.push("insufficient_space");
  if (requiredBytes >= LARGE_IMPORT_BYTES) risks.push("large_import");
  return risks;
}

function safeIdentifier(value: unknown): string | null {
  // Trimming comes first because the path test looks at the start of the text, where a leading
  // space would hide `/srv`.
  const text = String(value ?? "")
    .trim()
    .slice(0, MAX_IDENTIFIER_LENGTH);
  return text === "" || PATH_OR_ADDRESS.test(text) || CREDENTIAL.test(text) ? null : text;
}

/** Null for an absent value and for whatever is no count. */
function wholeNumber(value: unknown): number | null {
  const number = Number(value);
  return Number.isInteger(number) && number >= 0 ? number : null;
}
