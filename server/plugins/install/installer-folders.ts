import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, renameSync } from "node:fs";
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { removeWhenFree, renameWhenFree } from "../../files/held-files.ts";
import { listInstallerFolders } from "../plugin-discovery.ts";

/**
 * Lets work be done in a folder beside the installed plug-ins, so that its results can be moved into their place at once.
 * Whatever is left there goes afterwards.
 */
export async function inWorkFolder<Result>(root: string, work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = join(root, `.__work_${randomUUID()}`);
  mkdirSync(folder, { recursive: true });
  try {
    return await work(folder);
  } finally {
    await discard(folder);
  }
}

/** Where the installed version of a plug-in waits until the new one has its place for good. */
export function backupFolder(root: string, pluginId: string): string {
  return join(root, `.__backup_${pluginId}_${randomUUID()}`);
}

/** Takes a folder away at once and as a whole, however long its files take. */
export async function removeFolder(folder: string): Promise<void> {
  const removed = join(dirname(folder), `.__removed_${randomUUID()}`);
  await renameWhenFree(folder, removed);
  await rm(removed, { recursive: true, force: true }).catch(() => {}); // the next start tries again
}

/** The same for a folder that is in nobody's way: when it can't be taken away now, the next start does it. */
export async function discard(folder: string): Promise<void> {
  await removeFolder(folder).catch(() => {});
}

/**
 * Tidies up after installations and removals that were cut off. A version that was moved away, and whose place is still
 * free, goes back there.
 */
export function finishPluginChanges(root: string): void {
  for (const name of listInstallerFolders(root)) {
    const pluginId = /^\.__backup_(.+)_[0-9a-f-]{36}$/.exec(name)?.[1];
    try {
      if (pluginId && !existsSync(join(root, pluginId))) renameSync(join(root, name), join(root, pluginId));
      else removeWhenFree(join(root, name), { recursive: true });
    } catch (error) {
      // One that is in use must not keep the others from going back. The next start tries it again.
      console.warn(`[PluginInstall] ${name} could not be tidied up:`, (error as Error).message);
    }
  }
}
