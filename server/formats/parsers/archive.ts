/*
 * Names an archive's kind and size, or the reason why the file can't be read.
 */
import { statSync } from "node:fs";
import { readHead } from "../file-head.ts";
import type { Properties } from "../recognition.ts";

const KINDS = new Map([
  ["PK", "ZIP"],
  ["7z", "7-Zip"],
  ["Ra", "RAR"],
]);

/** The kind of an archive by its first letters. */
export function analyzeArchive(filePath: string): Properties {
  try {
    const sizeBytes = statSync(filePath).size;
    // A file of fewer than two bytes gives a shorter key and so "Archive".
    return { format: KINDS.get(readHead(filePath, 2).toString("latin1")) ?? "Archive", sizeBytes };
  } catch (error) {
    return { format: "Archive", error: (error as Error).message };
  }
}
