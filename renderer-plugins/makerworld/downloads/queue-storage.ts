import type { MakerWorldQueueItem } from "../makerworld.ts";

const STORED_UNDER = "mwp-queue";
/** How many are kept of those to which nothing will happen any more. */
const MAX_ENDED = 300;

/** The queue as the program's last run has left it; what was downloading then begins anew. */
export function readStoredQueue(): MakerWorldQueueItem[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORED_UNDER) ?? "[]");
    if (!Array.isArray(stored)) return [];
    return stored.map((item) => (item.status === "running" ? { ...item, status: "pending" } : item));
  } catch {
    return []; // an unreadable queue is as good as none
  }
}

export function storeQueue(items: readonly MakerWorldQueueItem[]): void {
  const ended = items.filter(({ status }) => status !== "pending" && status !== "running");
  const dropped = new Set(ended.slice(0, -MAX_ENDED));
  try {
    localStorage.setItem(STORED_UNDER, JSON.stringify(items.filter((item) => !dropped.has(item))));
  } catch {
    // The browser's storage is full: the queue lasts until the program ends.
  }
}
