import { renameSync, rmSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

const isWindows = process.platform === "win32";
/** What Windows says of something that another program has open. */
const HELD: readonly unknown[] = ["EPERM", "EACCES", "EBUSY"];
/** Together a second. Mostly a few hundredths of one are enough. Elsewhere a refusal stays, and nobody waits. */
const WAITS_MS = isWindows ? [10, 20, 40, 80, 150, 300, 400] : [];
/** Each wait is that much longer than the one before. */
const RETRIES = isWindows ? { maxRetries: 5, retryDelay: 20 } : {};

/**
 * Does something with a new file. On Windows virus scanners look into each for a moment, and meanwhile others may not be
 * able to open it, and neither it nor the folders that it lies in can be renamed.
 */
export async function whenScanned<Result>(work: () => Result, waitsMs: readonly number[] = WAITS_MS): Promise<Result> {
  for (const waitMs of waitsMs) {
    try {
      return work();
    } catch (error) {
      if (!isHeld(error)) throw error;
    }
    await wait(waitMs);
  }
  return work();
}

/** For steps between which nothing else may happen: the whole thread waits. */
export function whenScannedSync<Result>(work: () => Result, waitsMs: readonly number[] = WAITS_MS): Result {
  for (const waitMs of waitsMs) {
    try {
      return work();
    } catch (error) {
      if (!isHeld(error)) throw error;
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, waitMs);
  }
  return work();
}

export const renameWhenFree = (from: string, to: string) => whenScanned(() => renameSync(from, to));
export const renameWhenFreeSync = (from: string, to: string) => whenScannedSync(() => renameSync(from, to));

/**
 * Waits before such steps, so that they needn't. Only a rename tells whether a folder is free: this one changes the letter
 * case of the ending ".part", which Windows ignores, so the path is there all the time.
 */
export async function untilFree(path: string): Promise<void> {
  if (!isWindows) return;
  const sameToWindows = path.replace(/part$/, "PART");
  try {
    await renameWhenFree(path, sameToWindows);
    renameWhenFreeSync(sameToWindows, path);
  } catch {
    // Whoever needs it to be free meets the reason.
  }
}

/** What is looked into can't be removed, either. The whole thread waits. */
export function removeWhenFree(path: string, { recursive = false } = {}): void {
  rmSync(path, { recursive, force: true, ...RETRIES });
}

function isHeld(error: unknown): boolean {
  return HELD.includes((error as NodeJS.ErrnoException).code);
}
