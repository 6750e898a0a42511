import { setTimeout as wait } from "node:timers/promises";
import { type FileState, readFileStates } from "./file-state.ts";

/** Whoever still writes a file does so again within this time. */
const REST_MS = 2_000;
/** How long somebody who wants to copy a file waits for its rest, and how often they look. */
export const LONGEST_WAIT_MS = 60_000;
export const BETWEEN_LOOKS_MS = 250;

/** The code of the failure of a file that isn't copied yet. */
export const STILL_WRITTEN = "SOURCE_STILL_WRITTEN";

export const stillWritten = () =>
  Object.assign(new Error("Another program is still writing this file."), { code: STILL_WRITTEN });

/** Whether somebody has written to a file so lately that more may come. */
export function isStillWritten({ mtimeMs }: Pick<FileState, "mtimeMs">): boolean {
  // The clock of a disk in the network may be a little ahead. Times far ahead tell nothing: some disks keep another zone's.
  return Math.abs(Date.now() - mtimeMs) < REST_MS;
}

/** The first of the files that somebody seems to be writing. */
export function findRestless(paths: readonly string[], states: readonly (FileState | null)[]): string | undefined {
  return paths.find((_, index) => states[index] && isStillWritten(states[index]));
}

/** Waits until nobody is writing any of the files, and answers what they are then. */
export async function waitForRest(paths: readonly string[], signal?: AbortSignal): Promise<(FileState | null)[]> {
  const startedAt = performance.now();
  for (;;) {
    const states = await readFileStates(paths);
    if (findRestless(paths, states) === undefined) return states;
    if (performance.now() - startedAt > LONGEST_WAIT_MS) throw stillWritten();
    await wait(BETWEEN_LOOKS_MS, undefined, { signal });
  }
}
