import { parentPort } from "node:worker_threads";
import { createWorkerQueue, type WorkerQueueOptions } from "./worker-queue.ts";

/** What a thread can do, by the names under which it is asked for it. */
// biome-ignore lint/suspicious/noExplicitAny: what each job takes is checked where it is asked for
type Jobs = Record<string, (...input: any[]) => unknown>;

interface Job {
  name: string;
  input: unknown[];
}

type JobAnswer = { result: unknown } | { error: string; statusCode?: number };

const tookTooLong = () => new Error("The file takes too long to read.");

/** Does the jobs that the server has for this thread. */
export function answerJobs(jobs: Jobs): void {
  parentPort?.on("message", async (job: Job) => {
    const answer = await doJob(jobs, job);
    // Copying whole files would hold up whoever gets them.
    parentPort!.postMessage(answer, ownBuffers(answer));
  });
}

/**
 * Has a thread of that module do its jobs while the server goes on answering, one after the other. A job that fails does
 * so here, with its message and its status.
 */
export function createJobRunner<Offered extends Jobs>(module: string, options?: WorkerQueueOptions) {
  const askWorker = createWorkerQueue(module, options);
  return async function runJob<Name extends keyof Offered & string>(
    name: Name,
    ...input: Parameters<Offered[Name]>
  ): Promise<Awaited<ReturnType<Offered[Name]>>> {
    const job: Job = { name, input };
    const answer = (await askWorker(job).catch(explain)) as JobAnswer;
    if ("error" in answer) throw withStatus(new Error(answer.error), answer.statusCode);
    return answer.result as never;
  };
}

async function doJob(jobs: Jobs, { name, input }: Job): Promise<JobAnswer> {
  try {
    return { result: await jobs[name]!(...input) };
  } catch (error) {
    const { message, statusCode } = error as Error & { statusCode?: number };
    return { error: message, statusCode };
  }
}

function explain(error: Error): never {
  throw error.name === "AbortError" ? tookTooLong() : error;
}

function withStatus(error: Error, statusCode?: number): Error {
  return statusCode === undefined ? error : Object.assign(error, { statusCode });
}

/** The memory of the files in an answer, when nothing else uses it. */
function ownBuffers(answer: unknown): ArrayBuffer[] {
  if (ArrayBuffer.isView(answer)) {
    const { buffer, byteLength } = answer;
    return buffer instanceof ArrayBuffer && buffer.byteLength === byteLength ? [buffer] : [];
  }
  return typeof answer === "object" && answer !== null ? Object.values(answer).flatMap(ownBuffers) : [];
}
