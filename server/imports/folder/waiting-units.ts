import { setTimeout as wait } from "node:timers/promises";
import { SOURCE_CHANGED } from "../../files/file-copy.ts";
import { readFileStates } from "../../files/file-state.ts";
import { BETWEEN_LOOKS_MS, findRestless, LONGEST_WAIT_MS, STILL_WRITTEN } from "../../files/files-at-rest.ts";
import type { PreparedUnit } from "./folder-unit-import.ts";
import type { FolderUnit } from "./folder-units.ts";
import { sideBySide } from "./side-by-side.ts";

/** To copy a large project takes long, and somebody who adds to a file now and then would spoil each copy. */
const MAX_SPOILT_COPIES = 3;

/**
 * Keeps the units of which somebody is still writing a file until nobody does any more, while others are imported. One
 * whose time is up is handed out as it is, and has failed when that is still so.
 */
export function createWaitingUnits() {
  /** How long the import has had nothing else to do, and how long it had when a unit came. Pauses don't count. */
  let waitedMs = 0;
  const cameAt = new Map<FolderUnit, number>();
  const spoiltCopies = new Map<FolderUnit, number>();
  let waiting: FolderUnit[] = [];
  return { keep, first: () => waiting[0], takeNext };

  /** False for a unit that has ended. */
  function keep({ unit, failure }: PreparedUnit): boolean {
    const code = (failure?.cause as NodeJS.ErrnoException | undefined)?.code;
    if (code !== SOURCE_CHANGED && code !== STILL_WRITTEN) return false;
    if (!cameAt.has(unit)) cameAt.set(unit, waitedMs);
    const copies = (spoiltCopies.get(unit) ?? 0) + (code === SOURCE_CHANGED ? 1 : 0);
    spoiltCopies.set(unit, copies);
    if (isTimeUp(unit) || copies === MAX_SPOILT_COPIES) return false;
    waiting.push(unit);
    return true;
  }

  /** None as long as all are still written. Comes after a moment, in which its caller can be asked to stop. */
  async function takeNext(): Promise<FolderUnit[]> {
    const startedAt = performance.now();
    await wait(BETWEEN_LOOKS_MS);
    const areReady = await sideBySide(waiting, async (unit) => isTimeUp(unit) || (await isAtRest(unit)));
    const next = waiting.filter((_, index) => areReady[index]);
    waiting = waiting.filter((_, index) => !areReady[index]);
    waitedMs += performance.now() - startedAt;
    return next;
  }

  function isTimeUp(unit: FolderUnit): boolean {
    return waitedMs - cameAt.get(unit)! > LONGEST_WAIT_MS;
  }
}

async function isAtRest({ filePaths }: FolderUnit): Promise<boolean> {
  return !findRestless(filePaths, await readFileStates(filePaths));
}
