import { ApiError } from "../shell/api.ts";
import { currentPreview } from "./current-preview.ts";
import { fetchBytes } from "./fetch-bytes.ts";
import type { MeshFormat } from "./mesh-reading/mesh-readers.ts";
import type { ReadingOutcome, ReadingTask } from "./mesh-reading/mesh-worker.ts";
import type { MeshFile } from "./mesh-reading/packed-mesh.ts";
import type { FileWish } from "./mesh-reading/page-files.ts";

export type { MeshFormat } from "./mesh-reading/mesh-readers.ts";
export type { MeshFile, PackedMesh, ShadedSurface } from "./mesh-reading/packed-mesh.ts";

/** Memory that a worker has used comes back only when it ends: after so many vertices another one takes over. */
const RETIRES_AFTER_VERTICES = 300_000;

/** Browsers fail with larger ones, but only after they have loaded them. */
const MAX_FILE_BYTES = 2 ** 31 - 1;

interface MeshWorker {
  thread: Worker;
  verticesRead: number;
}

/** Kept for the next file, since a worker takes a moment to start. */
let idleWorker: MeshWorker | null = null;

/**
 * Fetches a file and reads its meshes in a worker, so that the page stays free however large it is. `parts` is the
 * format in which the server answers for files that it reads itself. An aborted reading ends at once.
 */
export function readMeshes(address: string, format: MeshFormat, signal?: AbortSignal): Promise<MeshFile> {
  const file = readFile(address, format, signal);
  const preview = currentPreview();
  if (signal === preview.signal) preview.reading = { address, file };
  return file;
}

/** The same for a picture of the file: when the viewer shows it, or is reading it, it isn't read again. */
export async function readMeshesOnce(...wanted: Parameters<typeof readMeshes>): Promise<MeshFile> {
  const [address, , signal] = wanted;
  const { reading } = currentPreview();
  const shown = reading?.address === address ? await reading.file.catch(() => null) : null;
  signal?.throwIfAborted();
  return shown ?? readMeshes(...wanted);
}

async function readFile(address: string, format: MeshFormat, signal?: AbortSignal): Promise<MeshFile> {
  prepareToRead();
  const bytes = await fetchModel(address, signal);
  signal?.throwIfAborted();
  const worker = idleWorker ?? startWorker();
  idleWorker = null;
  const outcome = await runTask(worker.thread, { bytes, address, format }, signal);
  keepForLater(worker, outcome);
  if ("error" in outcome) throw new Error(outcome.error);
  return outcome.file;
}

/** Starts a worker before it is needed. */
export function prepareToRead(): void {
  idleWorker ??= startWorker();
}

/** A worker can't do that: the desktop window's server answers none. */
async function fetchModel(address: string, signal?: AbortSignal): Promise<ArrayBuffer> {
  const response = await fetch(address, { signal });
  if (!response.ok) throw new ApiError(address, response.status, await response.json().catch(() => undefined));
  if (Number(response.headers.get("Content-Length")) > MAX_FILE_BYTES) {
    await response.body?.cancel();
    throw new Error("The file is too large to be shown");
  }
  return response.arrayBuffer();
}

function startWorker(): MeshWorker {
  const thread = new Worker(new URL("./mesh-reading/mesh-worker.ts", import.meta.url), { type: "module" });
  return { thread, verticesRead: 0 };
}

function keepForLater(worker: MeshWorker, outcome: ReadingOutcome): void {
  const meshes = "file" in outcome ? outcome.file.meshes : [];
  worker.verticesRead += meshes.reduce((sum, { positions }) => sum + positions.length / 3, 0);
  if (!idleWorker && worker.verticesRead < RETIRES_AFTER_VERTICES) {
    idleWorker = worker;
    return;
  }
  worker.thread.terminate();
  prepareToRead();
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
    worker.onmessage = ({ data, ports }: MessageEvent<ReadingOutcome | FileWish>) => {
      if ("wanted" in data) void sendFile(data.wanted, ports[0]!, signal);
      else resolve(data);
    };
  });
  worker.postMessage(task, [task.bytes]);
  return outcome.finally(() => settled.abort());
}

async function sendFile(address: string, port: MessagePort, signal?: AbortSignal): Promise<void> {
  const bytes = await fetchBytes(address, signal).catch(() => null);
  port.postMessage(bytes, bytes ? [bytes] : []);
}
