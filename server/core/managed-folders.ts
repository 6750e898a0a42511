import { mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import type { Settings } from "./config.ts";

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

const unusable = (folder: string, setting: string | null, cause: NodeJS.ErrnoException) => {
  const source = setting ? `, which the setting ${setting} can change,` : "";
  return Object.assign(new Error(`The folder ${folder}${source} can't be used: ${cause.message}`, { cause }), {
    code: cause.code,
  });
};

/** Finds the library's folders, and makes those that are missing. */
export function openManagedFolders(settings: Settings, dataDir: string): ManagedFolders {
  return {
    downloads: open("downloads"),
    covers: open("covers"),
    images: open("images"),
    metadata: open("metadata"),
  };

  function open(name: keyof ManagedFolders): string {
    const setting = SETTINGS[name];
    const folder = resolve(String((setting && settings[setting]) || join(dataDir, name)));
    try {
      mkdirSync(folder, { recursive: true });
    } catch (error) {
      throw unusable(folder, setting, error as NodeJS.ErrnoException);
    }
    return folder;
  }
}
