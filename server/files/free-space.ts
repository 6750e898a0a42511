import { statfsSync } from "node:fs";
import { statfs } from "node:fs/promises";

/** How Linux tells that a file system lies in memory. */
const TMPFS = 0x01021994;

/** How many bytes the file system of a folder still takes. Null when it doesn't tell. */
export async function measureFreeSpace(folder: string): Promise<number | null> {
  try {
    const { bavail, bsize } = await statfs(folder);
    const bytes = bavail * bsize;
    return Number.isSafeInteger(bytes) && bytes >= 0 ? bytes : null;
  } catch {
    return null;
  }
}

/** Whether what lies in a folder takes memory and no disk space, as in the `/tmp` of many a Linux. */
export function isInMemory(folder: string): boolean {
  try {
    return statfsSync(folder).type === TMPFS;
  } catch {
    return false;
  }
}
