import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { isInMemory } from "../../server/files/free-space.ts";
import { removeWhenFree } from "../../server/files/held-files.ts";
import { validateFolderPath } from "../../server/imports/folder/folder-guard.ts";

/** How the temporary folders begin in which copies wait for their import. */
export const STAGING_PREFIXES = {
  localFiles: "plivora-local-import-",
  watchedFolder: "plivora-watch-",
} as const;

/** A folder in which they can lie, and how much of its free space they may take. */
export type StagingPlace = readonly [folder: string, share: number];

/**
 * All such places, the best first. What is large must not fill the memory, and in the library's folder its own copies need
 * as much room again. The server imports nothing from folders of the system, where root has its library.
 */
export function listStagingPlaces(tempFolder: string, dataFolder: string): StagingPlace[] {
  const isAllowed = validateFolderPath(dataFolder) === null;
  return [
    [tempFolder, isInMemory(tempFolder) ? 0.25 : 1],
    ...(isAllowed ? [[dataFolder, 0.5] as const] : []),
    [tempFolder, 1],
  ];
}

/** Removes what imports left there that were broken off. Only for a launch that knows that no other one is importing. */
export function removeLeftoverStaging(folder: string): void {
  const isStaging = new RegExp(`^(${Object.values(STAGING_PREFIXES).join("|")})[A-Za-z0-9]{6}$`);
  const names = existsSync(folder) ? readdirSync(folder) : []; // its disk may have gone
  for (const name of names.filter((name) => isStaging.test(name))) {
    try {
      removeWhenFree(join(folder, name), { recursive: true });
    } catch {
      // Another user's, or still in use: it costs space, but not this start.
    }
  }
}
