import { randomBytes } from "node:crypto";
import { lstatSync, statSync, truncateSync } from "node:fs";
import { truncate, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { measureFreeSpace } from "../files/free-space.ts";

/** Lies beside the library. Once it is there it stays, however little is left in it. */
const SPARE_FILE = "spare-room";
const SPARE_BYTES = 8 * 1024 * 1024;
const PLENTY_BYTES = 8 * SPARE_BYTES;
/** Stays free on a full disk, so that the library can note small changes. */
const LEFT_BYTES = 512 * 1024;

const makeBytes = promisify(randomBytes);

/**
 * Does what has to work on a full disk, too: a library needs room even to delete something. Meanwhile it has the room that
 * was set aside for this. Afterwards what is left of that is set aside again, before others fill it. The work learns whether
 * it has to make do with little.
 */
export async function withSpareRoom<Result>(
  databasePath: string,
  work: (isDiskFull: boolean) => Promise<Result>,
): Promise<Result> {
  if (databasePath === ":memory:") return work(false);
  const path = join(dirname(databasePath), SPARE_FILE);
  const free = (await measureFreeSpace(dirname(path))) ?? PLENTY_BYTES;
  const isOurs = isSpareFile(path) ?? true;
  if (isOurs && free < SPARE_BYTES) await truncate(path).catch(() => {}); // there may be none
  try {
    return await work(free < PLENTY_BYTES);
  } finally {
    if (isOurs) await setAside(path).catch(() => {}); // as much as there was room for
  }
}

/** The same for a small change, which mostly finds room without. It waits for nothing, so nothing can come in between. */
export function changeWithSpareRoom<Result>(databasePath: string, change: () => Result): Result {
  try {
    return change();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "SQLITE_FULL") throw error;
    const path = join(dirname(databasePath), SPARE_FILE);
    if (!isSpareFile(path)) throw error;
    truncateSync(path);
    try {
      return change();
    } finally {
      void setAside(path).catch(() => {}); // as much as there is room for
    }
  }
}

/** Not a link, which would lead to somebody's file; undefined when there is nothing. */
function isSpareFile(path: string): boolean | undefined {
  return lstatSync(path, { throwIfNoEntry: false })?.isFile();
}

async function setAside(path: string): Promise<void> {
  const before = statSync(path, { throwIfNoEntry: false })?.size;
  if (before === SPARE_BYTES) return;
  const free = (await measureFreeSpace(dirname(path))) ?? 0;
  if (before === undefined && free < PLENTY_BYTES) return; // who never had any would only lose room
  const size = Math.min(SPARE_BYTES, (before ?? 0) + free - LEFT_BYTES);
  // Some file systems keep zeros without taking room for them.
  if (size > (before ?? 0)) await writeFile(path, await makeBytes(size));
}
