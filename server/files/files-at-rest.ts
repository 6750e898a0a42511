import { SOURCE_CHANGED } from "./file-copy.ts";
import type { FileState } from "./file-state.ts";

/** Whoever still writes a file does so again within this time. */
const REST_MS = 2_000;
/** How long somebody who wants to copy a file waits for its rest, and how often they look. */
export const LONGEST_WAIT_MS = 60_000;
export const BETWEEN_LOOKS_MS = 250;

/** Why a file isn't copied yet. */
export const stillWritten = () =>
  Object.assign(new Error("Another program is still writing this file."), { code: SOURCE_CHANGED });

/** Whether somebody has written to a file so lately that more may come. */
export function isStillWritten({ mtimeMs }: Pick<FileState, "mtimeMs">): boolean {
  // The clock of a disk in the network may be a little ahead. Times far ahead tell nothing: some disks keep another zone's.
  return Math.abs(Date.now() - mtimeMs) < REST_MS;
}

/** The first of the files that somebody seems to be writing. */
export function findRestless(paths: readonly string[], states: readonly (FileState | null)[]): string | undefined {
  return paths.find((_, index) => states[index] && isStillWritten(states[index]));
}
