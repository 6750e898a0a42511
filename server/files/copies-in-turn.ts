import { copyBytes } from "./file-copy.ts";
import { type FileState, readFileState } from "./file-state.ts";
import { hashFileSHA256 } from "./local-file-identity.ts";

/** A file that is to be copied as `copyBytes` does. */
export interface FileCopy {
  sourcePath: string;
  destinationPath: string;
}

export interface MeasuredFile {
  /** As `fingerprintLocalFile` answers it. */
  fingerprint: string | null;
  /** From before it was read. */
  state: FileState | null;
}

/** What became of one copy. */
export type CopyOutcome =
  { sizeBytes: number } | { message: string; details: Pick<NodeJS.ErrnoException, "code" | "syscall"> };

/** So that whoever waits can stop the next files. */
const MAX_TIME_AT_ONCE_MS = 20;

/** Copies files until one fails or time is up, and answers what became of those. */
export function copyInTurn(copies: readonly FileCopy[]): CopyOutcome[] {
  const end = performance.now() + MAX_TIME_AT_ONCE_MS;
  const outcomes: CopyOutcome[] = [];
  for (const { sourcePath, destinationPath } of copies) {
    try {
      outcomes.push({ sizeBytes: copyBytes(sourcePath, destinationPath) });
    } catch (error) {
      const { message, code, syscall } = error as NodeJS.ErrnoException;
      return [...outcomes, { message, details: { code, syscall } }];
    }
    if (performance.now() > end) break;
  }
  return outcomes;
}

export function measureFiles(paths: readonly string[]): MeasuredFile[] {
  const end = performance.now() + MAX_TIME_AT_ONCE_MS;
  const measured: MeasuredFile[] = [];
  for (const path of paths) {
    const state = readFileState(path);
    measured.push({ state, fingerprint: hashFileSHA256(path) });
    if (performance.now() > end) break;
  }
  return measured;
}
