import { setImmediate as nextTurn } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import { groupBy } from "../group-by.ts";

interface NamedAsset {
  id: string;
  name: string;
  hasCover: number;
  fileCount: number;
}

const COPY_NUMBER = /\(\d+\)$/;

/** The names that several live assets share, in whatever letters, and how many do. */
export function listSharedNames(db: Database): { name: string; n: number }[] {
  // The index alone tells which names occur twice; only their assets are looked up.
  return db
    .prepare<[], { name: string; n: number }>(`
      SELECT name, COUNT(*) AS n FROM models
      WHERE +deleted = 0 AND name COLLATE NOCASE IN (
        SELECT name FROM models GROUP BY name COLLATE NOCASE HAVING COUNT(*) > 1
      )
      GROUP BY name COLLATE NOCASE
      HAVING COUNT(*) > 1
    `)
    .all();
}

/** Moves to the trash what has the name of another asset; the one with most in it stays. Answers how many went. */
export function trashDuplicates(db: Database): Promise<number> {
  const scoreOf = ({ hasCover, fileCount }: NamedAsset) => 2 * hasCover + fileCount;
  return trashAllButBest(db, groupBy(listAssets(db, "name"), exactKey), scoreOf);
}

/** The same for names that only differ in the number of a copy or in a version. */
export function trashNearDuplicates(db: Database): Promise<number> {
  const scoreOf = ({ name, hasCover, fileCount }: NamedAsset) =>
    2 * fileCount + 3 * hasCover + (COPY_NUMBER.test(name.trim()) ? 0 : 5);
  return trashAllButBest(db, groupBy(listAssets(db, "rowid"), looseKey), scoreOf);
}

function exactKey({ name }: NamedAsset): string {
  return name.trim().toLowerCase();
}

function looseKey(asset: NamedAsset): string {
  const key = asset.name
    .trimEnd()
    .replace(COPY_NUMBER, "")
    .trimEnd()
    .replace(/\sv\d+(\.\d+)?$/i, "")
    .replace(/[\s_-]+$/, "")
    .trim()
    .toLowerCase();
  // "(1)" and "(2)" have nothing in common but that nothing is left of them.
  return key || exactKey(asset);
}

function listAssets(db: Database, order: "name" | "rowid"): NamedAsset[] {
  return db
    .prepare<[], NamedAsset>(`
      SELECT id, name, COALESCE(cover, '') <> '' AS hasCover,
        CASE WHEN json_valid(files) THEN json_array_length(files) ELSE 0 END AS fileCount
      FROM models
      WHERE deleted = 0
      ORDER BY ${order}
    `)
    .all();
}

async function trashAllButBest(
  db: Database,
  groups: ReadonlyMap<string, NamedAsset[]>,
  scoreOf: (asset: NamedAsset) => number,
): Promise<number> {
  // Requests are answered in between: what was to stay may have gone to the trash itself.
  const trash = db.prepare(`
    UPDATE models SET deleted = 1, deletedAt = @now
    WHERE deleted = 0 AND id IN (SELECT value FROM json_each(@others))
      AND EXISTS (SELECT 1 FROM models WHERE id = @best AND deleted = 0)
  `);
  let count = 0;
  for (const group of groups.values()) {
    if (group.length < 2) continue;
    await nextTurn();
    const best = group.reduce((one, other) => (scoreOf(other) > scoreOf(one) ? other : one));
    const others = group.filter((asset) => asset !== best).map(({ id }) => id);
    count += trash.run({ now: new Date().toISOString(), best: best.id, others: JSON.stringify(others) }).changes;
  }
  return count;
}
