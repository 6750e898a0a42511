import { statSync, writeFileSync } from "node:fs";
import { removeWhenFree } from "./held-files.ts";

/** Some file systems tell times in steps of two seconds. */
export const LONGEST_STEP_MS = 2000;

/** How far the clock by which a disk dates files is behind ours, at least. A path on it is written to, and removed again. */
export function measureClockLag(path: string): number {
  try {
    writeFileSync(path, "", { flag: "wx" });
    return Math.max(0, Date.now() - statSync(path).mtimeMs - LONGEST_STEP_MS);
  } catch {
    return 0; // such as on a full disk, which is mostly one of this computer, with our clock
  } finally {
    removeWhenFree(path);
  }
}
