import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { withRareCheckpoints } from "../db/rare-checkpoints.ts";
import type { JobRow } from "./batch-task.ts";
import { recoverInterruptedJobs, releaseRunningJobs } from "./interrupted-jobs.ts";
import { type JobServices, OWN_JOB_TYPES, runJob } from "./job-runs.ts";
import { type IsPluginReleaseAllowed, selectEligiblePendingJob } from "./next-job.ts";

export interface JobProcessorOptions extends JobServices {
  /** Jobs of other plug-ins wait. */
  isPluginReleaseAllowed?: IsPluginReleaseAllowed;
}

const POLL_MS = 2_000;

/** One loop and one job at a time in the process, however many servers run in it. */
let timer: NodeJS.Timeout | null = null;
let isBusy = false;

/** For each library, until when its jobs wait. */
const postponedUntil = new WeakMap<Database, number>();
const POSTPONED_MS = 1_000;

/** The user waits for something that needs the machine: no further job of the library begins for a moment. */
export function postponeOwnJobs(db: Database): void {
  postponedUntil.set(db, performance.now() + POSTPONED_MS);
}

/** Runs the queued jobs that the server does itself: analyses of files, and distillations of the assistant's memory. */
export function startJobProcessor({ isPluginReleaseAllowed = () => false, ...services }: JobProcessorOptions) {
  if (timer) return { stop() {} };
  recoverInterruptedJobs(services);
  const ownTimer = setInterval(runPendingJobs, POLL_MS);
  timer = ownTimer;
  console.log("[JobProcessor] Started — polling job_queue every 2 s");
  return { stop };

  /** The job under way runs on while the process lives. */
  function stop(): void {
    if (timer !== ownTimer) return;
    clearInterval(ownTimer);
    timer = null;
    try {
      releaseRunningJobs(services);
    } catch (error) {
      // The program has to end all the same; the next start finds the job interrupted.
      console.warn("[JobProcessor] The running job could not be put back:", (error as Error).message);
    }
  }

  function takeNext(): JobRow | null {
    const mayBegin = timer === ownTimer && performance.now() >= (postponedUntil.get(services.db) ?? 0);
    return mayBegin ? selectEligiblePendingJob(services.db, OWN_JOB_TYPES, isPluginReleaseAllowed) : null;
  }

  async function runFrom(first: JobRow): Promise<void> {
    for (let job: JobRow | null = first; job; job = takeNext()) {
      await runJob(services, job);
      await nextTurn(); // many jobs that end at once would keep requests waiting
    }
  }

  async function runPendingJobs(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    try {
      const first = takeNext();
      if (first) await withRareCheckpoints(services.db, () => runFrom(first));
    } catch (error) {
      // After the server has stopped there is nothing to write to; the next start takes care of the job.
      if (services.db.open) console.warn("[JobProcessor] tick error:", (error as Error).message);
    } finally {
      isBusy = false;
    }
  }
}
