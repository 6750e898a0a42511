import { open, stat } from "node:fs/promises";
import { constants } from "node:os";
import type { DriveTree } from "./drive-tree.ts";

interface Attributes {
  mode: number;
  size: number;
  blocks?: number;
  mtime: Date;
  atime: Date;
  ctime: Date;
}

/** The status is 0, or the negative number of an error. */
type Answer<Result> = (status: number, result?: Result) => void;

const FOLDER_MODE = 0o40755;
const FILE_MODE = 0o100444;
/** No file stays open between two calls, so every handle may be the same. */
const HANDLE = 42;
const { EIO, ENOENT, EPERM } = constants.errno;

/** What the drive answers to the system. It offers nothing that writes. */
export function createDriveOperations(tree: DriveTree) {
  return {
    readdir(path: string, answer: Answer<string[]>) {
      const names = listNames(path);
      if (names) answer(0, names);
      else answer(-EPERM, []);
    },
    getattr(path: string, answer: Answer<Attributes>) {
      describe(path).then(
        (attributes) => answer(0, attributes),
        () => answer(-ENOENT),
      );
    },
    open: (_path: string, _flags: number, answer: Answer<number>) => answer(0, HANDLE),
    /** The status is the number of bytes. A failure must not look like the end of the file: a copy would lack the rest. */
    read(path: string, _handle: number, buffer: Buffer, length: number, position: number, answer: Answer<never>) {
      readPiece(path, buffer, length, position).then(answer, () => answer(-EIO));
    },
    release: (_path: string, _handle: number, answer: Answer<never>) => answer(0),
  };

  function listNames(path: string): string[] | null {
    try {
      return tree.listFolder(path);
    } catch {
      return null; // the system takes no more than the number of an error
    }
  }

  async function describe(path: string): Promise<Attributes> {
    if (tree.listFolder(path)) {
      const now = new Date();
      return { mode: FOLDER_MODE, size: 4096, mtime: now, atime: now, ctime: now };
    }
    const { size, blocks, mtime } = await stat(requireFile(path));
    return { mode: FILE_MODE, size, blocks, mtime, atime: mtime, ctime: mtime };
  }

  async function readPiece(path: string, buffer: Buffer, length: number, position: number): Promise<number> {
    const file = await open(requireFile(path));
    try {
      return (await file.read(buffer, 0, length, position)).bytesRead;
    } finally {
      await file.close();
    }
  }

  function requireFile(path: string): string {
    const file = tree.findFile(path);
    if (!file) throw new Error("No such file");
    return file;
  }
}
