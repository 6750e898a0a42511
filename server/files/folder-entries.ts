import { type Dirent, readdirSync } from "node:fs";
import { join } from "node:path";

/**
 * Everything that lies in a folder and in those below it, but nothing behind a link: that may lead to anything of the
 * user's. `readdirSync` follows links when it is to list all folders, since Node.js 22.
 */
export function listEntries(folder: string): Dirent[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isDirectory() ? [entry, ...listEntries(join(folder, entry.name))] : entry,
  );
}

/** The paths of all files among them. */
export function listFiles(folder: string): string[] {
  return listEntries(folder)
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
}
