/** The longest that a timer can wait; with more it would end at once. */
const MAX_DELAY_MS = 2 ** 31 - 1;

/** Waits for a random while between two bounds, so that nobody outside sees a steady beat. */
export function pause(leastMs: number, mostMs = leastMs): Promise<void> {
  const delayMs = leastMs + Math.random() * (mostMs - leastMs);
  return new Promise((resolve) => setTimeout(resolve, Math.min(delayMs, MAX_DELAY_MS)));
}
