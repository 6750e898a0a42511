import { closeSync, fsync, type NoParamCallback, openSync } from "node:fs";
import { promisify } from "node:util";
import { isMainThread } from "node:worker_threads";
import { listFiles } from "./folder-entries.ts";
import { whenScanned } from "./held-files.ts";

const waitForDisk = promisify((file: number, done: NoParamCallback) => fsync(file, done));

/**
 * Several at once share their wait. But the system has few threads for work with files, which all of the program shares: one
 * stays free for everybody else. Exports, which wait in a thread of ours, take up only one: a slow drive holds it for minutes.
 */
const MAX_AT_ONCE = isMainThread ? 3 : 1;
/** Of file systems that know no such wait, such as some that lie on other computers. */
const NOT_OFFERED = ["EINVAL", "ENOSYS", "ENOTSUP", "EOPNOTSUPP"];

/**
 * Waits until files are on the disk, and everything that is in folders. Until then a power failure leaves the files empty,
 * though whatever names them may be there. A new file takes the new folders that lead to it along. What is missing is left
 * out.
 */
export async function syncContent(paths: readonly string[]): Promise<void> {
  await Promise.all(paths.flatMap(listFiles).map((path) => whenFree(() => syncFile(path))));
}

/** Waits until the names in folders are on the disk, after something there was renamed. */
export async function syncFolders(folders: readonly string[]): Promise<void> {
  await Promise.all([...new Set(folders)].map((folder) => whenFree(() => syncFolder(folder))));
}

async function syncFile(path: string): Promise<void> {
  const file = await whenScanned(() => openFile(path)); // only the wait takes long
  try {
    await waitForDisk(file);
  } catch (error) {
    if (!NOT_OFFERED.includes((error as NodeJS.ErrnoException).code!)) throw error;
  } finally {
    closeSync(file);
  }
}

/** Windows and some network shares wait only for a file that could be written to. */
function openFile(path: string): number {
  try {
    return openSync(path, "r+");
  } catch (error) {
    if (process.platform === "win32") throw error;
    return openSync(path, "r"); // elsewhere one that may only be read must do, too
  }
}

async function syncFolder(path: string): Promise<void> {
  try {
    const folder = openSync(path, "r");
    await waitForDisk(folder).finally(() => closeSync(folder));
  } catch (error) {
    // Windows waits for no folders, and keeps their names safe by itself. A disk that was pulled out is another matter.
    if ((error as NodeJS.ErrnoException).code === "EIO") throw error;
  }
}

const waiting: (() => void)[] = [];
let underWay = 0;

async function whenFree(work: () => Promise<void>): Promise<void> {
  if (underWay < MAX_AT_ONCE) underWay++;
  else await new Promise<void>((resolve) => waiting.push(resolve));
  try {
    await work();
  } finally {
    const next = waiting.shift(); // which takes over this one's place
    if (next) next();
    else underWay--;
  }
}
