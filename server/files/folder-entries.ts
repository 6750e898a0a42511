import { type Dirent, readdirSync, statSync } from "node:fs";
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

/** The paths of all files among them. A file has only its own, and what is missing has none. */
export function listFiles(path: string): string[] {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found ? [path] : [];
  return listEntries(path)
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
}
