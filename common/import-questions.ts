/**
 * The entry of `duplicateDecisions` that answers all questions about new content at once. An answer to a single item
 * counts before it.
 */
export const ALL_NEW_CONTENT = "all-new-content";

const NEW_CONTENT_REASONS: ReadonlySet<string> = new Set(["same_name_different_content", "same_source_changed"]);

/** What an import has found out about one item. */
interface ExaminedItem {
  decision?: string;
  reason?: string | null;
  /** The asset that the item looks like. */
  existingId?: string | null;
}

/**
 * Whether an item is only called like an asset, or comes from where that one came. Any other item that needs a review is
 * likely to be a copy: keeping all of those would double a library.
 */
export function isNewContent(reason: string | null | undefined): boolean {
  return NEW_CONTENT_REASONS.has(reason ?? "");
}

/** Whether an item stays out until the user has said what becomes of it. One that merely lacks something comes in. */
export function isOpenQuestion({ decision, existingId }: ExaminedItem): boolean {
  return decision === "review" && Boolean(existingId);
}

/** Open questions come first, those about likely copies last among them. The rest keeps its order. */
export function questionsFirst<Item extends ExaminedItem>(items: readonly Item[]): Item[] {
  const rank = (item: Item) => (isOpenQuestion(item) ? (isNewContent(item.reason) ? 0 : 1) : 2);
  return items.toSorted((one, other) => rank(one) - rank(other));
}
