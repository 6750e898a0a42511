import { setImmediate as nextTurn } from "node:timers/promises";
import type { ArchiveEntry } from "../../files/archive-reader.ts";

export interface ModelElementCounts {
  objects: number;
  buildItems: number;
}

/** More text than this would take too much memory for two numbers. */
export const MAX_COUNTED_TEXT_BYTES = 64 * 1024 * 1024;

const BYTES_PER_TURN = 1024 * 1024;
const ELEMENT = /<(object|item)(?=\W)/gi;
const LONGEST_MATCH = "<object>".length;

/** Counts the objects of a 3MF package and the items of its build plate. A part that can't be read has none. */
export async function countModelElements(
  modelParts: readonly ArchiveEntry<Promise<Buffer>>[],
): Promise<ModelElementCounts> {
  const counts = { objects: 0, buildItems: 0 };
  for (const part of modelParts) {
    const text = await part.read(MAX_COUNTED_TEXT_BYTES).catch(() => Buffer.alloc(0));
    for (let start = 0; start < text.length; start += BYTES_PER_TURN) {
      // An element may begin in one piece of the text and end in the next: it belongs to the first.
      const piece = text.toString("latin1", start, start + BYTES_PER_TURN + LONGEST_MATCH);
      for (const { 1: element, index } of piece.matchAll(ELEMENT)) {
        if (index >= BYTES_PER_TURN) break;
        counts[element!.toLowerCase() === "object" ? "objects" : "buildItems"] += 1;
      }
      await nextTurn();
    }
  }
  return counts;
}
