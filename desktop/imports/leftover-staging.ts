import { readdirSync } from "node:fs";
import { join } from "node:path";
import { removeWhenFree } from "../../server/files/held-files.ts";

/** How the temporary folders begin in which copies wait for their import. */
export const STAGING_PREFIXES = {
  localFiles: "plivora-local-import-",
  watchedFolder: "plivora-watch-",
} as const;

/** Removes what imports left there that were broken off. Only for a launch that knows that no other one is importing. */
export function removeLeftoverStaging(tempFolder: string): void {
  const isStaging = new RegExp(`^(${Object.values(STAGING_PREFIXES).join("|")})[A-Za-z0-9]{6}$`);
  for (const name of readdirSync(tempFolder).filter((name) => isStaging.test(name))) {
    try {
      removeWhenFree(join(tempFolder, name), { recursive: true });
    } catch {
      // Another user's, or still in use: it costs space, but not this start.
    }
  }
}
