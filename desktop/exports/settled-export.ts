import { untilFree } from "../../server/files/held-files.ts";
import { createLimitedJobRunner } from "../../server/files/worker-jobs.ts";
import type { EXPORT_JOBS } from "./export-sources.ts";

const DAY_MS = 86_400_000;

const runInThread = createLimitedJobRunner<typeof EXPORT_JOBS>("desktop/exports/export-worker", { timeoutMs: DAY_MS });

/**
 * Waits until an export is on the disk, or cancelled. A slow drive can take minutes, so this has a thread of its own: whoever
 * stores files in the library meanwhile needn't wait for that drive, too.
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
