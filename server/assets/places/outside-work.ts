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
/** Even of a large project on a slow disk. */
const LONGEST_COPY_MS = 600_000;
/** Assets from there have the sizes that the site told, which may be wrong. */
const SITES_THAT_TELL_SIZES: readonly unknown[] = ["printables", "thingiverse", "mmf"];

/** Runs the function below in a thread: large folders on a slow disk would hold up everybody. */
export const runOutsideWorkJob = createJobRunner<typeof OUTSIDE_WORK_JOBS>("server/assets/places/outside-work-worker", {
  timeoutMs: DAY_MS,
});

export const OUTSIDE_WORK_JOBS = { listWorkedOn };

export interface ArrivedAsset {
  asset: ModelRow;
  /** When its files were written, by the clock of the disk as far as that is known. */
  arrival: { from: number; until: number };
}

/** The ids of those assets that another program has worked on since they came in. */
async function listWorkedOn(DIRS: LibraryFolders, assets: readonly ArrivedAsset[]): Promise<string[]> {
  const found: string[] = [];
  for (const arrived of assets) if (await isWorkedOn(DIRS, arrived)) found.push(arrived.asset.id);
  return found;
}

/** Whether another program has saved something into the files of an asset, or beside them. */
async function isWorkedOn(DIRS: LibraryFolders, arrived: ArrivedAsset): Promise<boolean> {
  const { asset } = arrived;
  const folder = placeOfFolder(DIRS, asset);
  const holdsMore = folder !== null && holdsOthersFiles(folder, new Set(usedFiles(DIRS, asset)), asset);
  return holdsMore || (await isSavedOver(DIRS, arrived));
}

async function isSavedOver(DIRS: LibraryFolders, { asset, arrival }: ArrivedAsset): Promise<boolean> {
  const files = managedEntries(asset).flatMap((entry) => {
    const path = findOwnFile(DIRS, asset, entry);
    const found = path && statSync(path, { throwIfNoEntry: false });
    if (!found) return [];
    const hasSize = found.size === entry.size;
    const isResized = !hasSize && Boolean(entry.size) && !SITES_THAT_TELL_SIZES.includes(asset.source);
    // Also what seems older was written since: the clock was ahead when the file came in, and has been set right.
    const isRewritten = found.mtimeMs < arrival.from || found.mtimeMs > arrival.until + SOON_MS;
    return [{ path, isSuspect: isResized || isRewritten, hasSize, mtimeMs: found.mtimeMs }];
  });
  const suspects = files.filter(({ isSuspect }) => isSuspect);
  const changed: typeof files = [];
  for (const file of suspects) if (!(await hasFingerprint(asset, file.path))) changed.push(file);
  // Nobody saves over all files of a project: they were copied, or their disk has another time.
  const areAll = files.length > 1 && suspects.length === files.length;
  const areCopies = areAll && (changed.length < suspects.length || !asset.fileHash);
  if (!areCopies) return changed.length > 0;
  // Of copies, only those were saved over that have another size, or were written long after the others.
  const firstAt = files.reduce((earliest, { mtimeMs }) => Math.min(earliest, mtimeMs), Infinity);
  const copiedUntil = firstAt + Math.max(LONGEST_COPY_MS, arrival.until - arrival.from);
  return changed.some(({ hasSize, mtimeMs }) => !hasSize || mtimeMs > copiedUntil);
}

/** The fingerprint of what came from Eagle is the digest of the whole file. */
async function hasFingerprint({ fileHash, source }: ModelRow, path: string): Promise<boolean> {
  if (!fileHash) return false;
  return fileHash === (source === "eagle" ? await streamDigest(path) : hashFileSHA256(path));
}
