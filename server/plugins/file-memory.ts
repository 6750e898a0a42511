import { lstatSync } from "node:fs";
import { createParseCache } from "../files/parse-cache.ts";

/** Answers what `look` finds in the file. */
export type LookIntoFile = <Found extends object>(path: string, look: () => Found) => Found;

/** Looks into a file again only when its size, its times or the file itself have changed. Ask it one thing of a file. */
export function createFileMemory(maxFiles: number): LookIntoFile {
  const memory = createParseCache<object>(maxFiles);
  return <Found extends object>(path: string, look: () => Found): Found => {
    const state = fileState(path);
    const known = memory.get(path, state);
    if (known) return known as Found;
    const found = look();
    memory.set(path, state, found);
    return found;
  };
}

/** Changes with whatever happens to the file: another one in its place, another size, other times. */
export function fileState(path: string): string {
  const { size, ino, mtimeNs, ctimeNs } = lstatSync(path, { bigint: true });
  return [size, ino, mtimeNs, ctimeNs].join(" ");
}
