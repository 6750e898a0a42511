import { setImmediate as nextTurn } from "node:timers/promises";

const ITEMS_PER_TURN = 1000;

type Compare<Item> = (one: Item, other: Item) => number;

/** Sorts like `toSorted`, and lets others have their turn meanwhile: long lists of names take a second to compare. */
export async function sortInTurns<Item>(items: readonly Item[], compare: Compare<Item>): Promise<Item[]> {
  let runs: Item[][] = [];
  for (let start = 0; start < items.length; start += ITEMS_PER_TURN) {
    runs.push(items.slice(start, start + ITEMS_PER_TURN).sort(compare));
    await nextTurn();
  }
  while (runs.length > 1) {
    const longer: Item[][] = [];
    for (let index = 0; index < runs.length; index += 2) {
      longer.push(await merge(runs[index]!, runs[index + 1] ?? [], compare));
    }
    runs = longer;
  }
  return runs[0] ?? [];
}

async function merge<Item>(first: Item[], second: Item[], compare: Compare<Item>): Promise<Item[]> {
  const merged: Item[] = [];
  for (let next = 0, other = 0; merged.length < first.length + second.length; ) {
    const takesFirst = other === second.length || (next < first.length && compare(first[next]!, second[other]!) <= 0);
    merged.push(takesFirst ? first[next++]! : second[other++]!);
    if (merged.length % ITEMS_PER_TURN === 0) await nextTurn();
  }
  return merged;
}
