import { statSync } from "node:fs";
import type { ModelRow } from "../../db/asset-record.ts";
import { findOwnFile } from "../../files/asset-files.ts";
import { streamDigest } from "../../files/file-digest.ts";
import { hashFileSHA256 } from "../../files/local-file-identity.ts";
import { createJobRunner } from "../../files/worker-jobs.ts";
import { managedEntries } from "../sources/managed-entries.ts";
import { type LibraryFolders, placeOfFolder, usedFiles } from "./asset-places.ts";
import { holdsOthersFiles, SOON_MS } from "./unlisted-files.ts";

const DAY_MS = 86_400_000;
/** Assets from there have the sizes that the site told, which may be wrong. */
const SITES_THAT_TELL_SIZES: readonly unknown[] = ["printables", "thingiverse", "mmf"];

/** Runs the function below in a thread: large folders on a slow disk would hold up everybody. */
export const runOutsideWorkJob = createJobRunner<typeof OUTSIDE_WORK_JOBS>("server/assets/places/outside-work-worker", {
  timeoutMs: DAY_MS,
});

export const OUTSIDE_WORK_JOBS = { listWorkedOn };

export interface AssetSince {
  asset: ModelRow;
  /** By the clock of the disk, as far as that is known. */
  since: number;
}

/** The ids of those assets that another program has worked on since their time. */
async function listWorkedOn(DIRS: LibraryFolders, assets: readonly AssetSince[]): Promise<string[]> {
  const found: string[] = [];
  for (const { asset, since } of assets) if (await isWorkedOn(DIRS, asset, since)) found.push(asset.id);
  return found;
}

/** Whether another program has saved something into the files of an asset, or beside them, since a time. */
async function isWorkedOn(DIRS: LibraryFolders, asset: ModelRow, since: number): Promise<boolean> {
  const folder = placeOfFolder(DIRS, asset);
  const holdsMore = folder !== null && holdsOthersFiles(folder, new Set(usedFiles(DIRS, asset)), asset);
  return holdsMore || (await isSavedOver(DIRS, asset, since));
}

async function isSavedOver(DIRS: LibraryFolders, asset: ModelRow, since: number): Promise<boolean> {
  const files = managedEntries(asset).flatMap((entry) => {
    const path = findOwnFile(DIRS, asset, entry);
    const found = path && statSync(path, { throwIfNoEntry: false });
    if (!found) return [];
    const hasSize = found.size === entry.size;
    // Whatever the clock of the disk says.
    const isResized = !hasSize && Boolean(entry.size) && !SITES_THAT_TELL_SIZES.includes(asset.source);
    return [{ path, isLater: isResized || found.mtimeMs > since + SOON_MS, hasSize }];
  });
  const later = files.filter(({ isLater }) => isLater);
  const changed: typeof files = [];
  for (const file of later) if (!(await hasFingerprint(asset, file.path))) changed.push(file);
  // Nobody saves over all files of a project: they were copied, or their disk has another time. Then only sizes tell.
  const isAllLater = files.length > 1 && later.length === files.length;
  const isCopied = isAllLater && (changed.length < later.length || !asset.fileHash);
  return changed.some(({ hasSize }) => !isCopied || !hasSize);
}

/** The fingerprint of what came from Eagle is the digest of the whole file. */
async function hasFingerprint({ fileHash, source }: ModelRow, path: string): Promise<boolean> {
  if (!fileHash) return false;
  return fileHash === (source === "eagle" ? await streamDigest(path) : hashFileSHA256(path));
}
