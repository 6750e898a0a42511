import { extname } from "node:path";

/** The first free one of "part.stl", "part_1.stl", "part_2.stl" and so on. */
export function freeNameWithUnderscore(name: string, isTaken: (name: string) => boolean): string {
  return firstFree(name, isTaken, (stem, tries) => `${stem}_${tries}`);
}

/** The first free one of "part.stl", "part (2).stl", "part (3).stl" and so on. */
export function freeNameWithNumber(name: string, isTaken: (name: string) => boolean): string {
  return firstFree(name, isTaken, (stem, tries) => `${stem || "File"} (${tries + 1})`);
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
