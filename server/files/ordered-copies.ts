import { setImmediate as nextTurn } from "node:timers/promises";
import type { CopyOutcome, FileCopy, MeasuredFile } from "./copies-in-turn.ts";
import type { FileCopyJobs } from "./file-copy-worker.ts";
import { createJobRunner } from "./worker-jobs.ts";

/** The sizes of the files that were copied. After a failure there are none behind the file that it is about. */
export interface CopiedFiles {
  sizesBytes: number[];
  failure?: Error;
}

interface Order extends CopiedFiles {
  copies: readonly FileCopy[];
  resolve(copied: CopiedFiles): void;
  reject(error: Error): void;
}

const DAY_MS = 86_400_000;
/** Small files are copied sooner than a message has reached the thread, so it gets many at once. */
const MAX_COPIES_AT_ONCE = 32;

export type FileThread = ReturnType<typeof createFileThread>;

/**
 * A thread that reads and copies files for somebody who brings in thousands. Lists of files are copied one after the
 * other. `passCheckPoint` comes before each file, or before several that take no time: when it throws, whatever waits
 * fails with that.
 */
export function createFileThread(passCheckPoint: () => Promise<void>) {
  const run = createJobRunner<FileCopyJobs>("server/files/file-copy-worker", { timeoutMs: DAY_MS });
  let orders: Order[] = [];
  let isCopying = false;
  return { measureFiles, copyFiles };

  /** Answers at least the first, and as many more as can be read in no time. */
  function measureFiles(paths: readonly string[]): Promise<MeasuredFile[]> {
    return run("measureFiles", paths);
  }

  async function copyFiles(copies: readonly FileCopy[]): Promise<CopiedFiles> {
    if (copies.length === 0) return { sizesBytes: [] };
    return new Promise((resolve, reject) => {
      orders.push({ copies, sizesBytes: [], resolve, reject });
      if (!isCopying) void copyAll();
    });
  }

  async function copyAll(): Promise<void> {
    isCopying = true;
    await nextTurn(); // others may be about to ask too
    while (orders.length > 0) {
      try {
        await passCheckPoint();
        const next = orders.flatMap(({ copies, sizesBytes }) => copies.slice(sizesBytes.length));
        for (const outcome of await run("copyInTurn", next.slice(0, MAX_COPIES_AT_ONCE))) take(outcome);
      } catch (error) {
        for (const { reject } of orders) reject(error as Error);
        orders = [];
      }
    }
    isCopying = false;
  }

  function take(outcome: CopyOutcome): void {
    const { copies, sizesBytes, resolve } = orders[0]!;
    if ("sizeBytes" in outcome) sizesBytes.push(outcome.sizeBytes);
    const failure = "message" in outcome ? Object.assign(new Error(outcome.message), outcome.details) : undefined;
    if (!failure && sizesBytes.length < copies.length) return;
    orders.shift();
    setImmediate(resolve, { sizesBytes, failure }); // the thread gets the next copies first
  }
}
