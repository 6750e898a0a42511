import { statfs } from "node:fs/promises";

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
