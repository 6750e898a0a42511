import { mkdirSync, realpathSync, statSync } from "node:fs";
import { dirname, resolve } from "node:path";
import type { UnknownRecord } from "../../common/exact-record.ts";

/** The folders in which the library keeps its files: absolute paths, fixed when the server starts. */
export interface ManagedFolders {
  downloads: string;
  covers: string;
  images: string;
  metadata: string;
}

/** The setting that moves a folder; sidecars always stay with the database that they describe. */
const SETTINGS: Record<keyof ManagedFolders, string | null> = {
  downloads: "downloadsDir",
  covers: "coversDir",
  images: "imagesDir",
  metadata: null,
};

/** What a user may have to mend when a folder can't be used; the error names it as its `setting`. */
export const FOLDER_SETTINGS: readonly string[] = Object.values(SETTINGS).filter((setting) => setting !== null);

const unusable = (name: string, setting: string | null, cause: NodeJS.ErrnoException) => {
  const place = setting ? `${name} folder, which the setting ${setting} names,` : `${name} folder`;
  return Object.assign(new Error(`The ${place} can't be used: ${cause.message}`, { cause }), {
    code: cause.code,
    setting,
  });
};

/** Finds the library's folders, and makes those that are missing. */
export function openManagedFolders(settings: UnknownRecord, dataDir: string): ManagedFolders {
  return {
    downloads: open("downloads"),
    covers: open("covers"),
    images: open("images"),
    metadata: open("metadata"),
  };

  function open(name: keyof ManagedFolders): string {
    const setting = SETTINGS[name];
    const chosen = setting && settings[setting];
    try {
      const folder = resolve(dataDir, (chosen || name) as string);
      // The settings have made it when it was chosen, so its disk isn't there now. Where such a disk appears, a new folder
      // would take all that is imported, and vanish under it later.
      if (chosen && name === "downloads") statSync(folder);
      makeFolder(folder);
      // A user's folders may lie behind a link, as some home folders do. Later on a link on the way is refused.
      return realpathSync(folder);
    } catch (error) {
      throw unusable(name, chosen ? setting : null, error as NodeJS.ErrnoException);
    }
  }
}

/**
 * Makes a folder that the user has named, with its parents. Node's own way to do that never ends below a folder that
 * refuses new ones by calling them missing, as /proc does.
 */
export function makeFolder(folder: string): void {
  if (statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return;
  const parent = dirname(folder);
  if (parent !== folder) makeFolder(parent);
  mkdirSync(folder);
}
