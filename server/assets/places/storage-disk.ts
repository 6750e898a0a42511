import { existsSync } from "node:fs";
import { join } from "node:path";
import { Failure } from "../../../common/failure.ts";

/**
 * Lies in each folder that was chosen, which may stay empty for a while. An empty one without it is the place of a disk that
 * isn't there now. No start ever writes it: without the disk, it would come to lie in just that place.
 */
export const CHOSEN = ".plivora-storage";
/** Below the downloads folder: a file for each operation under way, with a line for everything that it touches. */
export const NOTES_FOLDER = ".unfinished";

const diskGone = () =>
  new Failure(503, "The disk of the storage folder is gone. Connect it again, and repeat this.", {
    code: "STORAGE_DISK_GONE",
  });

/** The folders on disks of their own that this process has seen. */
const seen = new Set<string>();

/** From now on, this folder may only be changed as long as its disk is there. */
export function expectStorageDisk(folder: string): void {
  if (isMarked(folder)) seen.add(folder);
}

/**
 * Without its disk, the place of a storage folder can be an empty folder: what came in would lie below it, and be out of
 * reach once the disk is back. What went for good would stay there.
 */
export function requireSeenDisk(folder: string): void {
  if (seen.has(folder) && !isMarked(folder)) throw diskGone();
}

function isMarked(folder: string): boolean {
  return [CHOSEN, NOTES_FOLDER].some((name) => existsSync(join(folder, name)));
}
