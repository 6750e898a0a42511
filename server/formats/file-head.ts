import { closeSync, fstatSync, openSync, readSync } from "node:fs";

/** The first bytes of a file, fewer when it is shorter. */
export function readHead(filePath: string, maxBytes: number): Buffer {
  const file = openSync(filePath, "r");
  try {
    const bytes = Buffer.alloc(Math.min(maxBytes, fstatSync(file).size));
    return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, 0));
  } finally {
    closeSync(file);
  }
}
