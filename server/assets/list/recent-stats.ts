import type { Database } from "better-sqlite3";
import type { LibraryStats } from "../../../common/library-figures.ts";
import { askLibrary } from "../library-questions.ts";

const KEPT_FOR_MS = 5000;

/** Counts the library for everyone who asks; what was counted in the last seconds is answered as it is. */
export function createRecentStats(db: Database): () => Promise<LibraryStats> {
  let counted: { stats: Promise<LibraryStats>; at: number } | undefined;
  return async function readRecentStats() {
    if (!counted || performance.now() - counted.at >= KEPT_FOR_MS) {
      counted = { stats: askLibrary(db, "readLibraryStats"), at: performance.now() };
    }
    try {
      return await counted.stats;
    } catch (error) {
      counted = undefined; // the next one who asks may have more luck
      throw error;
    }
  };
}
