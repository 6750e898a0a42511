import type { Database } from "better-sqlite3";
import { parseArr } from "../../db/asset-record.ts";

/** What somebody should know who has never seen the library. */
export function describeLibrary(db: Database) {
  return {
    library: countKinds(db),
    recentModels: listNewest(db),
    collections: db.prepare("SELECT id, name, type FROM collections ORDER BY name").all(),
    topTags: db
      .prepare("SELECT tag, COUNT(*) AS count FROM model_tags GROUP BY tag ORDER BY count DESC LIMIT 20")
      .all(),
  };
}

function countKinds(db: Database): unknown {
  return db
    .prepare(`
      SELECT COUNT(*) AS total,
        COUNT(*) FILTER (WHERE source = 'makerworld') AS makerworld,
        COUNT(*) FILTER (WHERE source = 'printables') AS printables,
        COUNT(*) FILTER (WHERE source = 'local') AS local_count,
        COUNT(*) FILTER (WHERE files <> '[]') AS withFiles,
        COUNT(*) FILTER (WHERE rating >= 4) AS highRated
      FROM models
      WHERE deleted = 0
    `)
    .get();
}

function listNewest(db: Database): unknown[] {
  return db
    .prepare<[], { tags: string | null }>(`
      SELECT id, name, tags, source, rating, addedAt FROM models
      WHERE +deleted = 0 -- else all live assets would be fetched and sorted
      ORDER BY addedAt DESC
      LIMIT 10
    `)
    .all()
    .map((model) => ({ ...model, tags: parseArr(model.tags) }));
}
