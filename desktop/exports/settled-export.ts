import { untilFree } from "../../server/files/scanned-files.ts";
import { createLimitedJobRunner } from "../../server/files/worker-jobs.ts";
import type { EXPORT_JOBS } from "./export-sources.ts";

const DAY_MS = 86_400_000;

const runInThread = createLimitedJobRunner<typeof EXPORT_JOBS>("desktop/exports/export-worker", { timeoutMs: DAY_MS });

/**
 * Waits until an export is on the disk, which can take a slow drive minutes. A cancelled export doesn't wait any longer,
 * and a thread of its own sees to it that nobody else does who has files of the library to store.
 */
export async function settleOnDisk(staging: string, signal: AbortSignal): Promise<void> {
  try {
    await runInThread({ isWanted: () => !signal.aborted }, "syncExport", staging);
  } catch (error) {
    signal.throwIfAborted();
    throw error;
  }
  await untilFree(staging);
}
