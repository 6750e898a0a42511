interface KeptRow<Entry> {
  root: HTMLElement;
  show(entry: Entry): void;
}

/**
 * Lists entries that change while they are looked at. The row of an entry stays in the document as long as the entry is
 * listed, so that its buttons keep the focus. What else stands in the list is taken away.
 */
export function createKeptRows<Entry>(keyOf: (entry: Entry) => string, createRow: (key: string) => KeptRow<Entry>) {
  const rows = new Map<string, KeptRow<Entry>>();
  return function showIn(list: HTMLElement | null, entries: readonly Entry[]): void {
    const listed = new Set(entries.map(keyOf));
    for (const [key, { root }] of rows) {
      if (listed.has(key)) continue;
      root.remove();
      rows.delete(key);
    }
    for (const [position, entry] of entries.entries()) {
      const key = keyOf(entry);
      const row = rows.get(key) ?? createRow(key);
      rows.set(key, row);
      row.show(entry);
      if (list && list.children[position] !== row.root) list.insertBefore(row.root, list.children[position] ?? null);
    }
    while (list && list.children.length > entries.length) list.lastElementChild!.remove();
  };
}
