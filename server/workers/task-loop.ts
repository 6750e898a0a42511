import type { TaskProgress } from "../tasks/batch-task.ts";
import type { WorkerLease } from "../tasks/task-leases.ts";
import type { Heartbeat, Registration } from "../tasks/worker-registry.ts";

/** What a worker asks of the runtime, which answers later where it lies in another process. */
export interface WorkerRuntime {
  registerWorker(registration: Registration): unknown;
  heartbeat(workerId: string): SoonerOrLater<Pick<Heartbeat, "activeTasks">>;
  leaseTask(workerId: string, terms: { leaseSeconds: number }): SoonerOrLater<WorkerLease | null>;
  /** Where it is missing, no task may take longer than its lease. */
  renewLease?(workerId: string, taskId: string, terms: { leaseToken: string; leaseSeconds: number }): unknown;
  updateProgress: Report;
  completeTask: Report;
  failTask: Report;
  cancelTask: Report;
}

type SoonerOrLater<Answer> = Answer | Promise<Answer>;

type Report = (
  workerId: string,
  taskId: string,
  report: { leaseToken: string; progress?: TaskProgress; result?: unknown; error?: string },
) => unknown;

interface TaskLoopOptions<Outcome> {
  runtime: WorkerRuntime;
  registration: Registration & { workerId: string };
  intervalMs: number;
  leaseSeconds: number;
  /** Brings a task to its end, with `fail` to a bad one. */
  serve: (leased: WorkerLease, fail: (error: string) => Promise<void>) => Promise<Outcome>;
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
      // A runtime that can't be reached yet is asked again at the next tick.
      if (!isRegistered) await runtime.registerWorker(registration);
      isRegistered = true;
      await runtime.heartbeat(workerId);
      const leased = await runtime.leaseTask(workerId, { leaseSeconds });
      return leased ? await serve(leased, (error) => reportFailure(leased, error)) : ({ leased: false } as const);
    } catch (error) {
      onQueueFailure?.(error as Error);
      return { failed: true } as const;
    } finally {
      isTicking = false;
    }
  }

  async function reportFailure({ task, lease }: WorkerLease, error: string): Promise<void> {
    try {
      await runtime.failTask(workerId, task.taskId, { leaseToken: lease.token, error });
    } catch {
      // The lease ran out meanwhile, and the task has gone back to the queue.
    }
  }
}
