import { join } from "node:path";
import { isStorageFolder } from "../assets/places/storage-folder.ts";
import { followLinks } from "../files/contained-path.ts";

/** Whether a folder, by its path below the one that is looked through and by the names in it, holds the library's files. */
export type IsOwnFolder = (relativePath: string, names: readonly string[]) => boolean;

/**
 * Tells the library's own folders from the user's, by whatever path these have named them: its copies would come in as new
 * content, twice as many each time. A folder that holds the library's files from the next start on, or has held them,
 * counts as its own, too. Only who names such a folder itself wants what is in it.
 */
export function createOwnFolderTest(rootPath: string, libraryFolders: readonly string[]): IsOwnFolder {
  const root = realPath(rootPath);
  const own = libraryFolders.map(realPath);
  return (relativePath, names) =>
    relativePath !== "" && (own.includes(join(root, relativePath)) || isStorageFolder(names));
}

/** The path as it is when it can't be followed: then nothing can be read there. */
function realPath(path: string): string {
  try {
    return followLinks(path);
  } catch {
    return path;
  }
}
