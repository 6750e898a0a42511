import { once } from "node:events";
import type { Worker } from "node:worker_threads";
import { oneAtATime } from "../../common/one-at-a-time.ts";
import { startWorker } from "./built.ts";

export interface WorkerQueueOptions {
  /** For one job. */
  timeoutMs?: number;
  /** An idle thread is kept for a moment: starting one takes longer than most jobs. Its memory is only free without it. */
  idleMs?: number;
  /** Files lie outside of the heap: only a hostile one makes a thread need more than usual. */
  heapMib?: number;
  /** What each new thread does first. It may take its time: the limits of the job that the thread is for don't hold yet. */
  firstJob?: unknown;
}

/** What holds for one job alone. */
export interface JobLimits {
  /** In the place of the queue's own. */
  timeoutMs?: number;
  /**
   * Whether the answer is still of use. When it isn't, a job that waits is left out, and one that runs costs the thread.
   * Where the next thread would be slow to start, the job gets some time to end by itself before that.
   */
  isWanted?: () => boolean;
}

/** Most jobs are done by then. */
const PATIENCE_MS = 10_000;
const BETWEEN_LOOKS_MS = 100;

const notWanted = () => new Error("Nobody wants the answer any more.");
const threadEnded = () => new Error("The thread ended before it had an answer.");

/**
 * Has a thread beside the event loop do one job after the other, so that only one of them needs memory at a time. The
 * thread gets each job as a message and answers with one. A job that fails in another way or takes too long costs the
 * thread; the next one gets a new one.
 */
export function createWorkerQueue(
  module: string,
  { timeoutMs: usualTimeoutMs = 120_000, idleMs = 5_000, heapMib = 512, firstJob }: WorkerQueueOptions = {},
): (job: unknown, limits?: JobLimits) => Promise<unknown> {
  const inTurn = oneAtATime();
  let thread: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;
  return (job, limits = {}) => inTurn(() => ask(job, limits));

  async function ask(job: unknown, { timeoutMs = usualTimeoutMs, isWanted = () => true }: JobLimits): Promise<unknown> {
    if (!isWanted()) throw notWanted();
    clearTimeout(idle);
    try {
      if (!thread && firstJob !== undefined) await answerTo(firstJob, AbortSignal.timeout(usualTimeoutMs));
      if (!isWanted()) throw notWanted();
      return await answerWhileWanted(job, timeoutMs, isWanted);
    } finally {
      thread?.unref();
      idle = setTimeout(endThread, idleMs).unref();
    }
  }

  async function answerWhileWanted(job: unknown, timeoutMs: number, isWanted: () => boolean): Promise<unknown> {
    const startedAt = performance.now();
    const patienceMs = firstJob === undefined ? 0 : PATIENCE_MS;
    const end = new AbortController();
    // Not by `AbortSignal.timeout`: within `AbortSignal.any`, Node.js 20 forgets it at times, and the job would never end.
    const looking = setInterval(() => {
      const tookMs = performance.now() - startedAt;
      // Whoever leaves may be back by then.
      if (tookMs >= timeoutMs || (tookMs >= patienceMs && !isWanted())) end.abort();
    }, BETWEEN_LOOKS_MS);
    try {
      return await answerTo(job, end.signal);
    } finally {
      clearInterval(looking);
    }
  }

  async function answerTo(job: unknown, signal: AbortSignal): Promise<unknown> {
    thread ??= startThread();
    thread.ref();
    try {
      const answer = once(thread, "message", { signal });
      thread.postMessage(job);
      return (await answer)[0];
    } catch (error) {
      endThread();
      throw error;
    }
  }

  function startThread(): Worker {
    const started = startWorker(module, null, { maxOldGenerationSizeMb: heapMib });
    started.on("error", () => {}); // one that comes after an answer would end the server
    started.on("exit", () => {
      if (thread === started) thread = undefined;
      started.emit("error", threadEnded()); // a thread can end without one, and somebody may be waiting
    });
    return started;
  }

  function endThread(): void {
    void thread?.terminate();
    thread = undefined;
  }
}
