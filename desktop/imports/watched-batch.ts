import { existsSync } from "node:fs";
import { mkdir, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { MAX_ITEMS } from "../../common/import-contracts.ts";
import { groupBy } from "../../server/assets/group-by.ts";
import { isWithin, safeJoin } from "../../server/files/contained-path.ts";
import { SOURCE_CHANGED } from "../../server/files/file-copy.ts";
import { freeNameWithUnderscore } from "../../server/files/free-name.ts";
import { nameOnAnyDisk } from "../../server/files/name-spelling.ts";
import type { StartedFolderImport } from "../../server/imports/folder/folder-import-start.ts";
import type { WatchBatchResult, WatchFolderBatch } from "../../server/imports/watch/watch-folder-service.ts";
import type { FileState } from "../../server/imports/watch/watch-inventory.ts";
import { waitForImportJob } from "./import-job.ts";
import type { LocalApi } from "./local-api.ts";
import { copyLocalImportFile } from "./staged-copy.ts";
import { createStaging, removeStaging, type StagingPlaces } from "./staging-folder.ts";
import { safeImportTicketName } from "./staging-name.ts";

interface WatchedFile {
  path: string;
  relativePath: string;
  size: number;
  expected: FileState | undefined;
}

/** However long it takes: a batch that counts as done is never tried again. */
const UNTIL_ENDED = { timeoutMs: Number.POSITIVE_INFINITY, pollMs: 250 };

const sourceChanged = () =>
  Object.assign(
    new Error("A watched file changed while it was being copied. Plivora will retry after it becomes stable."),
    { code: "WATCH_SOURCE_CHANGED" },
  );
const importFailed = (reason = "Watch folder import did not complete.") =>
  Object.assign(new Error(reason), { code: "WATCH_IMPORT_FAILED" });

/** Copies new and changed files of a watched folder aside, and imports the copies. */
export async function importWatchedBatch(
  batch: WatchFolderBatch,
  { localApiJson, folders }: Pick<LocalApi, "localApiJson"> & { folders: StagingPlaces },
): Promise<WatchBatchResult> {
  const { displayName } = batch.folder;
  let result: WatchBatchResult = { runId: null, collectionId: batch.folder.collectionId };
  for (const files of cutIntoPortions(await findFiles(batch))) result = await importPortion(files, result.collectionId);
  return result;

  async function importPortion(files: readonly WatchedFile[], collectionId?: string | null): Promise<WatchBatchResult> {
    const requiredBytes = files.reduce((sum, { size }) => sum + size, 0);
    const staging = await createStaging("watchedFolder", requiredBytes, folders);
    try {
      // The first import makes a collection of this name.
      const importRoot = join(staging, safeImportTicketName(displayName, "Watched folder"));
      for (const file of files) {
        // On the disk of the copies, names can be one that are two in the watched folder.
        const name = freeNameWithUnderscore(file.relativePath, (path) => existsSync(join(importRoot, path)));
        await copyWatchedFile(file, safeJoin(importRoot, name));
      }
      const { jobId, collection } = await startImport(importRoot, collectionId);
      const outcome = await waitForImportJob({ localApiJson }, jobId, UNTIL_ENDED);
      if (outcome.terminal && (outcome.job.status !== "done" || outcome.job.failed))
        throw importFailed(outcome.job.error);
      return { runId: jobId, collectionId: collection.id ?? collectionId };
    } finally {
      await removeStaging(staging);
    }
  }

  async function startImport(folderPath: string, collectionId?: string | null): Promise<StartedFolderImport> {
    const request = {
      folderPath,
      mode: "full",
      storageMode: "copy",
      confirmed: true,
      unattended: true,
      collectionId,
    };
    try {
      return await localApiJson("POST", "/api/scan-and-import", request, { timeoutMs: 0 });
    } catch (error) {
      // The user has deleted it since: the import makes a new one.
      if (!collectionId || (error as NodeJS.ErrnoException).code !== "COLLECTION_NOT_FOUND") throw error;
      return startImport(folderPath, null);
    }
  }
}

/**
 * An import takes so many files that each stand for themselves. A folder in the watched one is a project and stays whole. Two
 * projects whose names are one on some disk would become one there, so they are imported one after the other.
 */
export function cutIntoPortions<File extends Pick<WatchedFile, "relativePath">>(
  files: readonly File[],
  maxFiles = MAX_ITEMS,
): File[][] {
  const projects = groupBy(files, ({ relativePath }) => relativePath.split("/", 1)[0]!);
  const portions: File[][] = [];
  let namesInLast = new Set<string>();
  for (const [projectName, project] of projects) {
    const last = portions.at(-1);
    const name = nameOnAnyDisk(projectName);
    if (last && last.length + project.length <= maxFiles && !namesInLast.has(name)) {
      last.push(...project);
    } else {
      portions.push(project);
      namesInLast = new Set();
    }
    namesInLast.add(name);
  }
  return portions;
}

/** Fails when one has gone since: the next look at the folder will tell what is left. */
async function findFiles({ rootPath, absolutePaths, relativePaths, expected }: WatchFolderBatch) {
  const files: WatchedFile[] = [];
  for (const [index, path] of absolutePaths.entries()) {
    if (!isWithin(rootPath, path)) continue;
    const found = await stat(path);
    if (!found.isFile()) continue;
    files.push({ path, relativePath: relativePaths[index]!, size: found.size, expected: expected[index] });
  }
  return files;
}

async function copyWatchedFile({ path, expected }: WatchedFile, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  await copyLocalImportFile(path, target).catch((error) => {
    throw error.code === SOURCE_CHANGED ? sourceChanged() : error;
  });
  const { size, mtimeMs } = await stat(path);
  if (expected && (size !== expected.size || Math.trunc(mtimeMs) !== expected.mtimeMs)) throw sourceChanged();
}
