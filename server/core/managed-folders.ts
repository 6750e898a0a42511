import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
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

const unusable = (name: string, setting: string | null, cause: NodeJS.ErrnoException) => {
  const place = setting ? `${name} folder, which the setting ${setting} names,` : `${name} folder`;
  return Object.assign(new Error(`The ${place} can't be used: ${cause.message}`, { cause }), { code: cause.code });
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
    const chosen = setting && settings[setting];
    try {
      const folder = resolve(dataDir, (chosen || name) as string);
      mkdirSync(folder, { recursive: true });
      return folder;
    } catch (error) {
      throw unusable(name, chosen ? setting : null, error as NodeJS.ErrnoException);
    }
  }
}
