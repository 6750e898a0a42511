import { UNTRIED } from "./production-states.ts";
import type { Asset, TrackerApi } from "./tracker-api.ts";

export interface ProductionRecord {
  status: number;
  volumeCm3: number | null;
}

export type ProductionRecords = ReturnType<typeof createProductionRecords>;

const MAX_ASSETS = 10_000;
/**
 * An import changes thousands of assets, and a plug-in may ask the server 300 times a minute. So changes are gathered, and
 * many of them are read with the whole list.
 */
const GATHERING_MS = 3000;
const MAX_SINGLE_READS = 5;

/** What is known of the assets' production, kept current. `onRead` is called whenever some were read anew. */
export function createProductionRecords(api: TrackerApi, onRead: () => void) {
  const records = new Map<string, ProductionRecord>();
  const changed = new Set<string>();
  /** Changed assets that the list doesn't hold. They are read few at a time. */
  const unlisted = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  return { get, setStatus, isEmpty: () => records.size === 0, loadAll, noteChange, stop };

  function get(id: string): Readonly<ProductionRecord> | undefined {
    return records.get(id);
  }

  function setStatus(id: string, status: number): void {
    const record = records.get(id);
    if (record) record.status = status;
  }

  /** Reads the newest assets, and answers their ids. */
  async function loadAll(): Promise<string[]> {
    try {
      const { models } = await api.models.search({ limit: MAX_ASSETS });
      for (const asset of models) keep(asset);
      return models.map(({ id }) => id);
    } catch (error) {
      console.error("[ProductionTracker] loadAll failed:", (error as Error).message);
      return [];
    }
  }

  function noteChange(id: string): void {
    changed.add(id);
    timer ??= setTimeout(readChanged, GATHERING_MS);
  }

  async function readChanged(): Promise<void> {
    const ids = [...changed];
    changed.clear();
    for (const id of ids) unlisted.add(id);
    if (ids.length > MAX_SINGLE_READS) for (const id of await loadAll()) unlisted.delete(id);
    const next = [...unlisted].slice(0, MAX_SINGLE_READS);
    for (const id of next) unlisted.delete(id);
    await Promise.allSettled(next.map(async (id) => keep(await api.models.get(id)))); // it may be gone by now
    timer = changed.size + unlisted.size > 0 ? setTimeout(readChanged, GATHERING_MS) : undefined;
    onRead();
  }

  function keep({ id, status, volumeCm3 }: Asset): void {
    records.set(id, { status: status ?? UNTRIED, volumeCm3: volumeCm3 ?? null });
  }

  function stop(): void {
    clearTimeout(timer);
  }
}
