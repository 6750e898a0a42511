import { lstatSync, readdirSync, renameSync, rmdirSync, unlinkSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

const isWindows = process.platform === "win32";
/** What Windows says of something that another program has open, or of a folder that such a file is just leaving. */
const HELD: readonly unknown[] = ["EPERM", "EACCES", "EBUSY", "ENOTEMPTY"];
/** Together a second. Mostly a few hundredths of one are enough. Elsewhere a refusal stays, and nobody waits. */
const WAITS_MS = isWindows ? [10, 20, 40, 80, 150, 300, 400] : [];

/**
 * Does something with a new file. On Windows virus scanners look into each for a moment, and meanwhile others may not be
 * able to open it, and neither it nor the folders that it lies in can be renamed or removed.
 */
export async function whenScanned<Result>(
  work: () => Result | Promise<Result>,
  waitsMs: readonly number[] = WAITS_MS,
): Promise<Result> {
  for (const waitMs of waitsMs) {
    try {
      return await work();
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
  await whenScanned(() => {
    renameSync(path, sameToWindows);
    renameSync(sameToWindows, path);
  }).catch(() => {}); // whoever needs it to be free meets the reason
}

/** Waits before a new file is read in one of many ways, or by another program. */
export async function untilReadable(path: string): Promise<void> {
  if (!isWindows) return;
  await whenScanned(async () => (await open(path)).close()).catch(() => {}); // whoever reads it meets the reason
}

/**
 * Removes what is there, if anything. The whole thread waits. `rmSync` of Node.js 23 and newer doesn't, and on Windows it
 * passes over every path with letters beyond English, which may be the user's own name, without a word.
 */
export function removeWhenFree(path: string, { recursive = false } = {}): void {
  try {
    if (recursive && lstatSync(path).isDirectory()) {
      for (const name of readdirSync(path)) removeWhenFree(join(path, name), { recursive });
      whenScannedSync(() => rmdirSync(path));
    } else whenScannedSync(() => unlinkSync(path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
  }
}

function isHeld(error: unknown): boolean {
  return HELD.includes((error as NodeJS.ErrnoException).code);
}
