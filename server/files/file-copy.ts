import { closeSync, fstatSync, mkdirSync, openSync, readSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { whenScannedSync } from "./held-files.ts";
import { createJobRunner } from "./worker-jobs.ts";

/** Copies a file as `copyBytes` does, beside the event loop. */
export type CopyFileIndependent = (sourcePath: string, destinationPath: string) => Promise<number>;

const DAY_MS = 86_400_000;
const PIECE_BYTES = 1024 * 1024;
/** Before each further try to copy a file that somebody is saving. */
export const PAUSES_BEFORE_TRIES_MS = [100, 400];
/** The code of the failure when a file was being written to all the time. */
export const SOURCE_CHANGED = "SOURCE_CHANGED";

export const sourceChanged = () =>
  Object.assign(new Error("The file changed while it was copied."), { code: SOURCE_CHANGED });

/** Whoever copies many files gets a thread of their own: files from a slow disk then keep nobody else waiting. */
export function createFileCopier(): CopyFileIndependent {
  const run = createJobRunner<{ copyBytes: typeof copyBytes }>("server/files/file-copy-worker", { timeoutMs: DAY_MS });
  return (sourcePath, destinationPath) => run("copyBytes", sourcePath, destinationPath);
}

/**
 * Copies the bytes into a new file, which shares nothing with the source, and answers how many they are. Fails when there
 * is a file already. Half old and half new a copy would be nobody's: a source that changes meanwhile is copied anew, and
 * fails when it goes on changing.
 *
 * Node's own copying never ends when the source becomes shorter meanwhile, and then the process can't end either.
 */
export function copyBytes(sourcePath: string, destinationPath: string): number {
  mkdirSync(dirname(destinationPath), { recursive: true });
  let size = copyOnce(sourcePath, destinationPath, "wx");
  for (const pauseMs of PAUSES_BEFORE_TRIES_MS) {
    if (size !== null) break;
    pauseThread(pauseMs);
    size = copyOnce(sourcePath, destinationPath, "w");
  }
  if (size === null) throw sourceChanged();
  return size;
}

/** Null when the source has changed meanwhile. */
function copyOnce(sourcePath: string, destinationPath: string, flags: "wx" | "w"): number | null {
  const source = whenScannedSync(() => openSync(sourcePath, "r"));
  try {
    const copy = openSync(destinationPath, flags);
    try {
      return copyAll(source, copy);
    } finally {
      closeSync(copy);
    }
  } finally {
    closeSync(source);
  }
}

function copyAll(source: number, copy: number): number | null {
  const { size, mtimeMs } = fstatSync(source);
  const piece = Buffer.allocUnsafe(Math.min(size + 1, PIECE_BYTES));
  let copied = 0;
  while (copied <= size) {
    const length = readSync(source, piece);
    if (length === 0) break;
    writeFileSync(copy, piece.subarray(0, length));
    copied += length;
  }
  return copied === size && fstatSync(source).mtimeMs === mtimeMs ? size : null;
}

function pauseThread(durationMs: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, durationMs);
}
