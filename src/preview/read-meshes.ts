import { ApiError } from "../shell/api.ts";
import type { MeshFormat } from "./mesh-reading/mesh-readers.ts";
import type { ReadingOutcome, ReadingTask } from "./mesh-reading/mesh-worker.ts";
import type { MeshFile } from "./mesh-reading/packed-mesh.ts";

export type { MeshFormat } from "./mesh-reading/mesh-readers.ts";
export type { MeshFile, PackedMesh, ShadedSurface } from "./mesh-reading/packed-mesh.ts";

/** Kept for the next file, since a worker takes a moment to start. */
let idleWorker: Worker | null = null;

/**
 * Fetches a file and reads its meshes in a worker, so that the page stays free however large it is. `parts` is the
 * format in which the server answers for files that it reads itself. An aborted reading ends at once.
 */
export async function readMeshes(address: string, format: MeshFormat, signal?: AbortSignal): Promise<MeshFile> {
  signal?.throwIfAborted();
  const worker = idleWorker ?? startWorker();
  idleWorker = null;
  const outcome = await runTask(worker, { address: new URL(address, location.href).href, format }, signal);
  if (idleWorker) worker.terminate();
  else idleWorker = worker;
  if ("refusal" in outcome) throw new ApiError(address, outcome.refusal.status, outcome.refusal.body);
  if ("error" in outcome) throw new Error(outcome.error);
  return outcome.file;
}

/** Starts the worker before it is needed. */
export function prepareToRead(): void {
  idleWorker ??= startWorker();
}

function startWorker(): Worker {
  return new Worker(new URL("./mesh-reading/mesh-worker.ts", import.meta.url), { type: "module" });
}

function runTask(worker: Worker, task: ReadingTask, signal?: AbortSignal): Promise<ReadingOutcome> {
  const settled = new AbortController(); // afterwards the worker is for others, whom this signal doesn't concern
  const outcome = new Promise<ReadingOutcome>((resolve, reject) => {
    const giveUp = (reason: unknown) => {
      worker.terminate();
      reject(reason);
    };
    signal?.addEventListener("abort", () => giveUp(signal.reason), settled);
    worker.onerror = (event) => giveUp(new Error(event.message || "The reader of meshes can't be started"));
    worker.onmessage = ({ data }: MessageEvent<ReadingOutcome>) => resolve(data);
  });
  worker.postMessage(task);
  return outcome.finally(() => settled.abort());
}
