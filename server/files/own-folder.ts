import { lstatSync } from "node:fs";

/**
 * Whether something lies at a path that isn't a folder of our own account: on Linux all accounts share the folder for temporary
 * files. Also what a link leads to may be theirs.
 */
export function isFolderOfOthers(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found !== undefined && !(found.isDirectory() && found.uid === ownId());
}

/** Windows numbers nobody: there all files belong to 0. */
export function ownId(): number {
  return process.getuid?.() ?? 0;
}
