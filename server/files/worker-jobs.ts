import { parentPort } from "node:worker_threads";
import { Failure } from "../../common/failure.ts";
import { createWorkerQueue, type JobLimits, type WorkerQueueOptions } from "./worker-queue.ts";

/** What a thread can do, by the names under which it is asked for it. */
// biome-ignore lint/suspicious/noExplicitAny: what each job takes is checked where it is asked for
type Jobs = Record<string, (...input: any[]) => unknown>;

interface Job {
  name: string;
  input: unknown[];
}

/** An error that is sent as it is arrives with its message alone, and none keeps its class. */
type JobAnswer =
  | { result: unknown }
  | { failure: ConstructorParameters<typeof Failure> }
  | { message: string; details: Record<string, unknown> };

/** What callers look at in an error, when it is there. */
const ERROR_DETAILS = ["code", "syscall"];

/** What ended a thread means nothing to the user, by the name or code of the error. */
const REASONS_FOR_ENDING: ReadonlyMap<string | undefined, string> = new Map([
  ["AbortError", "The file takes too long to read."],
  ["ERR_WORKER_OUT_OF_MEMORY", "The file needs too much memory to read."],
]);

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
 * so here, as a `Failure` if it was one, else with its message and its code.
 */
export function createJobRunner<Offered extends Jobs>(module: string, options?: WorkerQueueOptions) {
  const runJob = createLimitedJobRunner<Offered>(module, options);
  return <Name extends keyof Offered & string>(name: Name, ...input: Parameters<Offered[Name]>) =>
    runJob({}, name, ...input);
}

/** The same for jobs that each have limits of their own. */
export function createLimitedJobRunner<Offered extends Jobs>(module: string, options?: WorkerQueueOptions) {
  const askWorker = createWorkerQueue(module, options);
  return async function runJob<Name extends keyof Offered & string>(
    limits: JobLimits,
    name: Name,
    ...input: Parameters<Offered[Name]>
  ): Promise<Awaited<ReturnType<Offered[Name]>>> {
    const job: Job = { name, input };
    const answer = (await askWorker(job, limits).catch(explain)) as JobAnswer;
    if ("failure" in answer) throw new Failure(...answer.failure);
    if ("message" in answer) throw Object.assign(new Error(answer.message), answer.details);
    return answer.result as never;
  };
}

async function doJob(jobs: Jobs, { name, input }: Job): Promise<JobAnswer> {
  try {
    const result = await jobs[name]!(...input);
    // A buffer may be a piece of a larger one, such as a picture within its file, which would go along.
    return { result: Buffer.isBuffer(result) ? new Uint8Array(result) : result };
  } catch (error) {
    if (error instanceof Failure) return { failure: [error.statusCode, error.message, error.members] };
    const details = Object.entries(error as Error).filter(([name]) => ERROR_DETAILS.includes(name));
    return { message: (error as Error).message, details: Object.fromEntries(details) };
  }
}

function explain(error: NodeJS.ErrnoException): never {
  const reason = REASONS_FOR_ENDING.get(error.name) ?? REASONS_FOR_ENDING.get(error.code);
  throw reason ? new Error(reason) : error;
}

/** The memory of the files in an answer, when nothing else uses it. */
function ownBuffers(answer: unknown): ArrayBuffer[] {
  if (ArrayBuffer.isView(answer)) {
    const { buffer, byteLength } = answer;
    // That of a `Buffer` may belong to a native package, such as a picture's, and then it can't be handed over.
    const isOwn = !Buffer.isBuffer(answer) && buffer instanceof ArrayBuffer && buffer.byteLength === byteLength;
    return isOwn ? [buffer] : [];
  }
  return typeof answer === "object" && answer !== null ? Object.values(answer).flatMap(ownBuffers) : [];
}
