/** What became of one item. Older records say it by flags, or by a status that now has another name. */
export interface ReceiptItem {
  name?: string | null;
  /** The number of files in it. */
  files?: number;
  status?: string;
  failed?: boolean;
  review?: boolean;
  reused?: boolean;
  ignored?: boolean;
  skipped?: boolean;
  error?: string | null;
  reason?: string | null;
  existingId?: string | null;
  existingName?: string | null;
  dupeOfId?: string | null;
  dupeOfName?: string | null;
}

export type Outcome = (typeof OUTCOMES)[number];
export type OutcomeCounts = Record<Outcome, number>;

export interface Receipt {
  counts: OutcomeCounts;
  items: ReceiptItem[];
}

/** What the server tells of an import at its end. */
export interface ImportReport extends Partial<OutcomeCounts> {
  /** The older name of `reused`. */
  skipped?: number;
  items?: ReceiptItem[];
  files?: ReceiptItem[];
  receipt?: (Partial<OutcomeCounts> & { items?: ReceiptItem[] }) | null;
}

export const OUTCOMES = ["imported", "reused", "ignored", "review", "failed"] as const;

/** Sums up the sources of one import. */
export function createReceiptTally(): Receipt & {
  add(report: ImportReport): void;
  addFailure(name: string, error: string): void;
} {
  const counts: OutcomeCounts = { imported: 0, reused: 0, ignored: 0, review: 0, failed: 0 };
  const items: ReceiptItem[] = [];
  return {
    counts,
    items,
    add(report) {
      for (const outcome of OUTCOMES) counts[outcome] += report[outcome] ?? report.receipt?.[outcome] ?? 0;
      if (report.reused === undefined && !report.receipt) counts.reused += report.skipped ?? 0;
      // The job's own list names the assets that were there already; the receipt has only their ids.
      items.push(...(report.files ?? report.items ?? report.receipt?.items ?? []));
    },
    addFailure(name, error) {
      counts.failed += 1;
      items.push({ name, status: "failed", error });
    },
  };
}

/** The receipt of a run, from its items; those that were never reached aren't counted. */
export function receiptOfItems(items: ReceiptItem[]): Receipt {
  const counts: OutcomeCounts = { imported: 0, reused: 0, ignored: 0, review: 0, failed: 0 };
  for (const { status } of items) {
    const outcome = status === "duplicate" || status === "skipped" ? "reused" : status;
    if (outcome && Object.hasOwn(counts, outcome)) counts[outcome as Outcome] += 1;
  }
  return { counts, items: items.map((item) => ({ ...item, status: item.status ?? "failed" })) };
}

/** Only the incremental mode passes over projects; other items are ignored for what they are. */
export function isPassedOver({ reason }: { reason?: string | null }): boolean {
  return !reason || reason === "incremental_existing_folder";
}

/** The first that fits wins. A cancelled import leaves items that it never reached: they are pending. */
export function outcomeOf(item: ReceiptItem): Outcome | "pending" {
  const { status } = item;
  if (status === "pending") return status;
  if (item.error || status === "failed" || item.failed) return "failed";
  if (status === "review" || item.review) return "review";
  if (status === "reused" || status === "duplicate" || status === "skipped" || item.reused) return "reused";
  return status === "ignored" || item.ignored || item.skipped ? "ignored" : "imported";
}

/** Folders that were never looked into: nobody knows what lies there. */
const CLOSED = new Set(["directory_unreadable", "folder_depth_limit", "symbolic_link_not_followed", "storage_folder"]);

/** What has to be looked at comes first: failures, what needs a review, closed folders. The rest keeps its order. */
export function urgentFirst<Item extends { reason?: string | null }>(
  items: readonly Item[],
  readOutcome: (item: Item) => string,
): Item[] {
  const urgency = (item: Item) =>
    ["closed", "review", "failed"].indexOf(CLOSED.has(item.reason ?? "") ? "closed" : readOutcome(item));
  return items.toSorted((one, other) => urgency(other) - urgency(one));
}
