import { statSync } from "node:fs";
import { dirname } from "node:path";
import { Failure } from "../../../common/failure.ts";
import { STORAGE_DISK_GONE } from "../../../common/storage-disk-gone.ts";
import { temporaryPath } from "../../files/temporary-file.ts";

const diskGone = () => new Failure(503, STORAGE_DISK_GONE, { code: "STORAGE_DISK_GONE" });

/**
 * By each storage folder on a disk of its own, the nearest folder above that isn't on it: both lie on one device when the
 * disk isn't there. Devices themselves get other numbers when a disk comes back, even the former one of another.
 */
const foldersOutside = new Map<string, string>();

/** From now on, this folder may only be changed as long as the disk is there on which it lies now. */
export function expectStorageDisk(folder: string): void {
  const device = deviceOf(folder);
  let parent = folder;
  while (deviceOf(parent) === device && dirname(parent) !== parent) parent = dirname(parent);
  if (deviceOf(parent) !== device) foldersOutside.set(folder, parent);
}

/**
 * Without its disk, the place of a storage folder can be an empty folder, or have what earlier versions have put there: what
 * came in would lie below the disk, and be out of reach once that is back. What went for good would stay on it.
 */
export function requireSeenDisk(folder: string): void {
  if (!isDiskThere(folder)) throw diskGone();
}

export function isDiskThere(folder: string): boolean {
  const device = deviceOf(folder);
  const outside = foldersOutside.get(folder);
  return device !== null && (outside === undefined || device !== deviceOf(outside));
}

/** A hidden path in the storage folder for a file that is on its way there. */
export function arrivalPath(downloads: string): string {
  requireSeenDisk(downloads);
  return temporaryPath(downloads);
}

/** Null for what is missing, and for what the system keeps to itself. */
function deviceOf(path: string): number | null {
  try {
    return statSync(path).dev;
  } catch {
    return null;
  }
}
