import type { Database } from "better-sqlite3";
import type { LibraryStats } from "../../../common/library-figures.ts";
import { HAS_FILE_ROW } from "./model-filter-query.ts";
import { appendSmartRules } from "./smart-rules.ts";

const RECENT_MS = 7 * 86_400_000;
const MAX_TAGS = 50;

/** What the library holds, in short. */
export function countAssets(db: Database) {
  return {
    total: countLive(db, "1"),
    withFiles: countLive(db, "hasDownloads = 1"),
    byType: countLiveBy(db, "assetType").map(({ value, cnt }) => ({ assetType: value, n: cnt })),
    bySource: countLiveBy(db, "source").map(({ value, cnt }) => ({ source: value, n: cnt })),
  };
}

/** How many live assets each type has. */
export function countAssetTypes(db: Database) {
  return countLiveBy(db, "assetType");
}

/** Everything that the page shows numbers of. */
export function readLibraryStats(db: Database): LibraryStats {
  return {
    total: countLive(db, "1"),
    printed: countLive(db, "printCount > 0"),
    withFiles: countLive(db, HAS_FILE_ROW),
    trashCnt: readNumber(db, "SELECT COUNT(*) FROM models WHERE deleted = 1"),
    // The index holds all but the active ones, and is only used when the query says so too.
    inboxCnt: countLive(db, "inbox_status = 'inbox' AND inbox_status != 'active'"),
    colCount: readNumber(db, "SELECT COUNT(*) FROM collections WHERE type = 'normal' OR type IS NULL"),
    sources: countLiveBy(db, "source").map(({ value, cnt }) => ({ source: value, cnt })),
    tags: countTags(db),
    collectionCounts: countCollections(db),
    smartCounts: countSmartCollections(db),
    recentCnt: countRecent(db),
  };
}

/**
 * Counts the live assets as all less those in the trash or just being deleted: either is quickly found in an index, while
 * the two conditions together take a walk through the whole table.
 */
function countLive(db: Database, condition: string): number {
  return readNumber(
    db,
    `
      SELECT (SELECT COUNT(*) FROM models WHERE ${condition})
        - (SELECT COUNT(*) FROM models WHERE deleted > 0 AND +(${condition}))
    `,
  );
}

/** The same for each value of a column, the largest count first. */
function countLiveBy(
  db: Database,
  column: "source" | "collectionId" | "assetType",
): { value: string | null; cnt: number }[] {
  return db
    .prepare<[], { value: string | null; cnt: number }>(`
      SELECT value, SUM(part) AS cnt
      FROM (
        SELECT ${column} AS value, COUNT(*) AS part FROM models GROUP BY ${column}
        UNION ALL
        SELECT ${column}, -COUNT(*) FROM models WHERE deleted > 0 GROUP BY +${column}
      )
      GROUP BY value
      HAVING SUM(part) > 0
      ORDER BY cnt DESC, value
    `)
    .all();
}

function countTags(db: Database): LibraryStats["tags"] {
  try {
    return db
      .prepare<[number], { tag: string; cnt: number }>(`
        SELECT value AS tag, COUNT(*) AS cnt
        FROM models, json_each(models.tags)
        WHERE +deleted = 0
        GROUP BY value
        ORDER BY cnt DESC, value
        LIMIT ?
      `)
      .all(MAX_TAGS);
  } catch {
    // One unreadable list fails them all; the other counts are worth showing without the tags.
    return [];
  }
}

function countCollections(db: Database): LibraryStats["collectionCounts"] {
  const counts: LibraryStats["collectionCounts"] = {};
  try {
    for (const { value, cnt } of countLiveBy(db, "collectionId")) if (value) counts[value] = cnt;
  } catch (error) {
    console.warn("collectionCounts query error:", error);
  }
  return counts;
}

/** A rule that can't be counted ends the counting: the collections before it keep their counts. */
function countSmartCollections(db: Database): LibraryStats["smartCounts"] {
  const counts: LibraryStats["smartCounts"] = {};
  try {
    const collections = db
      .prepare<[], { id: string; rules: string | null }>("SELECT id, rules FROM collections WHERE type = 'smart'")
      .all();
    for (const { id, rules } of collections) {
      const conditions = ["+deleted = 0"];
      const params: unknown[] = [];
      appendSmartRules(conditions, params, rules);
      counts[id] = readNumber(db, `SELECT COUNT(*) FROM models WHERE ${conditions.join(" AND ")}`, params);
    }
  } catch (error) {
    console.warn("smartCounts query error:", error);
  }
  return counts;
}

function countRecent(db: Database): number {
  const since = new Date(Date.now() - RECENT_MS).toISOString();
  try {
    return readNumber(db, "SELECT COUNT(*) FROM models WHERE +deleted = 0 AND addedAt >= ?", [since]);
  } catch (error) {
    console.warn("recentCnt query error:", error);
    return 0;
  }
}

function readNumber(db: Database, sql: string, params: readonly unknown[] = []): number {
  return db
    .prepare<unknown[], number>(sql)
    .pluck()
    .get(...params)!;
}
