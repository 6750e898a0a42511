import { closeSync, fdatasyncSync, fstatSync, mkdirSync, openSync, readSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { createJobRunner } from "./worker-jobs.ts";

/** Copies a file as `copyBytes` does, beside the event loop. */
export type CopyFileIndependent = (sourcePath: string, destinationPath: string) => Promise<number>;

const DAY_MS = 86_400_000;
const PIECE_BYTES = 1024 * 1024;

const changedMeanwhile = () => new Error("The file changed while it was copied.");

/** Whoever copies many files gets a thread of their own: files from a slow disk then keep nobody else waiting. */
export function createFileCopier(): CopyFileIndependent {
  const run = createJobRunner<{ copyBytes: typeof copyBytes }>("server/files/file-copy-worker", { timeoutMs: DAY_MS });
  return (sourcePath, destinationPath) => run("copyBytes", sourcePath, destinationPath);
}

/**
 * Copies the bytes into a new file, which shares nothing with the source, and answers how many they are. Fails when there
 * is a file already, and when the source changes meanwhile: half old and half new it would be nobody's.
 *
 * Node's own copying never ends when the source becomes shorter meanwhile, and then the process can't end either.
 */
export function copyBytes(sourcePath: string, destinationPath: string): number {
  mkdirSync(dirname(destinationPath), { recursive: true });
  const source = openSync(sourcePath, "r");
  try {
    const copy = openSync(destinationPath, "wx");
    try {
      const size = copyAll(source, copy);
      fdatasyncSync(copy); // the catalogue is on the disk within moments, and the source may be deleted
      return size;
    } finally {
      closeSync(copy);
    }
  } finally {
    closeSync(source);
  }
}

function copyAll(source: number, copy: number): number {
  const { size, mtimeMs } = fstatSync(source);
  const piece = Buffer.allocUnsafe(Math.min(size + 1, PIECE_BYTES));
  let copied = 0;
  while (copied <= size) {
    const length = readSync(source, piece);
    if (length === 0) break;
    writeFileSync(copy, piece.subarray(0, length));
    copied += length;
  }
  if (copied !== size || fstatSync(source).mtimeMs !== mtimeMs) throw changedMeanwhile();
  return copied;
}
