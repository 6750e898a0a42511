import { closeSync, fsyncSync, openSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { removeWhenFree, renameWhenFreeSync } from "./held-files.ts";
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
    renameWhenFreeSync(temporary, path);
  } catch (error) {
    removeWhenFree(temporary);
    throw error;
  }
}

/** Fails when there is a file already. */
function writeNewFile(path: string, content: string | Uint8Array, { mode = 0o666, durable = true } = {}): void {
  const file = openSync(path, "wx", mode);
  try {
    writeFileSync(file, content);
    // Without the sync, a power failure after the rename can leave an empty file under the final name.
    if (durable) fsyncSync(file);
  } finally {
    closeSync(file);
  }
}
