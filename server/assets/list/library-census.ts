import type { Database } from "better-sqlite3";
import { addCount, type Census, type Counts, type FileCensus, once } from "./census.ts";
import { countListedFormats } from "./model-filter-query.ts";

/** Counts the whole library, trash included. Its indexes tell nearly all of that by themselves. */
export function countLibrary(db: Database): Census {
  const assets = readNumber(db, "SELECT COUNT(*) FROM models");
  return {
    assets,
    assetTypes: readCounts(db, "SELECT assetType, COUNT(*) FROM models GROUP BY assetType"),
    sources: readCounts(db, "SELECT source, COUNT(*) FROM models GROUP BY source"),
    files: once(() => countFiles(db, assets)),
  };
}

function countFiles(db: Database, assets: number): FileCensus {
  const withoutFiles = db
    .prepare<[], string>("SELECT id FROM models EXCEPT SELECT modelId FROM model_files")
    .pluck()
    .all();
  const formats = readCounts(db, "SELECT fileType, COUNT(DISTINCT modelId) FROM model_files GROUP BY fileType");
  formats.delete("");
  for (const [format, count] of countListedFormats(db, withoutFiles)) addCount(formats, format, count);
  const local = countLocalAssets(db);
  const none = withoutFiles.length;
  return {
    rows: readNumber(db, "SELECT COUNT(*) FROM model_files"),
    formats,
    states: { local, remote: assets - local - none, none },
  };
}

/**
 * A file is local when it is downloaded and has a local name, but no index holds both. Only the assets whose downloaded
 * files lack a name are looked at one by one, and there are next to none.
 */
function countLocalAssets(db: Database): number {
  const downloaded = readNumber(db, "SELECT COUNT(DISTINCT modelId) FROM model_files WHERE downloaded = 1");
  if (downloaded === 0) return 0;
  const onlyNameless = readNumber(
    db,
    `
      SELECT COUNT(*)
      FROM (
        SELECT DISTINCT modelId FROM model_files NOT INDEXED
        WHERE downloaded = 1 AND COALESCE(localName, '') = ''
      ) AS nameless
      WHERE NOT EXISTS (
        SELECT 1 FROM model_files
        WHERE modelId = nameless.modelId AND downloaded = 1 AND localName <> ''
      )
    `,
  );
  return downloaded - onlyNameless;
}

function readNumber(db: Database, sql: string): number {
  return db.prepare<[], number>(sql).pluck().get()!;
}

function readCounts(db: Database, sql: string): Counts {
  const counts: Counts = new Map();
  const rows = db.prepare(sql).raw().all() as [string | null, number][];
  for (const [value, count] of rows) addCount(counts, value ?? "", count);
  return counts;
}
