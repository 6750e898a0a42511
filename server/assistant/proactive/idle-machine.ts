import { availableParallelism, freemem, loadavg } from "node:os";
import { setTimeout as wait } from "node:timers/promises";

const LEAST_FREE_BYTES = 300 * 1024 * 1024;
const MOST_LOAD = 0.65;
const LOOK_AGAIN_MS = 5_000;
const LONGEST_WAIT_MS = 30_000;

/** Waits until the computer has little to do, but not for long. */
export async function waitForIdle(): Promise<void> {
  const deadline = performance.now() + LONGEST_WAIT_MS;
  while (!isIdle() && performance.now() < deadline) await wait(LOOK_AGAIN_MS, undefined, { ref: false });
}

/** Some systems don't know their load, and say 0. */
function isIdle(): boolean {
  return freemem() >= LEAST_FREE_BYTES && loadavg()[0]! <= MOST_LOAD * availableParallelism();
}
