import { randomUUID } from "node:crypto";
import type { Worker } from "node:worker_threads";
import { startWorker } from "../../files/built.ts";
import { createPayloadCache } from "../payload-cache.ts";
import { notifyTiming, type OnTiming, type WorkerTimings } from "./threemf-parts-timing.ts";

/** A file as it was when the caller looked at it. */
export interface PartsInput {
  /** A 3MF package, or an archive that holds one. */
  path: string;
  /** The package's name in that archive. */
  entry?: string;
  size: number;
  mtimeMs: number;
}

export interface LoadOptions {
  /** Tells that the caller has gone away. */
  signal?: AbortSignal;
  onTiming?: OnTiming;
}

/** All that a worker gets to know. */
export type PartsWorkerData = PartsInput & { id: string };
type PartsWorker = Pick<Worker, "on" | "terminate">;

export interface PartsServiceOptions {
  concurrency?: number;
  maxQueue?: number;
  /** Counts from the moment that a job is made, so that nobody waits longer. */
  timeoutMs?: number;
  cacheBytes?: number;
  maxEntries?: number;
  workerFactory?: (data: PartsWorkerData) => PartsWorker;
}

type FailureCode =
  "THREEMF_CLOSED" | "THREEMF_CANCELLED" | "THREEMF_BUSY" | "THREEMF_TIMEOUT" | "THREEMF_WORKER_FAILED";

interface Waiter {
  since: number;
  onTiming?: OnTiming;
  resolve(body: Uint8Array): void;
  reject(error: Error): void;
  /** Stops listening for the caller's leaving. */
  release(): void;
}

interface Job {
  id: string;
  key: string;
  input: PartsInput;
  /** A stopped job for the same file, whose worker may still be running. */
  predecessor: Job | undefined;
  waiters: Set<Waiter>;
  phase: string;
  isDone: boolean;
  /** Why it is being stopped. */
  stopped?: Error;
  worker?: PartsWorker;
  startedAt: number;
  timings?: WorkerTimings;
  body?: Uint8Array;
  failure?: Error;
  deadline: NodeJS.Timeout;
}

const MIB = 1024 * 1024;
const WORKER_HEAP_MIB = 512;

const failed = (code: string) => Object.assign(new Error(code), { code });

/**
 * Makes the mesh parts payloads of 3MF files beside the event loop. Requests for the same version of a file share one
 * job, a job that nobody waits for any more is stopped, and finished payloads are kept for a while.
 */
export function createThreeMfPartsService({
  concurrency = 2,
  maxQueue = 8,
  timeoutMs = 60_000,
  cacheBytes = 64 * MIB,
  maxEntries = 12,
  workerFactory = startPartsWorker,
}: PartsServiceOptions = {}) {
  const cache = createPayloadCache({ maxBytes: cacheBytes, maxEntries });
  const jobs = new Set<Job>();
  /** The job that further requests for a file join. */
  const currentJobs = new Map<string, Job>();
  let queue: Job[] = [];
  let active = 0;
  let isClosed = false;
  let tellAllEnded: (() => void) | undefined;
  const counters = { started: 0, cacheHits: 0, failures: 0 };
  return { load, snapshot, close };

  /** Answers the bytes of the payload's JSON text. */
  async function load(input: PartsInput, { signal, onTiming }: LoadOptions = {}): Promise<Uint8Array> {
    const since = performance.now();
    if (isClosed) throw failed("THREEMF_CLOSED");
    if (signal?.aborted) throw failed("THREEMF_CANCELLED");
    const key = JSON.stringify([input.path, input.entry ?? "", input.size, input.mtimeMs]);
    const cached = cache.get(key);
    if (cached) {
      counters.cacheHits++;
      notifyTiming(onTiming, { cacheHit: 1, waitMs: performance.now() - since });
      return cached;
    }
    const job = findJob(key) ?? createJob(key, input);
    const answer = new Promise<Uint8Array>((resolve, reject) => {
      const leave = () => {
        job.waiters.delete(waiter);
        reject(failed("THREEMF_CANCELLED"));
        if (job.waiters.size === 0) cancel(job, "THREEMF_CANCELLED");
      };
      const release = () => signal?.removeEventListener("abort", leave);
      const waiter: Waiter = { since, onTiming, resolve, reject, release };
      signal?.addEventListener("abort", leave, { once: true });
      job.waiters.add(waiter);
    });
    pump();
    return answer;
  }

  function findJob(key: string): Job | undefined {
    const current = currentJobs.get(key);
    return current?.stopped ? undefined : current;
  }

  function createJob(key: string, input: PartsInput): Job {
    const predecessor = [...jobs].find((job) => job.key === key && job.stopped);
    const hasToWait = predecessor !== undefined || active >= concurrency;
    if (hasToWait && queue.length >= maxQueue) throw failed("THREEMF_BUSY");
    const job: Job = {
      id: randomUUID(),
      key,
      input,
      predecessor,
      waiters: new Set(),
      phase: "queued",
      isDone: false,
      startedAt: 0,
      deadline: setTimeout(() => cancel(job, "THREEMF_TIMEOUT"), timeoutMs),
    };
    currentJobs.set(key, job);
    jobs.add(job);
    queue.push(job);
    return job;
  }

  /** Starts what can start. A job waits for its predecessor's worker to be gone; others may overtake it. */
  function pump(): void {
    while (!isClosed && active < concurrency) {
      const job = queue.find(({ predecessor }) => !predecessor || predecessor.isDone);
      if (!job) return;
      queue = queue.filter((queued) => queued !== job);
      start(job);
    }
  }

  function start(job: Job): void {
    job.startedAt = performance.now();
    try {
      job.worker = workerFactory({ ...job.input, id: job.id });
    } catch {
      finish(job, failed("THREEMF_WORKER_FAILED"));
      return;
    }
    active++;
    counters.started++;
    job.phase = "started";
    job.worker.on("message", (message) => takeMessage(job, message));
    job.worker.on("error", () => {
      job.failure = failed("THREEMF_WORKER_FAILED");
    });
    job.worker.on("exit", (exitCode) => {
      const isIncomplete = exitCode !== 0 || !job.body;
      finish(job, job.stopped ?? job.failure ?? (isIncomplete ? failed("THREEMF_WORKER_FAILED") : undefined));
    });
  }

  /** A running job is over when its worker is: until then its place isn't free. */
  function cancel(job: Job, code: FailureCode): void {
    if (job.isDone || job.stopped) return;
    job.stopped = failed(code);
    if (job.worker) void job.worker.terminate();
    else finish(job, job.stopped);
  }

  function finish(job: Job, failure: Error | undefined): void {
    if (job.isDone) return;
    job.isDone = true;
    job.predecessor = undefined;
    clearTimeout(job.deadline);
    jobs.delete(job);
    if (currentJobs.get(job.key) === job) currentJobs.delete(job.key);
    queue = queue.filter((queued) => queued !== job);
    if (job.worker) active--;
    if (failure) counters.failures++;
    else cache.set(job.key, job.body!);
    settleWaiters(job, failure);
    if (jobs.size === 0) tellAllEnded?.();
    pump();
  }

  function snapshot() {
    return {
      ...counters,
      active,
      queued: queue.length,
      cacheBytes: cache.bytes,
      jobs: [...jobs].map(({ id, phase }) => ({ id, phase })),
    };
  }

  async function close(): Promise<void> {
    isClosed = true;
    const allEnded = new Promise<void>((resolve) => {
      tellAllEnded = resolve;
    });
    for (const job of jobs) cancel(job, "THREEMF_CLOSED");
    if (jobs.size > 0) await allEnded;
    cache.clear();
  }
}

function startPartsWorker(data: PartsWorkerData): Worker {
  return startWorker("server/formats/threemf/threemf-parts-worker", data, { maxOldGenerationSizeMb: WORKER_HEAP_MIB });
}

/** What a stopped job still has to say counts no more. */
function takeMessage(job: Job, message: Record<string, unknown>): void {
  if (message.id !== job.id || job.isDone || job.stopped) return;
  const { phase, body, timings, error } = message;
  if (typeof phase === "string") job.phase = phase;
  if (body instanceof Uint8Array) job.body = body;
  if (timings instanceof Object) job.timings = timings as WorkerTimings;
  if (typeof error === "string") job.failure = failed(error);
}

function settleWaiters(job: Job, failure: Error | undefined): void {
  const finishedAt = performance.now();
  for (const { since, onTiming, release, resolve, reject } of job.waiters) {
    release();
    if (failure) {
      reject(failure);
      continue;
    }
    notifyTiming(onTiming, {
      ...job.timings,
      cacheHit: 0,
      queueMs: Math.max(0, job.startedAt - since),
      producerMs: finishedAt - job.startedAt,
      waitMs: finishedAt - since,
    });
    resolve(job.body!);
  }
  job.waiters.clear();
}
