import { stat } from "node:fs/promises";

const FILES_AT_ONCE = 50;

/** The sizes in bytes, in the order of the paths; 0 for what can't be measured. */
export async function measureSizes(paths: readonly string[]): Promise<number[]> {
  const sizes: number[] = [];
  for (let start = 0; start < paths.length; start += FILES_AT_ONCE) {
    sizes.push(...(await Promise.all(paths.slice(start, start + FILES_AT_ONCE).map(sizeOf))));
  }
  return sizes;
}

async function sizeOf(path: string): Promise<number> {
  try {
    return (await stat(path)).size;
  } catch {
    return 0;
  }
}
