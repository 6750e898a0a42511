import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { askLibrary } from "../library-questions.ts";
import type { DuplicateKind } from "./duplicate-names.ts";

/** Moves to the trash what has the name of another asset; the one with most in it stays. Answers how many went. */
export async function trashDuplicates(db: Database, kind: DuplicateKind): Promise<number> {
  // Requests are answered in between: what was to stay may have gone to the trash itself.
  const trash = db.prepare(`
    UPDATE models SET deleted = 1, deletedAt = @now
    WHERE +deleted = 0 AND id IN (SELECT value FROM json_each(@others))
      AND EXISTS (SELECT 1 FROM models WHERE id = @best AND +deleted = 0)
  `);
  let count = 0;
  for (const { best, others } of await askLibrary(db, "findDuplicateNames", kind)) {
    await nextTurn();
    count += trash.run({ now: new Date().toISOString(), best, others: JSON.stringify(others) }).changes;
  }
  return count;
}
