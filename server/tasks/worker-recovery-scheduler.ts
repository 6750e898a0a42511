import type { CapabilityRuntime } from "./capability-runtime.ts";

const SWEEP_MS = 30_000;

/** Gives the tasks of workers that have fallen silent back to the queue, now and from time to time. Answers how to stop. */
export function startWorkerRecovery({ recoverExpired }: Pick<CapabilityRuntime, "recoverExpired">): () => void {
  sweep();
  const timer = setInterval(sweep, SWEEP_MS).unref();
  return () => clearInterval(timer);

  function sweep(): void {
    try {
      recoverExpired();
    } catch (error) {
      // Such as a full disk: the next sweep finds the same leases.
      console.warn("[WorkerRecoveryScheduler] recovery failed:", (error as Error).message);
    }
  }
}
