import { setTimeout as wait } from "node:timers/promises";
import { SOURCE_CHANGED } from "../../files/file-copy.ts";
import { type FileState, readFileStates } from "../../files/file-state.ts";
import type { PreparedUnit } from "./folder-unit-import.ts";
import type { FolderUnit } from "./folder-units.ts";
import { sideBySide } from "./side-by-side.ts";

/** Whoever still writes a file does so again within this time. */
const REST_MS = 2_000;
const LONGEST_WAIT_MS = 60_000;
const BETWEEN_LOOKS_MS = 250;

const stillWritten = () =>
  Object.assign(new Error("Another program is still writing this file."), { code: SOURCE_CHANGED });

/** The first of the files that somebody seems to be writing, with what is to be said of it. */
export function findRestless(
  paths: readonly string[],
  states: readonly (FileState | null)[],
): { path: string; reason: Error } | undefined {
  const now = Date.now();
  // A time in the future tells nothing: some disks keep that of another zone.
  const at = states.findIndex((state) => state && state.mtimeMs <= now && state.mtimeMs > now - REST_MS);
  return at < 0 ? undefined : { path: paths[at]!, reason: stillWritten() };
}

/**
 * Keeps the units of which somebody is still writing a file until nobody does any more, while others are imported. One
 * whose time is up is handed out as it is, and has failed when that is still so.
 */
export function createWaitingUnits() {
  const seenAt = new Map<FolderUnit, number>();
  let waiting: FolderUnit[] = [];
  return { keep, first: () => waiting[0], takeNext };

  /** False for a unit that has ended. */
  function keep({ unit, failure }: PreparedUnit): boolean {
    if ((failure?.cause as NodeJS.ErrnoException | undefined)?.code !== SOURCE_CHANGED) return false;
    if (!seenAt.has(unit)) seenAt.set(unit, performance.now());
    if (isTimeUp(unit)) return false;
    waiting.push(unit);
    return true;
  }

  /** None as long as all are still written. Comes after a moment, in which its caller can be asked to stop. */
  async function takeNext(): Promise<FolderUnit[]> {
    await wait(BETWEEN_LOOKS_MS);
    const areReady = await sideBySide(waiting, async (unit) => isTimeUp(unit) || (await isAtRest(unit)));
    const next = waiting.filter((_, index) => areReady[index]);
    waiting = waiting.filter((_, index) => !areReady[index]);
    return next;
  }

  function isTimeUp(unit: FolderUnit): boolean {
    return performance.now() - seenAt.get(unit)! > LONGEST_WAIT_MS;
  }
}

async function isAtRest({ filePaths }: FolderUnit): Promise<boolean> {
  return !findRestless(filePaths, await readFileStates(filePaths));
}
