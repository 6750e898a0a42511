import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { temporaryPath } from "./temporary-file.ts";

/**
 * Writes a whole file through a temporary one beside it: a reader sees the old content or the new one, never a part,
 * also after a crash. Other names of the old file (hard links) keep the old content. What is written by the thousand
 * and can be made again needn't be durable: it may then be empty after a power failure.
 */
export function replaceFile(path: string, content: string | Uint8Array, { mode = 0o666, durable = true } = {}): void {
  const temporary = temporaryPath(dirname(path));
  try {
    writeNewFile(temporary, content, { mode, durable });
    renameWhenFree(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Fails when there is a file already. */
export function writeNewFile(path: string, content: string | Uint8Array, { mode = 0o666, durable = true } = {}): void {
  const file = openSync(path, "wx", mode);
  try {
    writeFileSync(file, content);
    // Without the sync, a power failure after the rename can leave an empty file under the final name.
    if (durable) fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

const HELD: readonly unknown[] = ["EPERM", "EACCES", "EBUSY"];
/** Together a second; virus scanners mostly need a few hundredths of one. */
const WAITS_MS = [10, 20, 40, 80, 150, 300, 400];

/**
 * Renames a file or a folder that was just written. On Windows virus scanners look into such files for a moment, and
 * neither they nor the folders that they lie in can be renamed then. The whole program waits.
 */
export function renameWhenFree(from: string, to: string): void {
  for (const wait of process.platform === "win32" ? WAITS_MS : []) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      if (!HELD.includes((error as NodeJS.ErrnoException).code)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, wait);
    }
  }
  renameSync(from, to);
}
