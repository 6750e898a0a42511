import { join } from "node:path";
import { followLinks } from "../files/contained-path.ts";

/** Whether a folder, by its path below the one that is looked through, is one of the library's own. */
export type IsOwnFolder = (relativePath: string) => boolean;

/**
 * Tells the library's own folders from the user's, by whatever path these have named them: its copies would come in as new
 * content, twice as many each time. Only who names such a folder itself wants what is in it.
 */
export function createOwnFolderTest(rootPath: string, libraryFolders: readonly string[]): IsOwnFolder {
  let real: { root: string; own: string[] } | undefined; // most projects have no folders below their own
  return (relativePath) => {
    real ??= { root: realPath(rootPath), own: libraryFolders.map(realPath) };
    return real.own.includes(join(real.root, relativePath));
  };
}

/** The path as it is when it can't be followed: then nothing can be read there. */
function realPath(path: string): string {
  try {
    return followLinks(path);
  } catch {
    return path;
  }
}
