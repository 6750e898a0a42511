import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { followLinks } from "../files/contained-path.ts";
import { isFolderOfOthers, ownId } from "../files/own-folder.ts";

const taken = (tempFolder: string) => new Error(`Others have taken the places for unpacked files in ${tempFolder}.`);

/**
 * Makes the folder for files that are dragged or opened out of archives. Asked each time: systems clear away what has lain
 * in the temporary folder for long.
 */
export function openDragFolder(tempFolder: string): string {
  const [folder] = listDragFolders(tempFolder);
  if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 });
  if (!folder || isFolderOfOthers(folder)) throw taken(tempFolder); // somebody may just have been quicker
  return folder;
}

/**
 * Where it lies or may come to lie. On Linux all accounts share the temporary folder: where another's lies there, ours has
 * another name. The real paths, since on a Mac that folder lies behind a link, and who may read what goes by real paths.
 */
export function listDragFolders(tempFolder: string): string[] {
  const usual = join(followLinks(tempFolder), "plivora-drag");
  return [usual, `${usual}-${ownId()}`].filter((path) => !isFolderOfOthers(path));
}
