import { once } from "node:events";
import type { Worker } from "node:worker_threads";
import { startWorker } from "../files/built.ts";
import { oneAtATime } from "../files/one-at-a-time.ts";
import type { CoverSource } from "./cover-sources.ts";
import type { CoverRequest } from "./cover-worker.ts";

const TIME_LIMIT_MS = 60_000;

const inTurn = oneAtATime();
let waitingRequests = 0;
/** One thread serves all requests, since starting it takes longer than most covers. It ends when none is left. */
let thread: Worker | null = null;

/** Has a thread look for the picture of a file, after all earlier requests. Nothing that happens there is a failure here. */
export async function findCoverInThread(source: CoverSource, filePath: string): Promise<Uint8Array | null> {
  waitingRequests++;
  try {
    return await inTurn(() => ask({ source, filePath }));
  } finally {
    waitingRequests--;
    if (waitingRequests === 0) endThread();
  }
}

async function ask(request: CoverRequest): Promise<Uint8Array | null> {
  try {
    thread ??= startThread();
    const answer = once(thread, "message", { signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    thread.postMessage(request);
    return (await answer)[0];
  } catch {
    endThread(); // it hangs or is gone
    return null;
  }
}

function startThread(): Worker {
  const started = startWorker("server/previews/cover-worker", null);
  started.on("error", () => {}); // one that comes after an answer would end the server
  return started;
}

function endThread(): void {
  void thread?.terminate();
  thread = null;
}
