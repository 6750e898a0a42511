import { type FileHandle, open } from "node:fs/promises";
import { whenScanned } from "./held-files.ts";

const PIECE_BYTES = 1024 * 1024;

/**
 * Whether two files are equal, byte by byte; false when one of them can't be read. That is faster than to compare their
 * digests: nothing has to be calculated, and two disks are read side by side.
 */
export async function haveSameContent(path: string, otherPath: string): Promise<boolean> {
  const files: FileHandle[] = [];
  try {
    for (const one of [path, otherPath]) files.push(await whenScanned(() => open(one)));
    const [size, otherSize] = await Promise.all(files.map(async (file) => (await file.stat()).size));
    if (size !== otherSize) return false;
    const pieces = files.map(() => Buffer.allocUnsafe(Math.min(PIECE_BYTES, size!)));
    for (let position = 0; position < size!; position += PIECE_BYTES) {
      const [one, other] = await Promise.all(files.map((file, index) => readPiece(file, pieces[index]!, position)));
      if (!one!.equals(other!)) return false;
    }
    return true;
  } catch {
    return false;
  } finally {
    await Promise.all(files.map((file) => file.close()));
  }
}

/** Full unless the file ends: a network drive may hand out less at a time. */
async function readPiece(file: FileHandle, piece: Buffer, position: number): Promise<Buffer> {
  let length = 0;
  while (length < piece.length) {
    const { bytesRead } = await file.read(piece, length, piece.length - length, position + length);
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return piece.subarray(0, length);
}
