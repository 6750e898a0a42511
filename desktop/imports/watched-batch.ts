import { mkdir, mkdtemp, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isWithin, safeJoin } from "../../server/files/contained-path.ts";
import { measureFreeSpace } from "../../server/files/free-space.ts";
import type { StartedFolderImport } from "../../server/imports/folder/folder-import-start.ts";
import type { WatchBatchResult, WatchFolderBatch } from "../../server/imports/watch/watch-folder-service.ts";
import type { FileState } from "../../server/imports/watch/watch-inventory.ts";
import { waitForImportJob } from "./import-job.ts";
import { STAGING_PREFIXES } from "./leftover-staging.ts";
import type { LocalApi } from "./local-api.ts";
import { assertTemporarySpace, copyLocalImportFile, removeStaging } from "./staging.ts";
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
  { localApiJson, temp }: Pick<LocalApi, "localApiJson"> & { temp: string },
): Promise<WatchBatchResult> {
  const { displayName, collectionId } = batch.folder;
  const files = await findFiles(batch);
  if (files.length === 0) return { runId: null, collectionId };
  const requiredBytes = files.reduce((sum, { size }) => sum + size, 0);
  assertTemporarySpace(requiredBytes, await measureFreeSpace(temp));

  const staging = await mkdtemp(join(temp, STAGING_PREFIXES.watchedFolder));
  try {
    // The first import makes a collection of this name.
    const importRoot = join(staging, safeImportTicketName(displayName, "Watched folder"));
    for (const file of files) await copyWatchedFile(file, importRoot);
    const { jobId, collection } = await localApiJson<StartedFolderImport>(
      "POST",
      "/api/scan-and-import",
      { folderPath: importRoot, mode: "full", storageMode: "copy", confirmed: true, collectionId },
      { timeoutMs: 0 },
    );
    const outcome = await waitForImportJob({ localApiJson }, jobId, UNTIL_ENDED);
    if (outcome.terminal && outcome.job.status !== "done") throw importFailed(outcome.job.error);
    return { runId: jobId, collectionId: collection.id ?? collectionId };
  } finally {
    await removeStaging(staging);
  }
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

async function copyWatchedFile({ path, relativePath, expected }: WatchedFile, importRoot: string): Promise<void> {
  const target = safeJoin(importRoot, relativePath);
  await mkdir(dirname(target), { recursive: true });
  await copyLocalImportFile(path, target);
  const { size, mtimeMs } = await stat(path);
  if (expected && (size !== expected.size || Math.trunc(mtimeMs) !== expected.mtimeMs)) throw sourceChanged();
}
