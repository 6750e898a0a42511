import type { CapabilityRuntime } from "../tasks/capability-runtime.ts";
import type { WorkerLease } from "../tasks/task-leases.ts";
import type { Registration } from "../tasks/worker-registry.ts";

interface TaskLoopOptions<Outcome> {
  runtime: CapabilityRuntime;
  registration: Registration & { workerId: string };
  intervalMs: number;
  leaseSeconds: number;
  /** Brings a task to its end, with `fail` to a bad one. */
  serve: (leased: WorkerLease, fail: (error: string) => void) => Promise<Outcome>;
  /** Hears of it when the queue doesn't answer. A task that is held by then returns to it when its lease runs out. */
  onQueueFailure?: (error: Error) => void;
}

/** A worker in this process: it takes one task at a time, and looks for the next one at intervals. */
export function createTaskLoop<Outcome>(options: TaskLoopOptions<Outcome>) {
  const { runtime, registration, intervalMs, leaseSeconds, serve, onQueueFailure } = options;
  const { workerId } = registration;
  let timer: NodeJS.Timeout | null = null;
  let isRegistered = false;
  let isTicking = false;
  return { start, stop, tick };

  /** False when it runs already. */
  function start(): boolean {
    if (timer) return false;
    if (!isRegistered) runtime.registerWorker(registration);
    isRegistered = true;
    timer = setInterval(tick, intervalMs).unref();
    void tick();
    return true;
  }

  /** False when it doesn't run. A task under way is brought to its end. */
  function stop(): boolean {
    if (!timer) return false;
    clearInterval(timer);
    timer = null;
    return true;
  }

  /** Looks for a task once, and does it. Never throws. */
  async function tick() {
    if (isTicking) return { skipped: true, reason: "already_running" } as const;
    isTicking = true;
    try {
      runtime.heartbeat(workerId);
      const leased = runtime.leaseTask(workerId, { leaseSeconds });
      return leased ? await serve(leased, (error) => reportFailure(leased, error)) : ({ leased: false } as const);
    } catch (error) {
      onQueueFailure?.(error as Error);
      return { failed: true } as const;
    } finally {
      isTicking = false;
    }
  }

  function reportFailure({ task, lease }: WorkerLease, error: string): void {
    try {
      runtime.failTask(workerId, task.taskId, { leaseToken: lease.token, error });
    } catch {
      // The lease ran out meanwhile, and the task has gone back to the queue.
    }
  }
}
