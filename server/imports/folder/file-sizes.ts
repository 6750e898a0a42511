import { stat } from "node:fs/promises";
import { sideBySide } from "./side-by-side.ts";

/** The sizes in bytes, in the order of the paths; 0 for what can't be measured. */
export function measureSizes(paths: readonly string[]): Promise<number[]> {
  return sideBySide(paths, sizeOf);
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch {
    return 0;
  }
}
