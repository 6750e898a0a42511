import { mkdirSync, mkdtempSync, realpathSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterUse } from "./after-use.ts";

/** An empty folder that is removed after the test, or after the file's last one when it was made outside of a test. */
export function createTestFolder(): string {
  // The system's own name for it may hold a link, which owned paths refuse.
  const folder = mkdtempSync(join(realpathSync(tmpdir()), "plivora-test-"));
  afterUse(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A data folder with the library's folders in it, as the server lays them out. It removes itself like a test folder. */
export function createLibraryFolder() {
  const dataDir = createTestFolder();
  const dirs = {
    downloads: join(dataDir, "downloads"),
    covers: join(dataDir, "covers"),
    images: join(dataDir, "images"),
    metadata: join(dataDir, "metadata"),
  };
  for (const folder of Object.values(dirs)) mkdirSync(folder);
  return { dataDir, dirs };
}

/** Writes a file with the folders above it, and answers its path. */
export function putFile(path: string, content: string | Uint8Array = "content"): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

/** The same for one that nobody has written to for an hour: an import waits for those that somebody may still write. */
export function putOldFile(path: string, content?: string | Uint8Array): string {
  const then = Date.now() / 1000 - 3600;
  utimesSync(putFile(path, content), then, then);
  return path;
}
