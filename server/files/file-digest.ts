import { createHash } from "node:crypto";
import { open, readFile, stat } from "node:fs/promises";
import type { Worker } from "node:worker_threads";
import { startWorker } from "./built.ts";
import { whenScanned } from "./held-files.ts";

/** Smaller files are hashed before a message has gone to the worker and back. */
const WORKER_FROM_BYTES = 4 * 1024 * 1024;
const PIECE_BYTES = 1024 * 1024;

export interface DigestRequest {
  id: number;
  path: string;
}
export interface DigestAnswer {
  id: number;
  digest?: string;
  error?: Error;
}

/** The SHA-256 of all bytes of a file, in lower-case hexadecimal. Large files are read beside the event loop. */
export async function digestFile(path: string): Promise<string> {
  const { size } = await stat(path);
  if (size >= WORKER_FROM_BYTES) return digestInWorker(path);
  if (size >= PIECE_BYTES) return streamDigest(path);
  // Thousands of small files are read much faster whole.
  return createHash("sha256")
    .update(await whenScanned(() => readFile(path)))
    .digest("hex");
}

/** The same on the thread that asks. */
export async function streamDigest(path: string): Promise<string> {
  const hash = createHash("sha256");
  const file = await whenScanned(() => open(path)); // the stream closes it
  for await (const piece of file.createReadStream({ highWaterMark: PIECE_BYTES })) hash.update(piece);
  return hash.digest("hex");
}

interface Waiting {
  resolve(digest: string): void;
  reject(error: Error): void;
}

let worker: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, Waiting>();

function digestInWorker(path: string): Promise<string> {
  worker ??= startDigestWorker();
  const request: DigestRequest = { id: ++lastId, path };
  return new Promise((resolve, reject) => {
    waiting.set(request.id, { resolve, reject });
    worker!.ref();
    worker!.postMessage(request);
  });
}

/**
 * One thread serves the whole process and keeps it alive only while somebody waits for it. It takes no turns: a file on a
 * slow disk, which may take hours, holds up no other.
 */
function startDigestWorker(): Worker {
  const started = startWorker("server/files/file-digest-worker", null);
  started.on("message", ({ id, digest, error }: DigestAnswer) => {
    const asker = waiting.get(id);
    waiting.delete(id);
    if (waiting.size === 0) started.unref();
    if (digest) asker?.resolve(digest);
    else asker?.reject(error ?? new Error("The file could not be read."));
  });
  started.on("error", failAll);
  started.on("exit", () => failAll(new Error("The digest worker has ended.")));
  return started;
}

function failAll(error: Error): void {
  worker = undefined;
  for (const { reject } of waiting.values()) reject(error);
  waiting.clear();
}
