import { existsSync, readdirSync } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { join } from "node:path";
import { measureFreeSpace } from "../../server/files/free-space.ts";
import { removeWhenFree } from "../../server/files/held-files.ts";
import { isFolderOfOthers } from "../../server/files/own-folder.ts";
import { validateFolderPath } from "../../server/imports/folder/folder-guard.ts";

/** The system's folder for temporary files, and the one of the library. */
export interface StagingPlaces {
  temp: string;
  data: string;
}

/** How the folders begin in which copies wait for their import. */
const STAGING_PREFIXES = {
  localFiles: "plivora-local-import-",
  watchedFolder: "plivora-watch-",
} as const;
/** What must stay free beyond the copies. */
const SAFETY_BYTES = 256 * 1024 * 1024;

const tooLittleSpace = (space: { requiredBytes: number; availableBytes: number; safetyBytes: number }) =>
  Object.assign(new Error("Not enough temporary disk space. Free space or import fewer files."), {
    code: "IMPORT_DISK_SPACE_LOW",
    ...space,
  });

/** Makes the folder for copies of so many bytes. Fails when there is no room for them. */
export async function createStaging(
  kind: keyof typeof STAGING_PREFIXES,
  requiredBytes: number,
  { temp, data }: StagingPlaces,
): Promise<string> {
  const free = {
    temp: (await measureFreeSpace(temp)) ?? Number.POSITIVE_INFINITY, // where it can't be measured, they are tried
    // The server imports nothing from folders of the system, where root has its library.
    data: validateFolderPath(data) === null ? ((await measureFreeSpace(data)) ?? 0) : 0,
  };
  const place = chooseStagingPlace(requiredBytes + SAFETY_BYTES, free);
  if (!place) {
    throw tooLittleSpace({
      requiredBytes,
      availableBytes: Math.max(free.temp, free.data),
      safetyBytes: SAFETY_BYTES,
    });
  }
  const folder = place === "temp" ? temp : stagingInData(data);
  await mkdir(folder, { recursive: true });
  return mkdtemp(join(folder, STAGING_PREFIXES[kind]));
}

/**
 * The temporary folder may be memory, which copies never fill while there is another place. Beside the library there has to be
 * room for them twice, since the import makes its own. Null when they fit nowhere.
 */
function chooseStagingPlace(bytes: number, free: Record<keyof StagingPlaces, number>): keyof StagingPlaces | null {
  if (bytes <= free.temp / 2) return "temp";
  if (bytes <= free.data / 2) return "data";
  if (bytes <= free.temp) return "temp";
  return bytes <= free.data ? "data" : null; // the files of the library may lie on another disk
}

/** What can't be removed now goes at the next start. */
export async function removeStaging(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => {});
}

/** Removes what imports left there that were broken off. Only for a launch that knows that no other one is importing. */
export function removeLeftoverStaging({ temp, data }: StagingPlaces): void {
  const isStaging = new RegExp(`^(${Object.values(STAGING_PREFIXES).join("|")})[A-Za-z0-9]{6}$`);
  for (const folder of [temp, stagingInData(data)].filter((path) => existsSync(path))) {
    for (const name of readdirSync(folder).filter((name) => isStaging.test(name))) {
      const staging = join(folder, name);
      try {
        // All accounts may share that folder: another could put a link to our files into its own while that is being emptied.
        if (folder === temp && isFolderOfOthers(staging)) continue;
        removeWhenFree(staging, { recursive: true });
      } catch {
        // Still in use: it costs space, but not this start.
      }
    }
  }
}

/** Packages wait there for their import, too. */
function stagingInData(data: string): string {
  return join(data, "import-staging");
}
