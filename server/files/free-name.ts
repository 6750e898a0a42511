import { extname } from "node:path";
import { nameOnAnyDisk } from "./name-spelling.ts";

/** The first free one of "part.stl", "part_1.stl", "part_2.stl" and so on. */
export function freeNameWithUnderscore(name: string, isTaken: (name: string) => boolean): string {
  return firstFree(name, isTaken, (stem, tries) => `${stem}_${tries}`);
}

/** The first free one of "part.stl", "part (2).stl", "part (3).stl" and so on. */
export function freeNameWithNumber(name: string, isTaken: (name: string) => boolean): string {
  return firstFree(name, isTaken, (stem, tries) => `${stem || "File"} (${tries + 1})`);
}

/**
 * Answers a function that gives each file of a new folder a name of its own: "part.stl", "part_2.stl", "part_3.stl"
 * and so on. No two names are one on some disk. Thousands of files may want the same one.
 */
export function createDistinctNames(
  numbered = (stem: string, number: number) => `${stem}_${number}`,
): (name: string) => string {
  const taken = new Set<string>();
  const lastNumbers = new Map<string, number>();
  return function nameFile(name) {
    const extension = extname(name);
    const stem = name.slice(0, name.length - extension.length);
    let number = lastNumbers.get(nameOnAnyDisk(name)) ?? 1;
    let candidate = name;
    while (taken.has(nameOnAnyDisk(candidate))) candidate = numbered(stem, ++number) + extension;
    lastNumbers.set(nameOnAnyDisk(name), number);
    taken.add(nameOnAnyDisk(candidate));
    return candidate;
  };
}

function firstFree(
  name: string,
  isTaken: (name: string) => boolean,
  numbered: (stem: string, tries: number) => string,
): string {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  let candidate = name;
  for (let tries = 1; isTaken(candidate); tries++) candidate = numbered(stem, tries) + extension;
  return candidate;
}
