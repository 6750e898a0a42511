import { statSync } from "node:fs";
import { dirname } from "node:path";
import { Failure } from "../../../common/failure.ts";
import { STORAGE_DISK_GONE } from "../../../common/storage-disk-gone.ts";
import { temporaryPath } from "../../files/temporary-file.ts";

const diskGone = () => new Failure(503, STORAGE_DISK_GONE, { code: "STORAGE_DISK_GONE" });

/** By each storage folder on a disk of its own, the device on which its place lies when that disk isn't there. */
const devicesWithoutDisk = new Map<string, number>();

/** From now on, this folder may only be changed as long as the disk is there on which it lies now. */
export function expectStorageDisk(folder: string): void {
  const device = deviceOf(folder);
  let parent = folder;
  while (deviceOf(parent) === device && dirname(parent) !== parent) parent = dirname(parent);
  const deviceWithoutDisk = deviceOf(parent);
  if (deviceWithoutDisk !== null && deviceWithoutDisk !== device) devicesWithoutDisk.set(folder, deviceWithoutDisk);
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
  return device !== null && device !== devicesWithoutDisk.get(folder);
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
