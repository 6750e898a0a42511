/** More would gain nothing, and keep others from their files. */
const MAX_AT_ONCE = 50;

/** Does the same with many files, several at a time. Answers in their order. */
export async function sideBySide<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += MAX_AT_ONCE) {
    results.push(...(await Promise.all(items.slice(start, start + MAX_AT_ONCE).map(work))));
  }
  return results;
}
